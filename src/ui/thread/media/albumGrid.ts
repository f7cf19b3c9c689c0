import type { Attachment } from '../../../vocabulary/files/media';

interface GridTile<Item> {
  readonly item: Item;
  /** Width divided by height. */
  readonly aspect: number;
  /** Maximum height. What doesn't fit is cropped. */
  readonly maxHeight?: number;
}

export interface TileRow<Item> {
  readonly tiles: readonly GridTile<Item>[];
  /** How many tiles are missing to a whole row. */
  readonly gaps: number;
}

/** A picture that is alone in its row keeps its own aspect ratio. */
function wide<Item extends Pick<Attachment, 'w' | 'h'>>(item: Item): TileRow<Item> {
  const { w = 0, h = 0 } = item;
  const tile = w > 0 && h > 0 ? { aspect: w / h, maxHeight: 320 } : { aspect: 4 / 3, maxHeight: 180 };
  return { tiles: [{ item, ...tile }], gaps: 0 };
}

export function squareRows<Item>(items: readonly Item[], columns: number): TileRow<Item>[] {
  const rows: TileRow<Item>[] = [];
  for (let at = 0; at < items.length; at += columns) {
    const tiles = items.slice(at, at + columns).map((item) => ({ item, aspect: 1 }));
    rows.push({ tiles, gaps: columns - tiles.length });
  }
  return rows;
}

/** Arranges the pictures of one message in rows. */
export function albumGrid<Item extends Pick<Attachment, 'w' | 'h'>>(items: readonly Item[]): TileRow<Item>[] {
  const [first, , third] = items;
  if (first && items.length === 1) return [wide(first)];
  if (third && items.length === 3) return [...squareRows(items.slice(0, 2), 2), wide(third)];
  return squareRows(items, items.length > 4 ? 3 : 2);
}
