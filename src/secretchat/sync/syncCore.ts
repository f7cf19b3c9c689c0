// What all actions on the account's secret identity share: the connection under which they began, the state that
// screens read, and the ways to ask the server.

import type { Send, SentBy } from '../../gateway/line/sentFrames';
import type { Clock } from '../../platform/clock';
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

/** Somebody signed in on one connection. Every reconnection makes a new one. */
export interface Login {
  readonly userId: string;
  readonly sessionId: string | null;
  /** What a device signs to claim itself; the server may hand out a new one. */
  nonce: string | null;
}

export interface ReadyLogin extends Login {
  readonly sessionId: string;
  readonly nonce: string;
}

/** The connection under which something was begun is gone: what it would have changed belongs to another one. */
class Moved extends Error {}

export type WriteOp = 'publish' | 'roster' | 'reset' | 'restore';
export interface WriteAnswer {
  readonly ok: boolean;
  readonly refused?: string;
  /** A reset that waits takes effect then. */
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
  private writes: Promise<unknown> = Promise.resolve();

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

  /** What was waited for, if the connection is still the same; else it ends whoever waits. */
  async still<T>(login: Login, value: T | Promise<T>): Promise<T> {
    try {
      const settled = await value;
      if (this.isLive(login)) return settled;
    } catch (error) {
      if (this.isLive(login)) throw error;
    }
    throw new Moved();
  }

  /** Runs what nobody waits for. A failure of the vault is shown. */
  async inBackground(login: Login | null, work: (login: Login) => Promise<unknown>): Promise<void> {
    if (!login) return;
    try {
      await work(login);
    } catch (error) {
      this.vaultFailed(login, error);
    }
  }

  /** An action of the person, with what it answers when the connection changed under it. */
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

  /** A device that was taken off comes back as another one, which has to prove itself to the server anew. */
  showVault(vault: SecretVaultView): void {
    const isOther = deviceIdIn(vault) !== deviceIdIn(this.state.vault);
    this.set({ vault, vaultError: null, ...(isOther && { claimed: false }) });
  }

  notice(notice: SecretNotice): void {
    const { resetId } = notice.notice as { resetId?: string };
    // The server repeats at each sign-in what still waits for the person.
    const isTold = (told: SecretNotice) =>
      resetId !== undefined &&
      told.notice.kind === notice.notice.kind &&
      (told.notice as { resetId?: string }).resetId === resetId;
    if (this.state.notices.some(isTold)) return;
    this.set({ notices: [notice, ...this.state.notices].slice(0, NOTICES_KEPT) });
  }

  /** The status tells that the person asked for this reset here, the server's notice doesn't. */
  ownReset(id: string): void {
    const isUnmarked = ({ notice, mine }: SecretNotice) =>
      !mine && 'resetId' in notice && notice.resetId === id;
    const { notices } = this.state;
    if (!notices.some(isUnmarked)) return;
    this.set({ notices: notices.map((told) => (isUnmarked(told) ? { ...told, mine: true } : told)) });
  }

  /** Asks the server and waits for the frame that answers. */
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
   * Changes the account's identity on the server. One change after another, as each builds on the one before; a
   * change of an old connection is not sent.
   */
  write(login: Login, op: WriteOp, frame: SecretSent): Promise<WriteAnswer> {
    const answer = this.writes.then(async (): Promise<WriteAnswer> => {
      if (!this.isLive(login)) return UNANSWERED;
      const result = this.replies.next(['secret-result'], (reply) => reply.op === op);
      this.send(frame);
      return (await result) ?? UNANSWERED;
    });
    this.writes = answer.catch(() => {});
    return answer;
  }
}

export const refusalOf = ({ refused = 'invalid' }: WriteAnswer): string => refused;
