// The secret threads as screens read them, and what every part of the message side needs of the identity side.

import { createStore, patch } from '../../state/store';
import { withKey } from '../../vocabulary/maps';
import type { SecretSyncController } from '../sync/controller';
import type { SyncCore } from '../sync/syncCore';
import type { SecretHost } from '../vault/types';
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

/** Somebody's stay, which outlasts many connections. */
export interface Account {
  readonly userId: string;
}

export class MessageCore {
  readonly store = createStore<SecretDmState>(NO_MESSAGES);
  account: Account | null = null;
  /** The server takes secret messages. */
  enabled = false;
  private readonly peerOf = new Map<string, string>();
  private readonly askedAt = new Map<string, number>();

  constructor(
    readonly sync: SyncCore,
    readonly identity: SecretSyncController,
  ) {}

  get state(): SecretDmState {
    return this.store.get();
  }

  get host(): SecretHost {
    return this.sync.host;
  }

  get isClaimed(): boolean {
    return this.enabled && this.identity.state.claimed;
  }

  now(): number {
    return this.sync.clock.now();
  }

  set(fields: Partial<SecretDmState>): void {
    patch(this.store, fields);
  }

  reset(): void {
    this.account = null;
    this.enabled = false;
    this.peerOf.clear();
    this.askedAt.clear();
    this.store.reset();
  }

  // Threads and their rows.

  thread(peerId: string): SecretThread {
    return this.state.byPeer.get(peerId) ?? EMPTY_THREAD;
  }

  setThread(peerId: string, fields: Partial<SecretThread>): void {
    for (const { id } of fields.messages ?? []) this.peerOf.set(id, peerId);
    this.set({ byPeer: withKey(this.state.byPeer, peerId, { ...this.thread(peerId), ...fields }) });
  }

  /** The loaded row with this id, and whose thread it is in. */
  find(id: string): { readonly peerId: string; readonly row: SecretDmRow } | null {
    const peerId = this.peerOf.get(id);
    const row = peerId === undefined ? undefined : this.thread(peerId).messages.find((one) => one.id === id);
    return row ? { peerId: peerId!, row } : null;
  }

  patchRow(id: string, change: (row: SecretDmRow) => SecretDmRow): void {
    const found = this.find(id);
    if (!found) return;
    const next = change(found.row);
    if (next === found.row) return;
    const messages = this.thread(found.peerId).messages.map((row) => (row === found.row ? next : row));
    this.setThread(found.peerId, { messages });
  }

  upsertRow(peerId: string, row: SecretDmRow): void {
    const others = this.thread(peerId).messages.filter(({ id }) => id !== row.id);
    this.setThread(peerId, { messages: sortRows([...others, row]) });
  }

  removeRow(id: string): void {
    const found = this.find(id);
    if (!found) return;
    this.peerOf.delete(id);
    this.setThread(found.peerId, {
      messages: this.thread(found.peerId).messages.filter((row) => row !== found.row),
    });
  }

  // Friends' lists of devices.

  isChainFresh(peerId: string): boolean {
    const at = this.askedAt.get(peerId);
    return at !== undefined && this.now() - at <= CHAIN_FRESH_MS;
  }

  /** Whether the newest lists of this person are known now. It gives up waiting before the person does. */
  fetchChain(userId: string, anew?: boolean): Promise<boolean> {
    const isOwn = userId === this.account?.userId;
    if (!isOwn) this.askedAt.set(userId, this.now());
    const fetched = isOwn ? this.identity.syncOwn() : this.identity.fetchContact(userId, anew);
    return new Promise((resolve) => {
      const stop = this.sync.clock.setTimer(CHAIN_WAIT_MS, () => resolve(false));
      void fetched.then((known) => {
        stop();
        resolve(known);
      });
    });
  }

  /** Everybody's lists count as old. */
  forgetChains(): void {
    this.askedAt.clear();
  }
}
