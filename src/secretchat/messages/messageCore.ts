// The secret threads as screens read them, and what every part of the message side needs of the identity side.

import { pause } from '../../platform/clock';
import { createStore, patch } from '../../state/store';
import { withKey } from '../../vocabulary/maps';
import type { SecretSyncController } from '../sync/controller';
import type { SyncCore } from '../sync/syncCore';
import type { SecretVault } from '../vault';

import {
  EMPTY_THREAD,
  NO_MESSAGES,
  type SecretDmRow,
  type SecretDmState,
  type SecretThread,
  sortRows,
} from './messageState';

const CHAIN_FRESH_MS = 60_000;
const CHAIN_WAIT_MS = 8000;
const READ_WAIT_MS = 5000;

/** The account that is signed in; the same object over many connections. */
export interface Account {
  readonly userId: string;
}

/** A row, and the friend in whose thread it is. */
interface LoadedRow {
  readonly peerId: string;
  readonly row: SecretDmRow;
}

export class MessageCore {
  readonly store = createStore<SecretDmState>(NO_MESSAGES);
  account: Account | null = null;
  private readonly loaded = new Map<string, LoadedRow>();
  private readonly askedAt = new Map<string, number>();

  constructor(
    readonly sync: SyncCore,
    readonly identity: SecretSyncController,
  ) {}

  get state(): SecretDmState {
    return this.store.get();
  }

  get vault(): SecretVault {
    return this.sync.vault;
  }

  get isClaimed(): boolean {
    return this.state.enabled && this.identity.state.claimed;
  }

  now(): number {
    return this.sync.clock.now();
  }

  set(fields: Partial<SecretDmState>): void {
    patch(this.store, fields);
  }

  reset(): void {
    this.account = null;
    this.loaded.clear();
    this.askedAt.clear();
    this.store.reset();
  }

  // Threads and their rows.

  thread(peerId: string): SecretThread {
    return this.state.byPeer.get(peerId) ?? EMPTY_THREAD;
  }

  setThread(peerId: string, fields: Partial<SecretThread>): void {
    if (fields.messages) {
      for (const { id } of this.thread(peerId).messages) {
        if (this.find(id)?.peerId === peerId) this.loaded.delete(id);
      }
      for (const row of fields.messages) this.loaded.set(row.id, { peerId, row });
    }
    this.change(peerId, fields);
  }

  private change(peerId: string, fields: Partial<SecretThread>): void {
    this.set({ byPeer: withKey(this.state.byPeer, peerId, { ...this.thread(peerId), ...fields }) });
  }

  find(id: string): LoadedRow | null {
    return this.loaded.get(id) ?? null;
  }

  patchRow(id: string, change: (row: SecretDmRow) => SecretDmRow): void {
    this.patchRows([id], change);
  }

  /** Rebuilds each thread only once, however many of its rows change. */
  patchRows(ids: Iterable<string>, change: (row: SecretDmRow) => SecretDmRow): void {
    const peers = new Set<string>();
    for (const id of ids) {
      const found = this.loaded.get(id);
      const row = found && change(found.row);
      if (!row || row === found.row) continue;
      peers.add(found.peerId);
      this.loaded.set(id, { ...found, row });
    }
    for (const peerId of peers) {
      // The server may use one id in two threads.
      const now = (row: SecretDmRow) => (this.find(row.id)?.peerId === peerId ? this.find(row.id)!.row : row);
      this.change(peerId, { messages: this.thread(peerId).messages.map(now) });
    }
  }

  upsertRow(peerId: string, row: SecretDmRow): void {
    const others = this.thread(peerId).messages.filter(({ id }) => id !== row.id);
    this.loaded.set(row.id, { peerId, row });
    this.change(peerId, { messages: sortRows([...others, row]) });
  }

  removeRow(id: string): void {
    const peerId = this.find(id)?.peerId;
    if (peerId === undefined) return;
    this.loaded.delete(id);
    this.change(peerId, { messages: this.thread(peerId).messages.filter((row) => row.id !== id) });
  }

  /** Resolves once the requested messages have been loaded and opened, or after a short timeout. */
  async whenRead(peerId: string): Promise<void> {
    const isRead = () => {
      const { loading, messages } = this.thread(peerId);
      return !loading && messages.every(({ secretRow }) => secretRow.state !== 'opening');
    };
    if (isRead()) return;
    await new Promise<void>((resolve) => {
      const end = () => {
        stopTimer();
        stopListening();
        resolve();
      };
      const stopTimer = this.sync.clock.setTimer(READ_WAIT_MS, end);
      const stopListening = this.store.subscribe(() => {
        if (isRead()) end();
      });
    });
  }

  // Friends' rosters.

  isChainFresh(peerId: string): boolean {
    const at = this.askedAt.get(peerId);
    return at !== undefined && this.now() - at <= CHAIN_FRESH_MS;
  }

  /**
   * Fetches the newest rosters of a person; true when they are known. Gives up after a timeout, as the person may be
   * waiting for it.
   */
  fetchChain(userId: string, options?: { readonly anew: boolean }): Promise<boolean> {
    const isOwn = userId === this.account?.userId;
    if (!isOwn) this.askedAt.set(userId, this.now());
    const fetched = isOwn ? this.identity.own.sync() : this.identity.contacts.fetch(userId, options);
    return Promise.race([fetched, pause(this.sync.clock, CHAIN_WAIT_MS).then(() => false)]);
  }

  /** Makes all rosters count as old, so that they are fetched again. */
  forgetChains(): void {
    this.askedAt.clear();
  }
}
