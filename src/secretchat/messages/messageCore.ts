// The secret threads as screens read them, and what every part of the message side needs of the identity side.

import { HistoryWindows } from '../../gateway/chats/historyWindows';
import { pause } from '../../platform/clock';
import { createStore, patch, patched } from '../../state/store';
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
  tidyRows,
} from './messageState';

const CHAIN_FRESH_MS = 60_000;
const CHAIN_WAIT_MS = 8000;
const READ_WAIT_MS = 5000;

/** The account that is signed in; the same object over many connections. */
export interface Account {
  readonly userId: string;
}

export class MessageCore {
  readonly store = createStore<SecretDmState>(NO_MESSAGES);
  account: Account | null = null;
  readonly windows: HistoryWindows<SecretDmRow>;
  private readonly askedAt = new Map<string, number>();

  constructor(
    readonly sync: SyncCore,
    readonly identity: SecretSyncController,
  ) {
    this.windows = new HistoryWindows({
      signal: { changed: () => this.showWindows() },
      clock: sync.clock,
      ask: (names, page) => {
        this.setThread(names.withUserId!, { loading: true });
        sync.send({ type: 'dm-history-req', secret: true, ...names, ...page });
      },
    });
  }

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
    this.windows.keep(() => false);
    this.askedAt.clear();
    this.store.reset();
  }

  // Threads and their rows.

  thread(peerId: string): SecretThread {
    return this.state.byPeer.get(peerId) ?? EMPTY_THREAD;
  }

  setThread(peerId: string, fields: Partial<SecretThread>): void {
    const held = this.thread(peerId);
    const next = patched(held, fields);
    if (next !== held) this.set({ byPeer: withKey(this.state.byPeer, peerId, next) });
  }

  /** Puts what is loaded into the threads that screens read. */
  private showWindows(): void {
    for (const peerId of this.windows.keys()) {
      const { all: messages, hasMore = true } = this.windows.at(peerId);
      this.setThread(peerId, { messages, hasMore });
    }
  }

  find(peerId: string, id: string): SecretDmRow | undefined {
    return this.windows.at(peerId).now.findLast((row) => row.id === id);
  }

  /** Changes the row in whichever thread it is, for frames that don't name the thread. */
  patchRow(id: string, change: (row: SecretDmRow) => SecretDmRow): void {
    for (const peerId of this.windows.keys()) this.windows.change(peerId, id, change);
  }

  /** Rebuilds the thread only once, however many of its rows change. */
  patchRows(peerId: string, change: (row: SecretDmRow) => SecretDmRow): void {
    const { now } = this.windows.at(peerId);
    const next = now.map(change);
    if (next.some((row, at) => row !== now[at])) this.windows.set(peerId, next);
  }

  tidy(peerId: string): void {
    this.windows.set(peerId, tidyRows(this.windows.at(peerId).now));
  }

  removeRow(peerId: string, id: string): void {
    const left = this.windows.at(peerId).now.filter((row) => row.id !== id);
    this.windows.set(peerId, left);
  }

  requestNewest(peerId: string): void {
    this.windows.request(peerId, { withUserId: peerId });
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
