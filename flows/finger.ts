import type { Locator, Page } from 'playwright-core';

/** A finger on the screen. Its touches hit whatever lies at that place by then; a click would wait for its element. */
export async function fingerOn(page: Page) {
  const screen = await page.context().newCDPSession(page);
  /** `at` is what the event says of its time, in seconds since 1970; by default, when it arrives. */
  const down = (place: { x: number; y: number }, at?: number) =>
    screen.send('Input.dispatchTouchEvent', {
      type: 'touchStart',
      touchPoints: [place],
      ...(at && { timestamp: at }),
    });
  const up = (at?: number) =>
    screen.send('Input.dispatchTouchEvent', {
      type: 'touchEnd',
      touchPoints: [],
      ...(at && { timestamp: at }),
    });
  const placeOf = async (what: Locator) => {
    // Waits until it stands still: a sheet slides in.
    await what.hover({ trial: true });
    const { x, y, width, height } = (await what.boundingBox())!;
    return { x: x + width / 2, y: y + height / 2 };
  };
  const twoFrames = () =>
    page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));
  return {
    down: async (what: Locator) => down(await placeOf(what)),
    up: () => up(),
    /** Taps the place at which something is now. As on a busy phone, the page hears of it only after `meanwhile`. */
    async tapLate(what: Locator, meanwhile: () => Promise<void>) {
      const place = await placeOf(what);
      const came = await page.evaluate(() => performance.now());
      await meanwhile();
      await page.evaluate(
        ({ x, y, came }) => {
          for (const type of ['pointerdown', 'click']) {
            const touch = { pointerType: 'touch', clientX: x, clientY: y, bubbles: true, cancelable: true };
            const event = new PointerEvent(type, touch);
            Object.defineProperty(event, 'timeStamp', { value: came });
            document.elementFromPoint(x, y)?.dispatchEvent(event);
          }
        },
        { ...place, came },
      );
    },
    /** Runs `cause`, which removes the element, and clicks its place in the same moment. */
    async tapAsItGoes(what: Locator, cause: () => Promise<void>) {
      const place = await placeOf(what);
      const gone = await what.evaluateHandle((element, { x, y }) => {
        const tapped = new Promise<void>((done) => {
          const changes = new MutationObserver(() => {
            if (element.isConnected) return;
            changes.disconnect();
            for (const type of ['pointerdown', 'click']) {
              const touch = { pointerType: 'touch', clientX: x, clientY: y, bubbles: true, cancelable: true };
              document.elementFromPoint(x, y)?.dispatchEvent(new PointerEvent(type, touch));
            }
            done();
          });
          changes.observe(document, { childList: true, subtree: true });
        });
        return { tapped };
      }, place);
      await cause();
      await gone.evaluate(({ tapped }) => tapped);
    },
    /** Taps a place, waits for `tapped`, and then drags from there to the top of the screen. */
    async tapAndScroll(place: { x: number; y: number }, tapped: () => Promise<void>) {
      await down(place);
      await up();
      await tapped();
      await down(place);
      // A real finger rests for longer than a frame before it moves.
      await twoFrames();
      for (let { x, y } = place; y > 0; y -= 10) {
        await screen.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: [{ x, y }] });
      }
      await up();
    },
    /** Pulls something down until then, and rests there. Returns how far. */
    async pull(what: Locator, until: () => Promise<unknown>): Promise<number> {
      const { x, y } = await placeOf(what);
      let by = 40;
      const move = () =>
        screen.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: [{ x, y: y + by }] });
      await down({ x, y });
      await move();
      let isOver = false;
      const over = until().finally(() => {
        isOver = true;
      });
      for (; !isOver; by++) await move();
      await over;
      // Until nothing has scrolled for a while.
      await page.evaluate(async () => {
        let last = performance.now();
        addEventListener('scroll', () => (last = performance.now()), true);
        while (performance.now() < last + 200) await new Promise(requestAnimationFrame);
      });
      return by;
    },
    /** Pulls something to the right, and lets it go. */
    async swipe(what: Locator) {
      const { x, y } = await placeOf(what);
      await down({ x, y });
      for (let by = 10; by <= 100; by += 10) {
        await screen.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: [{ x: x + by, y }] });
      }
      await up();
    },
    /** Moves a finger away from the thumb, which rests on something: the browser enlarges the page. */
    async spread(what: Locator) {
      const { x, y } = await placeOf(what);
      const move = (type: 'touchStart' | 'touchMove', apart: number) =>
        screen.send('Input.dispatchTouchEvent', {
          type,
          touchPoints: [
            { x: x - 30, y, id: 0 },
            { x: x + apart, y, id: 1 },
          ],
        });
      await move('touchStart', 30);
      for (let apart = 40; apart <= 100; apart += 10) await move('touchMove', apart);
      await up();
      // The browser enlarges the page a frame later, also if a key has closed the picture meanwhile.
      await twoFrames();
    },
    /** The second tap follows soon, but lasts longer. */
    async tapTwice(what: Locator) {
      const place = await placeOf(what);
      // Sent together and with times of their own, so that a busy machine makes no pause between the taps.
      const at = Date.now() / 1000;
      await Promise.all([down(place, at), up(at + 0.05), down(place, at + 0.15), up(at + 0.5)]);
    },
  };
}
