// Which row is opened next.

export interface DueRow {
  readonly id: string;
  readonly peerId: string;
  /** The lists of its sender have just been fetched. */
  readonly fetched: boolean;
  /** Also when it stands open: whoever wrote it may have lost their trust since. */
  readonly anew: boolean;
}

/**
 * Single rows first, in their order, as they are news; then what was asked for last, since the person looks at that.
 * However often a row is asked for meanwhile, it is opened once.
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

  /** Takes the ids of a page in the order in which the person reads them up: the newest first. */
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
