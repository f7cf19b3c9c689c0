// Decides which row is opened next.

export interface DueRow {
  readonly id: string;
  readonly peerId: string;
  /** The sender's rosters have just been fetched. */
  readonly fetched: boolean;
  /** Open the row even if it is open already: its sender may have lost trust since. */
  readonly anew: boolean;
}

/**
 * Single rows come first, in their order, as they are new messages; then the page that was requested last, since the
 * person is looking at it. However often a row is added meanwhile, it is opened once.
 */
export class OpeningQueue {
  private readonly due = new Map<string, DueRow>();
  private readonly news: string[] = [];
  private readonly pages: string[][] = [];

  get hasNews(): boolean {
    return this.news.length > 0;
  }

  has(id: string): boolean {
    return this.due.has(id);
  }

  /** Takes the ids of a page newest first, as a person reads upwards from the end. */
  add(peerId: string, ids: readonly string[], how: Partial<Pick<DueRow, 'fetched' | 'anew'>> = {}): void {
    for (const id of ids) {
      const { fetched = false, anew = false } = this.due.get(id) ?? {};
      this.due.set(id, { id, peerId, fetched: fetched || !!how.fetched, anew: anew || !!how.anew });
    }
    if (ids.length === 1) this.news.push(ids[0]!);
    else this.pages.push([...ids].reverse());
  }

  take(): DueRow | null {
    for (;;) {
      const page = this.pages.at(-1);
      const id = this.news.shift() ?? page?.pop();
      const row = id !== undefined && this.due.get(id);
      if (row) {
        this.due.delete(row.id);
        return row;
      }
      if (id !== undefined) continue;
      if (!page) return null;
      this.pages.pop();
    }
  }
}
