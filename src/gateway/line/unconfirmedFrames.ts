/**
 * Tells which frames of the current connection may still be lost. The server answers pings in order, so it has
 * everything that was written before an answered ping.
 */
export class UnconfirmedFrames<T> {
  /** The unconfirmed items, each with the number of pings that were written before it. */
  private readonly open = new Map<T, number>();
  private pings = 0;

  /** True when something was written after the last ping, whose answer would not confirm it. */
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

  /** Called when the server has answered all pings but the last `unanswered`; gives the items that this confirms. */
  ponged(unanswered: number): ReadonlySet<T> {
    const arrived = new Set<T>();
    for (const [item, pings] of this.open) if (pings < this.pings - unanswered) arrived.add(item);
    for (const item of arrived) this.open.delete(item);
    return arrived;
  }

  /** Starts anew for the next connection, and gives the items that may be lost. */
  lineLost(): readonly T[] {
    const lost = [...this.open.keys()];
    this.open.clear();
    this.pings = 0;
    return lost;
  }
}
