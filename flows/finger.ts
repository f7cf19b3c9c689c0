import type { Locator, Page } from 'playwright-core';

/** One finger as the screen feels it: what it does counts for whatever lies under it by then. */
export async function fingerOn(page: Page) {
  const screen = await page.context().newCDPSession(page);
  const down = (place: { x: number; y: number }) =>
    screen.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [place] });
  const up = () => screen.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  const placeOf = async (what: Locator) => {
    const { x, y, width, height } = (await what.boundingBox())!;
    return { x: x + width / 2, y: y + height / 2 };
  };
  return {
    down: async (what: Locator) => down(await placeOf(what)),
    up,
    /** Taps there the very moment that it goes. */
    async tapAsItGoes(what: Locator, cause: () => Promise<void>) {
      const place = await placeOf(what);
      const gone = await what.evaluateHandle((element, { x, y }) => {
        const tapped = new Promise<void>((done) => {
          const changes = new MutationObserver(() => {
            if (element.isConnected) return;
            changes.disconnect();
            (document.elementFromPoint(x, y) as HTMLElement).click();
            done();
          });
          changes.observe(document, { childList: true, subtree: true });
        });
        return { tapped };
      }, place);
      await cause();
      await gone.evaluate(({ tapped }) => tapped);
    },
    /** Taps there, and draws what lies there by then up to the top of the screen. */
    async tapAndScroll(place: { x: number; y: number }, tapped: () => Promise<void>) {
      await down(place);
      await up();
      await tapped();
      await down(place);
      // A finger takes longer than a picture to set off.
      await page.evaluate(
        () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))),
      );
      for (let { x, y } = place; y > 0; y -= 10) {
        await screen.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: [{ x, y }] });
      }
      await up();
    },
    async tapTwice(what: Locator) {
      const place = await placeOf(what);
      // Without a pause between them, however busy this machine is.
      await Promise.all([down(place), up(), down(place), up()]);
    },
  };
}
