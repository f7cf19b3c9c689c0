// Everything that actions on the account's secret identity share: the connection under which they began, the state that
// screens read, and the ways to ask the server.

import type { Send, SentBy } from '../../gateway/line/sentFrames';
import type { Clock } from '../../platform/clock';
import { createMutex } from '../../platform/locks';
import { createStore, patch } from '../../state/store';
import type { SecretFrame, SecretFrames } from '../frames';
import { Replies } from '../replies';
import type { secretSends } from '../sends';
import type { SecretVault } from '../vault';
import type { SecretConfirm, SecretDeviceInfo, SecretVaultView } from '../vault/types';
import type { KeptVetoes, SecretHttpPost } from './resets';
import { NO_SECRETS, type SecretNotice, type SecretSyncState } from './syncState';

type SecretSent = SentBy<typeof secretSends>;

export interface SyncParts {
  readonly send: Send<typeof secretSends>;
  readonly vault: SecretVault;
  readonly setConfirm: (confirm: SecretConfirm | null) => void;
  readonly device: () => SecretDeviceInfo;
  /** The server that the account is on. */
  readonly serverUrl: () => string;
  readonly postTo: (serverUrl: string) => SecretHttpPost;
  readonly vetoes: KeptVetoes;
  readonly clock: Clock;
}

/** An account signed in on one connection. Every reconnection makes a new object. */
export interface Login {
  readonly userId: string;
  readonly sessionId: string | null;
  /** The server's nonce, which a device signs to claim itself; the server may replace it. */
  nonce: string | null;
}

export interface ReadyLogin extends Login {
  readonly sessionId: string;
  readonly nonce: string;
}

/** Thrown when the connection under which something began is gone, so that it changes nothing on the next one. */
class Moved extends Error {}

type WriteOp = 'publish' | 'roster' | 'reset' | 'restore';
export interface WriteAnswer {
  readonly ok: boolean;
  readonly refused?: string;
  /** When a reset that has to wait takes effect. */
  readonly landsAt?: number;
}

const UNANSWERED: WriteAnswer = { ok: false, refused: 'unanswered' };
const NOTICES_KEPT = 20;

const deviceIdIn = (vault: SecretVaultView | null): string | undefined =>
  vault && vault.kind !== 'none' ? vault.sdId : undefined;

export class SyncCore {
  readonly store = createStore<SecretSyncState>(NO_SECRETS);
  readonly replies: Replies<SecretFrame>;
  login: Login | null = null;
  private readonly inTurn = createMutex();

  constructor(readonly parts: SyncParts) {
    this.replies = new Replies(parts.clock);
  }

  get vault(): SecretVault {
    return this.parts.vault;
  }

  get clock(): Clock {
    return this.parts.clock;
  }

  get state(): SecretSyncState {
    return this.store.get();
  }

  set(fields: Partial<SecretSyncState>): void {
    patch(this.store, fields);
  }

  send(frame: SecretSent): void {
    this.parts.send(frame);
  }

  isLive(login: Login): boolean {
    return this.login === login;
  }

  /** Returns the awaited value if the connection is still the same; otherwise throws `Moved`, which ends the caller. */
  async still<T>(login: Login, value: T | Promise<T>): Promise<T> {
    try {
      const settled = await value;
      if (this.isLive(login)) return settled;
    } catch (error) {
      if (this.isLive(login)) throw error;
    }
    throw new Moved();
  }

  /** Runs work that nobody waits for. A failure of the vault is shown. */
  async inBackground(login: Login | null, work: (login: Login) => Promise<unknown>): Promise<void> {
    if (!login) return;
    try {
      await work(login);
    } catch (error) {
      this.vaultFailed(login, error);
    }
  }

  /** Runs an action of the person; returns `moved` when the connection changed meanwhile. */
  async act<T, M>(moved: M, work: (login: ReadyLogin) => Promise<T>): Promise<T | M> {
    const login = this.need();
    try {
      return await work(login);
    } catch (error) {
      if (error instanceof Moved) return moved;
      throw error;
    }
  }

  need(): ReadyLogin {
    const { login } = this;
    if (!login?.sessionId || !login.nonce || !this.state.enabled) throw new Error('secret chats unavailable');
    return login as ReadyLogin;
  }

  vaultFailed(login: Login, error: unknown): void {
    if (error instanceof Moved || !this.isLive(login)) return;
    this.set({ vaultError: error instanceof Error ? error.message : 'secret-chats vault unavailable' });
  }

  async readVault(login: Login): Promise<void> {
    this.showVault(await this.still(login, this.vault.state(login.userId)));
  }

  /** A removed device comes back under a new id, which has to be claimed on the server anew. */
  showVault(vault: SecretVaultView): void {
    const isOther = deviceIdIn(vault) !== deviceIdIn(this.state.vault);
    this.set({ vault, vaultError: null, ...(isOther && { claimed: false }) });
  }

  notice(notice: SecretNotice): void {
    const { notices } = this.state;
    const { resetId } = notice.notice as { resetId?: string };
    // At each sign-in, the server repeats the notices that are still open.
    const isSame = (told: SecretNotice) =>
      resetId !== undefined &&
      told.notice.kind === notice.notice.kind &&
      (told.notice as { resetId?: string }).resetId === resetId;
    const told = notices.find(isSame);
    if (!told) this.set({ notices: [notice, ...notices].slice(0, NOTICES_KEPT) });
    else if (notice.mine && !told.mine) {
      this.set({ notices: notices.map((one) => (one === told ? { ...told, mine: true } : one)) });
    }
  }

  /** Sends a request and waits for the response. */
  async ask<T extends SecretFrame['type']>(
    login: Login,
    frame: SecretSent,
    types: readonly T[],
    fits?: (frame: SecretFrames[T]) => boolean,
  ): Promise<SecretFrames[T] | null> {
    const answer = this.replies.next(types, fits as never);
    this.send(frame);
    return this.still(login, answer) as Promise<SecretFrames[T] | null>;
  }

  /**
   * Sends a change of the account's identity. Changes go one after another, as each builds on the one before; a change
   * from an old connection is not sent.
   */
  write(login: Login, op: WriteOp, frame: SecretSent): Promise<WriteAnswer> {
    return this.inTurn(async (): Promise<WriteAnswer> => {
      if (!this.isLive(login)) return UNANSWERED;
      const result = this.replies.next(['secret-result'], (reply) => reply.op === op);
      this.send(frame);
      return (await result) ?? UNANSWERED;
    });
  }
}

export const refusalOf = ({ refused = 'invalid' }: WriteAnswer): string => refused;
