import { expect, onTestFinished, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { BottomList, type BottomListHandle } from './BottomList';

const PADDING = 12;
const FOOTER = 15;
const AT_END = PADDING + FOOTER;

interface Line {
  readonly id: string;
  readonly height: number;
}

const line = (id: number, height = 20 + ((Math.abs(id) * 37) % 130)): Line => ({ id: `r${id}`, height });
/** Newest first, as the list takes them. */
const lines = (from: number, to: number): Line[] =>
  Array.from({ length: to - from }, (_, i) => line(to - 1 - i));

const painted = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));

async function open(rows: readonly Line[]) {
  const handle: { current: BottomListHandle | null } = { current: null };
  const onNearStart = vi.fn();
  const screen = (shown: readonly Line[], height = 600, width = 300) => (
    <div style={{ display: 'flex', flexDirection: 'column', height, width }}>
      <BottomList
        ref={handle}
        rows={shown}
        keyOf={(row) => row.id}
        padding={PADDING}
        footer={<div data-below={shown[0]?.id} style={{ height: FOOTER }} />}
        onNearStart={onNearStart}
      >
        {(row) => (
          <div key={row.id} data-testid={row.id} style={{ height: row.height }}>
            {row.id}
          </div>
        )}
      </BottomList>
    </div>
  );
  const view = await render(screen(rows));
  const scroller = view.container.firstElementChild!.firstElementChild as HTMLElement;
  const settle = async () => {
    for (let i = 0; i < 4; i++) await painted();
  };
  await painted();
  return {
    handle,
    onNearStart,
    scroller,
    settle,
    drawn: () => scroller.querySelectorAll('[data-testid]').length,
    show: async (next: readonly Line[], height?: number, width?: number) => {
      await view.rerender(screen(next, height, width));
      await settle();
    },
    /** Scrolls like a finger, one step each frame. */
    scrollBy: async (distance: number) => {
      for (let step = 0; step < 10; step++) {
        scroller.scrollTop += distance / 10;
        await painted();
      }
      await new Promise((done) => setTimeout(done, 200));
    },
    /** Distance from the end of the row to that of the view. The padding and the footer are in between. */
    aboveEnd: (id: string) => {
      const row = scroller.querySelector(`[data-testid=${id}]`)?.getBoundingClientRect();
      return row && scroller.getBoundingClientRect().bottom - row.bottom;
    },
    /** From the start of the view to the highest row drawn. */
    gapAbove: () =>
      scroller.querySelector('[data-testid]')!.getBoundingClientRect().top -
      scroller.getBoundingClientRect().top,
    topOf: (id: string) => scroller.querySelector(`[data-testid=${id}]`)?.getBoundingClientRect().top,
    /** The last row for which the footer was made. */
    footerOf: () => scroller.querySelector<HTMLElement>('[data-below]')!.dataset.below,
    inView: () => {
      const { top, height } = scroller.getBoundingClientRect();
      const middle = document.elementFromPoint(100, top + height / 2) as HTMLElement;
      return middle.dataset.testid!;
    },
  };
}

test('shows the end of ten thousand rows in its first frame, and draws only what is in view', async () => {
  const list = await open(lines(0, 10_000));
  expect(list.aboveEnd('r9999')).toBe(AT_END);
  await list.settle();
  expect(list.aboveEnd('r9999')).toBe(AT_END);
  expect(list.drawn()).toBeLessThan(40);
});

test('short rows fill the view before any of them is seen', async () => {
  const list = await open([]);
  const gap = new Promise<number>((done) => {
    const look = () => done(list.gapAbove());
    new MutationObserver(look).observe(list.scroller, { childList: true, subtree: true });
  });
  await list.show(Array.from({ length: 100 }, (_, i) => line(i, 20)));
  expect(await gap).toBeLessThanOrEqual(0);
});

test.each([20, 300])('only the row that arrives near the end is drawn (%i px high)', async (height) => {
  const rows = Array.from({ length: 100 }, (_, i) => line(99 - i, height));
  const list = await open(rows);
  await list.scrollBy(-200);
  const drawn: string[] = [];
  new MutationObserver((changes) => {
    for (const { addedNodes } of changes) drawn.push(...Array.from(addedNodes, (row) => row.textContent!));
  }).observe(list.scroller, { childList: true, subtree: true });
  list.handle.current!.scrollToEnd();
  await list.show([line(100, height), ...rows]);
  expect(drawn).toEqual(['r100']);
});

test.each([
  ['older rows arrive', (rows: Line[]) => [...rows, ...lines(-60, 0)]],
  ['newer rows arrive', (rows: Line[]) => [...lines(200, 205), ...rows]],
  ['both arrive at once', (rows: Line[]) => [...lines(200, 205), ...rows, ...lines(-60, 0)]],
  ['a row above goes', (rows: Line[]) => rows.toSpliced(-20, 1)],
  ['a row comes in far above', (rows: Line[]) => rows.toSpliced(-20, 0, line(777))],
])('the rows in view stay still while %s', async (_, change) => {
  const rows = lines(0, 200);
  const list = await open(rows);
  await list.scrollBy(-4000);
  const seen = list.inView();
  const before = list.topOf(seen)!;
  await list.show(change(rows));
  expect(list.topOf(seen)).toBeCloseTo(before, -0.5);
});

test('only a person’s scroll is heard, not the list’s own, which would end the press of a finger on a row', async () => {
  const list = await open(lines(0, 200));
  const heard = vi.fn();
  list.scroller.addEventListener('scroll', heard);
  await list.scrollBy(-900);
  expect(heard).toHaveBeenCalled();
  heard.mockClear();
  const before = list.scroller.scrollTop;
  await list.show([line(200), ...lines(0, 200)]);
  expect(list.scroller.scrollTop).toBeLessThan(before);
  expect(heard).not.toHaveBeenCalled();
});

test('the rows in view stay still after a jump, and after the one in the middle was removed', async () => {
  const rows = lines(0, 400);
  const list = await open(rows);
  list.scroller.scrollTop -= 5000;
  await list.settle();
  const leapt = list.inView();
  const before = list.topOf(leapt)!;
  await list.show([...lines(400, 403), ...rows]);
  expect(list.topOf(leapt)).toBeCloseTo(before, -0.5);

  const rest = rows.filter(({ id }) => id !== leapt);
  await list.show([...lines(400, 403), ...rest]);
  const seen = list.inView();
  const after = list.topOf(seen)!;
  await list.show([...lines(400, 406), ...rest]);
  expect(list.topOf(seen)).toBeCloseTo(after, -0.5);
});

test('the rows in view don’t creep away while many rows arrive whose height is no whole number of pixels', async () => {
  let rows = lines(0, 200);
  const list = await open(rows);
  await list.scrollBy(-4000);
  const seen = list.inView();
  const before = list.topOf(seen)!;
  for (let id = 200; id < 230; id++) {
    rows = [line(id, 40.3), ...rows];
    await list.show(rows);
  }
  expect(list.topOf(seen)).toBeCloseTo(before, -0.5);
});

test('the end follows new rows, a growing row and a smaller view', async () => {
  const rows = lines(0, 200);
  const list = await open(rows);
  await list.show([line(200), ...rows]);
  expect(list.aboveEnd('r200')).toBe(AT_END);
  await list.show([line(200, 400), ...rows]);
  expect(list.aboveEnd('r200')).toBe(AT_END);
  await list.show([line(200, 400), ...rows], 350);
  expect(list.aboveEnd('r200')).toBe(AT_END);
});

test('near its end, the list follows a new row, and scrolls on from there', async () => {
  const rows = lines(0, 200);
  const list = await open(rows);
  await list.scrollBy(-30);
  await list.show([line(200), ...rows]);
  expect(list.aboveEnd('r200')).toBe(AT_END);
  const seen = list.inView();
  const before = list.topOf(seen)!;
  await list.scrollBy(-60);
  expect(list.topOf(seen)).toBeCloseTo(before + 60, -0.5);
});

test('who scrolls back to the end also sees what comes on the way', async () => {
  const rows = lines(0, 200);
  const list = await open(rows);
  await list.scrollBy(-200);
  const scrolled = list.scrollBy(200);
  await painted();
  await list.show([line(200), ...rows]);
  expect(list.footerOf()).toBe('r199');
  await scrolled;
  await vi.waitFor(() => expect(list.aboveEnd('r200')).toBeCloseTo(AT_END, -0.5));
});

/** Shows these rows with the next step of a scroll. */
const showOnScroll = (list: Awaited<ReturnType<typeof open>>, rows: readonly Line[]) =>
  new Promise((done) =>
    list.scroller.addEventListener('scroll', () => done(list.show(rows)), { once: true }),
  );

test('who moves a little as a row arrives still follows', async () => {
  const rows = lines(0, 200);
  const list = await open(rows);
  const shown = showOnScroll(list, [line(200, 300), ...rows]);
  list.scroller.scrollTop = -25;
  await shown;
  await vi.waitFor(() => expect(list.aboveEnd('r200')).toBeCloseTo(AT_END, -0.5));
});

test('a row that arrives during a scroll also waits for the end of a press', async () => {
  const rows = lines(0, 200);
  const list = await open(rows);
  const shown = showOnScroll(list, [line(200), ...rows]);
  list.scroller.scrollTop = -25;
  for (const scrolled = performance.now(); performance.now() < scrolled + 200; await painted()) {
    window.dispatchEvent(new PointerEvent('pointerdown'));
  }
  await shown;
  expect(list.topOf('r200')).toBeUndefined();
  window.dispatchEvent(new PointerEvent('click'));
  await vi.waitFor(() => expect(list.topOf('r200')).toBeDefined());
});

test('who leaves the end as a row arrives isn’t pulled back there by the next one', async () => {
  const rows = lines(0, 200);
  const list = await open(rows);
  const shown = showOnScroll(list, [line(200, 300), ...rows]);
  await list.scrollBy(-60);
  await shown;
  const before = list.topOf('r199')!;
  await list.show([line(201), line(200, 300), ...rows]);
  expect(list.topOf('r199')).toBeCloseTo(before, -0.5);
});

test('who is leaving the end isn’t pulled back there by a row that grows', async () => {
  const list = await open(lines(0, 200));
  list.scroller.scrollTop = -25;
  await painted();
  const before = list.topOf('r197')!;
  list.scroller.querySelector<HTMLElement>('[data-testid=r199]')!.style.height = '400px';
  await painted();
  await painted();
  expect(list.topOf('r197')).toBeCloseTo(before, -0.5);
});

test('who comes back to the end sees it, also if its row grows just then', async () => {
  const list = await open(lines(0, 200));
  await list.scrollBy(-200);
  list.scroller.scrollTop = -30;
  await painted();
  list.scroller.querySelector<HTMLElement>('[data-testid=r199]')!.style.height = '400px';
  await vi.waitFor(() => expect(list.aboveEnd('r199')).toBeCloseTo(AT_END, -0.5));
});

// As on most phones, the browser then scrolls by fractions of pixels.
test.each([1, 2.75])('back at its end, the list follows new rows, enlarged %f times', async (zoom) => {
  document.documentElement.style.zoom = `${zoom}`;
  onTestFinished(() => void document.documentElement.style.removeProperty('zoom'));
  const height = 600.4;
  let rows = Array.from({ length: 200 }, (_, i) => line(199 - i, 40.3 + (i % 7) * 9.7));
  const list = await open(rows);
  await list.show(rows, height);
  for (let id = 200; id < 210; id++) {
    for (const top of [-300, 400]) {
      list.scroller.scrollBy({ top });
      await list.settle();
    }
    rows = [line(id, 60.4), ...rows];
    await list.show(rows, height);
    await expect.poll(() => list.aboveEnd(`r${id}`)).toBeCloseTo(AT_END * zoom, -0.5);
  }
});

test.each([
  ['the last row has gone', -150, 600, (rows: Line[]) => rows.slice(1)],
  ['the keyboard has closed', -150, 900, (rows: Line[]) => rows],
  [
    'of a jump from far away',
    -3000,
    600,
    (rows: Line[], list: BottomListHandle) => {
      list.scrollToKey('r60');
      return rows;
    },
  ],
])('the list also follows its end if it came there because %s', async (_, from, height, change) => {
  const rows = [line(60, 300), ...lines(0, 60)];
  const list = await open(rows);
  await list.scrollBy(from);
  const left = change(rows, list.handle.current!);
  await list.show(left, height);
  await list.show([line(61), ...left], height);
  expect(list.aboveEnd('r61')).toBe(AT_END);
});

test('asks for older rows near the start, once for each page', async () => {
  const list = await open(lines(0, 60));
  expect(list.onNearStart).not.toHaveBeenCalled();
  await list.scrollBy(-9000);
  expect(list.onNearStart).toHaveBeenCalledTimes(1);
  const before = list.topOf('r0')!;
  await list.show([...lines(0, 60), ...lines(-60, 0)]);
  expect(list.topOf('r0')).toBeCloseTo(before, -0.5);
  await list.scrollBy(-9000);
  expect(list.onNearStart).toHaveBeenCalledTimes(2);
});

test('after older rows have come above the view, a key scrolls no further than before', async () => {
  const list = await open(lines(0, 60));
  await list.scrollBy(-9000);
  await list.scrollBy(100);
  await list.show([...lines(0, 60), ...lines(-60, 0)]);
  const before = list.topOf('r0')!;
  list.scroller.scrollBy({ top: -300, behavior: 'smooth' });
  await new Promise((done) => list.scroller.addEventListener('scrollend', done, { once: true }));
  expect(list.topOf('r0')).toBeCloseTo(before + 300, -0.5);
});

test('the start stays in view while the view shrinks and grows', async () => {
  const rows = lines(0, 60);
  const list = await open(rows);
  await list.scrollBy(-9000);
  const before = list.topOf('r0')!;
  for (const height of [582, 600, 350, 600]) {
    await list.show(rows, height);
    expect(list.topOf('r0')).toBeCloseTo(before, -0.5);
  }
});

test('what is read just above the end stays in view while the keyboard closes and opens', async () => {
  const rows = lines(0, 60);
  const list = await open(rows);
  await list.show(rows, 300);
  await list.scrollBy(-200);
  const seen = list.inView();
  await list.show(rows, 600);
  const before = list.topOf(seen)!;
  await list.show(rows, 300);
  expect(list.topOf(seen)).toBeCloseTo(before, -0.5);
});

test('what is read in the middle stays there while the screen is turned, and back', async () => {
  const rows = lines(0, 200);
  const list = await open(rows);
  await list.scrollBy(-4000);
  const seen = list.inView();
  const before = list.topOf(seen)!;
  await list.show(rows, 200, 700);
  expect(list.inView()).toBe(seen);
  // The keyboard opens a moment later.
  await list.show(rows, 60, 700);
  await list.show(rows);
  expect(list.topOf(seen)).toBeCloseTo(before, -0.5);
});

test('what is read doesn’t creep away while the edge of the window is dragged', async () => {
  const rows = Array.from({ length: 200 }, (_, id) => line(id, 120.4));
  const list = await open(rows);
  await list.scrollBy(-4000);
  const seen = list.inView();
  const before = list.topOf(seen)!;
  for (let width = 301; width <= 340; width++) await list.show(rows, 600, width);
  expect(list.topOf(seen)).toBeCloseTo(before, -0.5);
});

test('a few rows stand at the bottom, and the list asks for more by itself', async () => {
  const list = await open(lines(0, 3));
  expect(list.onNearStart).toHaveBeenCalled();
  expect(list.aboveEnd('r2')).toBe(AT_END);
});

test.each([
  ['far away', 'r4000', lines(0, 10_000)],
  ['just above the view', 'r9960', Array.from({ length: 100 }, (_, i) => line(9999 - i, 20))],
  ['among higher ones', 'r9985', Array.from({ length: 30 }, (_, i) => line(9999 - i, i < 15 ? 40 : 300))],
])('goes to a row %s, and back to the end', async (_, id, rows) => {
  const list = await open(rows);
  expect(list.handle.current!.scrollToKey('none')).toBe(false);
  expect(list.handle.current!.scrollToKey(id)).toBe(true);
  // The list is drawn again as soon as it moves.
  await new Promise((done) => addEventListener('scroll', done, { once: true, capture: true }));
  await list.show(rows);
  const fromMiddle = () => {
    const row = list.scroller.querySelector(`[data-testid=${id}]`)?.getBoundingClientRect();
    return row && Math.abs((row.top + row.bottom) / 2 - list.scroller.getBoundingClientRect().top - 300);
  };
  await expect.poll(fromMiddle).toBeLessThan(1);
  list.handle.current!.scrollToEnd();
  await list.settle();
  expect(list.aboveEnd('r9999')).toBe(AT_END);
});

test('a jump arrives although a new row and the event of an earlier scroll come before it is drawn', async () => {
  const rows = lines(0, 10_000);
  const list = await open(rows);
  list.handle.current!.scrollToKey('r4000');
  list.scroller.dispatchEvent(new Event('scroll'));
  await list.show([line(10_000), ...rows]);
  await expect.poll(list.inView).toBe('r4000');
});

test('the way back from a jump leads to the last row, although the rows on it are higher than guessed', async () => {
  const list = await open(Array.from({ length: 120 }, (_, i) => line(119 - i, i < 30 ? 30 : 110)));
  list.handle.current!.scrollToKey('r36');
  await list.settle();
  while (list.scroller.scrollTop < 0) {
    list.scroller.scrollTop += 250;
    await painted();
  }
  await list.settle();
  expect(list.aboveEnd('r119')).toBe(AT_END);
});

test.each([-70, 70])('rows that are drawn for the first time cause no jolt (%i)', async (step) => {
  const list = await open(lines(0, 2000));
  list.handle.current!.scrollToKey('r900');
  await list.settle();
  for (let i = 0; i < 30; i++) {
    const seen = list.inView();
    const before = list.topOf(seen)!;
    list.scroller.scrollTop += step;
    await list.settle();
    expect(Math.abs(list.topOf(seen)! - before + step)).toBeLessThan(1.5);
  }
});
