/**
 * An immutable list that mostly grows at its end: adding costs the same however long it is, because its
 * versions share one array, each reading up to its own length.
 */
export class GrowingList<T> implements Iterable<T> {
  private own: readonly T[] | null = null;
  private size: number;

  constructor(
    /** The array behind all versions, which goes on growing; nobody else may change it. */
    readonly shared: readonly T[],
    private readonly owner: object | null = null,
  ) {
    this.size = shared.length;
  }

  get length(): number {
    return this.size;
  }

  /** A plain array of this version, copied the first time somebody asks. */
  get all(): readonly T[] {
    this.own ??= this.shared.slice(0, this.size);
    return this.own;
  }

  at(index: number): T | undefined {
    const place = index < 0 ? index + this.size : index;
    return place < this.size ? this.shared[place] : undefined;
  }

  /** Adds to this very version when it belongs to `owner`, who then has shown it to nobody. */
  with(item: T, owner: object | null = null): GrowingList<T> {
    if (this.shared.length > this.size) return new GrowingList([...this.all, item], owner);
    (this.shared as T[]).push(item);
    if (owner === null || this.owner !== owner) return new GrowingList(this.shared, owner);
    this.own = null;
    this.size++;
    return this;
  }

  [Symbol.iterator](): IterableIterator<T> {
    return this.all[Symbol.iterator]();
  }
}
