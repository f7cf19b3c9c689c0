import type { Store } from './store';
import { type StoreCell, UNREADABLE } from './storeCell';

interface Text<T> {
  /** Takes whatever was stored; null when nothing was. */
  parse(text: string | null): T;
  serialize(value: T): string;
}

/**
 * A value that screens watch in memory and that one key of the secure store keeps. Changes count at once; those
 * made before the stored value was read are made again on top of it, so that nothing stored is lost to them.
 */
export class KeptValue<T> {
  /** The changes made before the stored value was read; null afterwards. */
  private early: ((value: T) => T)[] | null = [];

  constructor(
    private readonly store: Store<T>,
    private readonly cell: StoreCell,
    private readonly text: Text<T>,
  ) {}

  /** False as long as the stored value isn't known, as after a failed `load`. */
  get isKnown(): boolean {
    return this.early === null;
  }

  async load(): Promise<T> {
    await this.cell.inTurn(({ read }) => this.learn(read));
    return this.store.get();
  }

  /** What is stored now, whatever the memory holds; for code that runs without a screen. */
  async peek(): Promise<T> {
    const stored = await this.cell.read();
    return this.text.parse(stored === UNREADABLE ? null : stored);
  }

  change(step: (value: T) => T): void {
    this.early?.push(step);
    this.store.set(step(this.store.get()));
    void this.cell.inTurn(async ({ read, write }) => {
      // A stored value that can't be read must not be overwritten; the next change tries again.
      if (await this.learn(read)) await write(this.text.serialize(this.store.get()));
    });
  }

  private async learn(read: StoreCell['read']): Promise<boolean> {
    if (!this.early) return true;
    const stored = await read();
    if (stored === UNREADABLE) return false;
    const steps = this.early;
    this.early = null;
    this.store.set(steps.reduce((value, step) => step(value), this.text.parse(stored)));
    return true;
  }
}
