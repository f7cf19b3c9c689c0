// Decides which rows of a long list are drawn. Positions are counted from the end: when rows above the view turn out
// higher or lower than guessed, nothing in view moves.

export interface Span {
  /** Index of the lowest row drawn. The last row of the list has index 0. */
  readonly from: number;
  /** Index just after that of the highest row drawn. */
  readonly to: number;
  /** The height of the rows below the span. */
  readonly below: number;
}

/** The heights of the rows. Those not measured yet have the average height. */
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

/** The rows that reach into the stretch from `low` to `high`. The search starts at the last span. */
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
  // The rows below were guessed too low. They need room, or nobody could scroll to them.
  if (below < 0) {
    below = 0;
    for (let i = 0; i < from; i++) below += sizeAt(i);
  }
  return from === last.from && to === last.to && below === last.below ? last : { from, to, below };
}
