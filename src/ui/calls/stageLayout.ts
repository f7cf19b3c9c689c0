// Places the tiles of a call. All share one grid; when a screen is shared, the people get a second grid beside it. Of
// the possible grids, the one with the largest pictures wins.

const STAGE_GAP = 8;
/** Free space at the left and the right of the stage. */
export const STAGE_PAD_X = 10;
const MIN_CELL_H = 110;
const SPOTLIGHT_MIN_CELL_H = 72;
/** Assumed aspect ratio of a video whose first frame has not arrived. */
export const DEFAULT_ASPECT = 16 / 9;

/** Lowers the score of a grid that needs scrolling, because its rows would be too low otherwise. */
const SCROLL_PENALTY = 0.5;
const AVATAR_WEIGHT = 0.25;
const SCREEN_WEIGHT = 2;
/** How much of the stage the shared screens may take, in percent. */
const SCREEN_SHARE = { from: 40, to: 85 } as const;
/** Rounding makes equal scores differ by less than this; of such grids the first one wins. */
const MARGIN = 1e-6;

export interface StageItem {
  readonly id: string;
  readonly kind: 'camera' | 'screen';
  /** Width by height; null for an avatar, which fills its cell. */
  readonly aspect: number | null;
}

export interface StageRect {
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
}

interface StageArea {
  readonly w: number;
  readonly h: number;
}

export interface StageOptions {
  readonly landscape: boolean;
  /** The tile that fills the stage. The others stay mounted below it, out of sight. */
  readonly fullId: string | null;
  /** How far the other tiles are moved down while one fills the stage, at least. */
  readonly parkBelow?: number;
}

interface StageLayout {
  readonly rects: ReadonlyMap<string, StageRect>;
  /** Height of the scrolled content; never less than that of the stage. */
  readonly contentH: number;
}

type Rects = Map<string, StageRect>;

interface Grid {
  readonly cols: number;
  readonly cellW: number;
  readonly cellH: number;
  readonly score: number;
}

/** The largest size with this aspect ratio that fits into a cell. */
function sizeIn(cellW: number, cellH: number, aspect: number | null): { w: number; h: number } {
  if (aspect === null) return { w: cellW, h: cellH };
  const w = Math.min(cellW, cellH * aspect);
  return { w, h: w / aspect };
}

function tileScore(cellW: number, cellH: number, aspect: number | null): number {
  if (aspect === null) return Math.min(cellW, cellH) ** 2 * AVATAR_WEIGHT;
  const { w, h } = sizeIn(cellW, cellH, aspect);
  return w * h;
}

function bestGrid({ w, h }: StageArea, items: readonly StageItem[], minCellH: number): Grid | null {
  if (w <= 0 || h <= 0) return null;
  let best: Grid | null = null;
  for (let cols = 1; cols <= items.length; cols++) {
    const rows = Math.ceil(items.length / cols);
    const cellW = (w - (cols - 1) * STAGE_GAP) / cols;
    if (cellW <= 0) break;
    const share = (h - (rows - 1) * STAGE_GAP) / rows;
    const cellH = Math.max(share, minCellH);
    const sum = items.reduce((total, { aspect }) => total + tileScore(cellW, cellH, aspect), 0);
    const score = share < minCellH ? sum * SCROLL_PENALTY : sum;
    if (!best || score > best.score + MARGIN) best = { cols, cellW, cellH, score };
  }
  return best;
}

/** Centres each row in a block that begins at `x0` and `y0`. Returns the lower edge. */
function placeGrid(
  rects: Rects,
  items: readonly StageItem[],
  { cols, cellW, cellH }: Grid,
  { x0, y0, width }: { readonly x0: number; readonly y0: number; readonly width: number },
): number {
  let top = y0;
  for (let at = 0; at < items.length; at += cols) {
    const row = items.slice(at, at + cols).map(({ id, aspect }) => ({ id, ...sizeIn(cellW, cellH, aspect) }));
    const rowH = Math.max(...row.map(({ h }) => h));
    const rowW = row.reduce((sum, { w }) => sum + w, (row.length - 1) * STAGE_GAP);
    let x = x0 + (width - rowW) / 2;
    for (const { id, w, h } of row) {
      rects.set(id, { x, y: top + (rowH - h) / 2, w, h });
      x += w + STAGE_GAP;
    }
    top += rowH + STAGE_GAP;
  }
  return top - STAGE_GAP;
}

function move(rects: Rects, items: readonly StageItem[], dx: number, dy: number): void {
  for (const { id } of items) {
    const rect = rects.get(id);
    if (rect) rects.set(id, { ...rect, x: rect.x + dx, y: rect.y + dy });
  }
}

/** The bounding box of those items that have a place already. */
function edgesOf(rects: Rects, items: readonly StageItem[]) {
  const placed = items.flatMap(({ id }) => rects.get(id) ?? []);
  return {
    left: Math.min(...placed.map(({ x }) => x)),
    top: Math.min(...placed.map(({ y }) => y)),
    right: Math.max(...placed.map(({ x, w }) => x + w)),
    bottom: Math.max(...placed.map(({ y, h }) => y + h)),
  };
}

/** Centres the items vertically if they are lower than the stage. Returns the height of the content. */
function centreDown(rects: Rects, items: readonly StageItem[], bottom: number, height: number): number {
  if (bottom >= height) return bottom;
  move(rects, items, 0, (height - bottom) / 2);
  return height;
}

function layoutGrid(area: StageArea, items: readonly StageItem[], rects: Rects): number {
  const grid = bestGrid(area, items, MIN_CELL_H);
  if (!grid) return 0;
  const bottom = placeGrid(rects, items, grid, { x0: 0, y0: 0, width: area.w });
  return centreDown(rects, items, bottom, area.h);
}

/** Divides the stage between the shared screens and the people. Returns the part and the grid of the screens. */
function bestSplit(
  { w, h }: StageArea,
  screens: readonly StageItem[],
  cameras: readonly StageItem[],
  landscape: boolean,
) {
  const side = (share: number): StageArea =>
    landscape ? { w: (w - STAGE_GAP) * share, h } : { w, h: (h - STAGE_GAP) * share };
  let best: { readonly score: number; readonly area: StageArea; readonly grid: Grid } | null = null;
  for (let percent = SCREEN_SHARE.from; percent <= SCREEN_SHARE.to; percent++) {
    const area = side(percent / 100);
    const grid = bestGrid(area, screens, SPOTLIGHT_MIN_CELL_H);
    const rest = bestGrid(side(1 - percent / 100), cameras, SPOTLIGHT_MIN_CELL_H);
    if (!grid || !rest) continue;
    const score = SCREEN_WEIGHT * grid.score + rest.score;
    if (!best || score > best.score + MARGIN) best = { score, area, grid };
  }
  return best;
}

/** Shared screens on the left and people on the right; in portrait, screens above and people below. */
function layoutSpotlight(
  area: StageArea,
  screens: readonly StageItem[],
  cameras: readonly StageItem[],
  landscape: boolean,
  rects: Rects,
): number {
  const all = [...screens, ...cameras];
  const split = bestSplit(area, screens, cameras, landscape);
  if (!split) return layoutGrid(area, all, rects);
  placeGrid(rects, screens, split.grid, { x0: 0, y0: 0, width: split.area.w });
  const taken = edgesOf(rects, screens);

  if (!landscape) {
    move(rects, screens, 0, -taken.top);
    const used = taken.bottom - taken.top;
    const rest = { w: area.w, h: area.h - used - STAGE_GAP };
    const grid = bestGrid(rest, cameras, SPOTLIGHT_MIN_CELL_H);
    if (!grid) return used;
    const bottom = placeGrid(rects, cameras, grid, { x0: 0, y0: used + STAGE_GAP, width: area.w });
    return centreDown(rects, all, bottom, area.h);
  }

  move(rects, screens, -taken.left, 0);
  const camerasAt = taken.right - taken.left + STAGE_GAP;
  const rest = { w: area.w - camerasAt, h: area.h };
  const grid = bestGrid(rest, cameras, SPOTLIGHT_MIN_CELL_H);
  if (!grid) return area.h;
  placeGrid(rects, cameras, grid, { x0: camerasAt, y0: 0, width: rest.w });
  for (const group of [screens, cameras]) centreDown(rects, group, edgesOf(rects, group).bottom, area.h);
  move(rects, cameras, camerasAt - edgesOf(rects, cameras).left, 0);
  move(rects, all, Math.max(0, area.w - edgesOf(rects, all).right) / 2, 0);
  return Math.max(area.h, edgesOf(rects, all).bottom);
}

export function stageLayout(
  area: StageArea,
  items: readonly StageItem[],
  { landscape, fullId, parkBelow = 0 }: StageOptions,
): StageLayout {
  const full = items.find(({ id }) => id === fullId);
  const rest = items.filter((item) => item !== full);
  const screens = rest.filter(({ kind }) => kind === 'screen');
  const cameras = rest.filter(({ kind }) => kind !== 'screen');
  const rects: Rects = new Map();
  const used =
    screens.length > 0 && cameras.length > 0
      ? layoutSpotlight(area, screens, cameras, landscape, rects)
      : layoutGrid(area, rest, rects);
  const contentH = full ? area.h : Math.max(area.h, used);
  for (const { id } of rest) {
    if (!rects.has(id)) rects.set(id, { x: 0, y: contentH + STAGE_GAP, w: 1, h: 1 });
  }
  if (full) {
    move(rects, rest, 0, Math.max(area.h, parkBelow) + STAGE_GAP);
    rects.set(full.id, { x: 0, y: 0, ...area });
  }
  return { rects, contentH };
}

interface FrameSize {
  readonly width: number;
  readonly height: number;
}

/**
 * Aspect ratio in which a video is shown. The own camera reports its size for the device's usual orientation, so its
 * sides are swapped to match the window.
 */
export function displayAspect(
  { width, height }: FrameSize,
  { isSelf, windowLandscape }: { readonly isSelf: boolean; readonly windowLandscape: boolean },
): number | null {
  if (width <= 0 || height <= 0) return null;
  if (!isSelf) return width / height;
  const [long, short] = [Math.max(width, height), Math.min(width, height)];
  return windowLandscape ? long / short : short / long;
}
