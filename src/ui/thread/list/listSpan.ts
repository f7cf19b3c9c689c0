// Which rows of a long list are drawn. Everything counts from the end: rows above the view may then turn out
// higher or lower than they were thought, and nothing in view moves.

export interface Span {
  /** The lowest row drawn, the last of the list being 0. */
  readonly from: number;
  /** The row above the highest one drawn. */
  readonly to: number;
  /** The height of the rows below the span. */
  readonly below: number;
}

/** How high each row is, as far as is known. */
export class RowSizes {
  private readonly known = new Map<string, number>();
  private total = 0;

  constructor(private readonly guess: number) {}

  set(key: string, size: number): void {
    this.total += size - (this.known.get(key) ?? 0);
    this.known.set(key, size);
  }

  get average(): number {
    return this.known.size > 0 ? this.total / this.known.size : this.guess;
  }

  of(key: string): number {
    return this.known.get(key) ?? this.average;
  }
}

/** The rows that reach into the stretch from `low` to `high`, sought from those of the last span. */
export function spanBetween(
  low: number,
  high: number,
  last: Span,
  count: number,
  sizeAt: (index: number) => number,
): Span {
  let { from, below } = last;
  while (from > 0 && below > low) below -= sizeAt(--from);
  for (; from < count - 1; from++) {
    const size = sizeAt(from);
    if (below + size > low) break;
    below += size;
  }
  if (from === 0) below = 0;
  let to = from;
  for (let top = below; to < count && top < high; to++) top += sizeAt(to);
  return from === last.from && to === last.to && below === last.below ? last : { from, to, below };
}
