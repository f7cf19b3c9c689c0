// Stores messages and edits that wait to be sent, so that they survive the end of the app.
import type { Editing } from './editing';
import type { Account, MessageCore } from './messageCore';
import { parseSecretOutbox, type SecretOutboxRecord, serializeSecretOutbox } from './outboxRecord';
import type { SecretSending } from './sending';

export interface SecretOutboxStore {
  /** The record saved for this account, or null. Rejects when it can't be read now. */
  load(userId: string): Promise<unknown>;
  /** Null deletes the record. */
  save(record: SecretOutboxRecord | null): void;
}

export class SecretOutbox {
  /** The account whose saved record was loaded. Saving before that would overwrite it. */
  private restoredFor: Account | null = null;
  private loading: Account | null = null;

  constructor(
    private readonly core: MessageCore,
    private readonly store: SecretOutboxStore,
    private readonly sending: SecretSending,
    private readonly editing: Editing,
  ) {}

  reset(): void {
    this.restoredFor = null;
    this.loading = null;
  }

  save(): void {
    const { account, state } = this.core;
    if (!account || this.restoredFor !== account) return;
    this.store.save(serializeSecretOutbox(account.userId, state.pending, this.editing.edits));
  }

  /** Drops what waits on a device whose secret chats were removed. */
  dropOrphans(): void {
    const { identity, state } = this.core;
    if (identity.state.vault?.kind !== 'none') return;
    if (state.pending.length === 0 && this.editing.edits.length === 0) return;
    this.editing.reset();
    this.sending.setPending([]);
  }

  /** Loads the record once for each account that signs in; after a failure the next connection tries again. */
  async restore(): Promise<void> {
    const { account } = this.core;
    if (!account || this.restoredFor === account || this.loading === account) return;
    this.loading = account;
    try {
      const { sends, edits } = parseSecretOutbox(await this.store.load(account.userId), account.userId);
      if (this.core.account !== account) return;
      this.restoredFor = account;
      // Edits first: restoring the messages saves both.
      this.editing.restore(edits);
      this.sending.restore(sends);
      this.dropOrphans();
      this.editing.flush();
      this.sending.flush();
    } catch {
      // The stored record stays as it is.
    } finally {
      if (this.loading === account) this.loading = null;
    }
  }
}
