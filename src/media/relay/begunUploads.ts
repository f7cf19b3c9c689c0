import type { SecureStore } from '../../platform/secureStore';
import { KeptValue } from '../../state/keptValue';
import { createStore } from '../../state/store';
import { createStoreCell } from '../../state/storeCell';

/** Far more than can be on their way when the app ends. */
const MOST = 50;

function parse(text: string | null): readonly string[] {
  const stored: unknown = text === null ? null : JSON.parse(text);
  return Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : [];
}

/** The transfers that this phone was the last to send, so that its next start knows which of them ended with it. */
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
