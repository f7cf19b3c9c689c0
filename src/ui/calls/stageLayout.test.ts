import { describe, expect, test } from 'vitest';
import { displayAspect, type StageItem, type StageOptions, stageLayout } from './stageLayout';

const WIDE = 16 / 9;
const camera = (id: string, aspect: number | null = WIDE): StageItem => ({ id, kind: 'camera', aspect });
const screen = (id: string): StageItem => ({ id, kind: 'screen', aspect: WIDE });

function lay(w: number, h: number, items: readonly StageItem[], options: Partial<StageOptions> = {}) {
  const { rects, contentH } = stageLayout({ w, h }, items, { landscape: w > h, fullId: null, ...options });
  const round = (n: number) => Math.round(n * 100) / 100;
  return {
    contentH: round(contentH),
    rects: items.map(({ id }) => {
      const { x, y, w, h } = rects.get(id)!;
      return [x, y, w, h].map(round);
    }),
  };
}

describe('the stage of a call', () => {
  test('a grid of the largest pictures stands in the middle', () => {
    expect(lay(380, 500, [camera('a'), camera('b')])).toEqual({
      contentH: 500,
      rects: [
        [0, 32.25, 380, 213.75],
        [0, 254, 380, 213.75],
      ],
    });
    expect(lay(380, 500, [camera('a', null), camera('b', null), camera('c', null)]).rects).toEqual([
      [0, 0, 186, 246],
      [194, 0, 186, 246],
      [97, 254, 186, 246],
    ]);
  });

  test('too many pictures are scrolled rather than made tiny', () => {
    const many = lay(
      380,
      300,
      [...'abcdefgh'].map((id) => camera(id)),
    );
    expect(many.contentH).toBe(936);
    expect(many.rects[1]).toEqual([92.22, 118, 195.56, 110]);
  });

  test('a shared screen takes the larger side', () => {
    expect(lay(700, 300, [screen('s'), camera('a', 4 / 3)]).rects).toEqual([
      [0, 0.14, 532.84, 299.72],
      [540.84, 90.32, 159.16, 119.37],
    ]);
    const upright = lay(380, 500, [screen('s'), camera('a'), camera('b')]).rects;
    expect(upright[0]).toEqual([0, 0, 380, 213.75]);
    expect(upright[1]).toEqual([69.89, 221.75, 240.22, 135.13]);
  });

  test('one picture fills the stage, and the others wait below', () => {
    const items = [camera('a'), camera('b')];
    const grid = lay(380, 700, [camera('b')]);
    const full = lay(380, 700, items, { fullId: 'a', parkBelow: 800 });
    expect(full.contentH).toBe(700);
    expect(full.rects[0]).toEqual([0, 0, 380, 700]);
    expect(full.rects[1]![1]).toBeCloseTo(grid.rects[0]![1]! + 808);
    expect(lay(380, 700, items, { fullId: 'gone' })).toEqual(lay(380, 700, items));
  });

  test('every picture has a place on a stage without room', () => {
    expect(lay(0, 0, [screen('s'), camera('a')]).rects).toEqual([
      [0, 8, 1, 1],
      [0, 8, 1, 1],
    ]);
  });
});

test('the own camera’s video has the orientation in which the phone is held', () => {
  const shape = (width: number, height: number, isSelf: boolean, windowLandscape: boolean) =>
    displayAspect({ width, height }, { isSelf, windowLandscape });
  expect(shape(640, 480, true, false)).toBe(0.75);
  expect(shape(640, 480, true, true)).toBeCloseTo(4 / 3);
  expect(shape(1280, 720, false, false)).toBeCloseTo(WIDE);
  expect(shape(0, 0, false, false)).toBeNull();
});
