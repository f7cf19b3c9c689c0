import type { SecureStore } from '../../platform/storage/secureStore';
import { KeptValue } from '../../state/keptValue';
import { createStore } from '../../state/store';
import { createStoreCell } from '../../state/storeCell';

/** Far more than the uploads that can be running when the app ends. */
const MOST = 50;

function parse(text: string | null): readonly string[] {
  const stored: unknown = text === null ? null : JSON.parse(text);
  return Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : [];
}

/** Ids of the last transfers sent from this phone, by which its next start knows the uploads that were cut off. */
export class BegunUploads {
  private readonly kept: KeptValue<readonly string[]>;

  constructor(secureStore: SecureStore) {
    const cell = createStoreCell(secureStore, 'rozerivu.begunUploads.v1');
    this.kept = new KeptValue(createStore<readonly string[]>([]), cell, { parse, serialize: JSON.stringify });
  }

  note(transferId: string): void {
    this.kept.change((ids) => [...ids, transferId].slice(-MOST));
  }

  async has(transferId: string): Promise<boolean> {
    return (await this.kept.load()).includes(transferId);
  }

  forget(): void {
    this.kept.change(() => []);
  }
}
