// Decides which row is opened next.

import { rowKey } from './messageState';

export interface DueRow {
  readonly id: string;
  readonly peerId: string;
  /** Open the row even if it is open already: its sender may have lost trust since. */
  readonly anew: boolean;
}

/**
 * Single rows come first, in their order, as they are new messages; then the page that was requested last, since the
 * person is looking at it. However often a row is added meanwhile, it is opened once.
 */
export class OpeningQueue {
  private readonly due = new Map<string, DueRow>();
  private readonly singles: string[] = [];
  private readonly pages: string[][] = [];

  get hasSingles(): boolean {
    return this.singles.length > 0;
  }

  has(peerId: string, id: string): boolean {
    return this.due.has(rowKey(peerId, id));
  }

  /** Takes the ids of a page newest first, as a person reads upwards from the end. */
  add(peerId: string, ids: readonly string[], anew = false): void {
    const keys = ids.map((id) => rowKey(peerId, id));
    for (const [at, id] of ids.entries()) {
      const wasAnew = this.due.get(keys[at]!)?.anew ?? false;
      this.due.set(keys[at]!, { id, peerId, anew: anew || wasAnew });
    }
    if (keys.length === 1) this.singles.push(keys[0]!);
    else this.pages.push(keys.reverse());
  }

  take(): DueRow | null {
    for (;;) {
      const page = this.pages.at(-1);
      const key = this.singles.shift() ?? page?.pop();
      const row = key !== undefined && this.due.get(key);
      if (row) {
        this.due.delete(key);
        return row;
      }
      if (key !== undefined) continue;
      if (!page) return null;
      this.pages.pop();
    }
  }
}
