/**
 * Tells what the server is known to have of all that was written on one connection. It answers pings in their turn, and
 * so has whatever was written before one that it has answered.
 */
export class UnconfirmedFrames<T> {
  /** What may still be on its way, each with the number of pings that were written before it. */
  private readonly open = new Map<T, number>();
  private pings = 0;
  private pongs = 0;

  /** Some servers never answer. The first ping goes out before all else. */
  get isAnswering(): boolean {
    return this.pongs > 0;
  }

  /** The answer to the pings that were written so far would not tell of everything. */
  get needsPing(): boolean {
    return [...this.open.values()].includes(this.pings);
  }

  has(item: T): boolean {
    return this.open.has(item);
  }

  add(item: T): void {
    this.open.set(item, this.pings);
  }

  pinged(): void {
    this.pings++;
  }

  /** Gives what is now known to have arrived. */
  ponged(): ReadonlySet<T> {
    this.pongs++;
    const arrived = new Set<T>();
    for (const [item, pings] of this.open) if (pings < this.pongs) arrived.add(item);
    for (const item of arrived) this.open.delete(item);
    return arrived;
  }

  /** Gives what may be lost. */
  lineLost(): readonly T[] {
    const lost = [...this.open.keys()];
    this.open.clear();
    this.pings = 0;
    this.pongs = 0;
    return lost;
  }
}
