import type { SecureStore } from '../../platform/storage/secureStore';
import { createStoreCell } from '../../state/storeCell';
import { jsonObject } from '../../vocabulary/jsonObject';

/** When people could first talk in the last one-to-one call. Saved, as a person who restarts the app returns to that call. */
export class LastTalk {
  private readonly cell;
  private last: { readonly roomId: string; readonly at: number } | null = null;

  constructor(secureStore: SecureStore) {
    this.cell = createStoreCell(secureStore, 'rozerivu.connectedCall.v1');
  }

  /** To be called while this phone is connected with somebody else's. */
  since(roomId: string, now: number): number {
    if (this.last?.roomId !== roomId) {
      this.last = { roomId, at: now };
      void this.cell.write(JSON.stringify(this.last));
    }
    return this.last.at;
  }

  async restore(): Promise<void> {
    const before = this.last;
    const { roomId, at } = jsonObject(await this.cell.read()) ?? {};
    // Another call may have begun meanwhile.
    if (this.last !== before) return;
    if (typeof roomId === 'string' && typeof at === 'number') this.last = { roomId, at };
  }

  async forget(): Promise<void> {
    this.last = null;
    await this.cell.delete();
  }
}
