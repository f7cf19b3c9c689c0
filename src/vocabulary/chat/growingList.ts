/**
 * An immutable list that mostly grows at its end: adding costs the same however long it is, because its
 * versions share one array, each reading up to its own length.
 */
export class GrowingList<T> implements Iterable<T> {
  private own: readonly T[] | null = null;
  readonly length: number;

  constructor(
    /** The array behind all versions, which goes on growing; nobody else may change it. */
    readonly shared: readonly T[],
  ) {
    this.length = shared.length;
  }

  /** A plain array of this version, copied the first time somebody asks. */
  get all(): readonly T[] {
    this.own ??= this.shared.slice(0, this.length);
    return this.own;
  }

  at(index: number): T | undefined {
    const place = index < 0 ? index + this.length : index;
    return place < this.length ? this.shared[place] : undefined;
  }

  with(item: T): GrowingList<T> {
    if (this.shared.length > this.length) return new GrowingList([...this.all, item]);
    (this.shared as T[]).push(item);
    return new GrowingList(this.shared);
  }

  [Symbol.iterator](): IterableIterator<T> {
    return this.all[Symbol.iterator]();
  }
}
