// Messages on their way to the server. Each is kept until the server has it or the person discards it, whatever happens
// to the connection, the app or the rosters meanwhile.

import { SECRET_SENT_AT_SKEW_MS } from '../../e2e/limits';
import { newMessageUuid } from '../../e2e/message/header';
import { MOST_TRIES } from '../../gateway/line/outboxRules';
import { type Cancel, pause } from '../../platform/clock';
import { createMutexes } from '../../platform/locks';
import type { SendFailureReason } from '../../vocabulary/chat/sendFailures';
import { SEND_SEARCH_TIMEOUT_MS } from '../../vocabulary/chat/timing';
import { DAY_MS } from '../../vocabulary/dates/calendar';
import { keysInQuestion } from '../sync/syncState';
import type { ForwardingConsent } from './forwardingConsent';
import type { MessageCore } from './messageCore';
import type { SecretPendingSend, SecretSendFrame, SendExtra } from './messageState';
import { headerOf } from './opening';
import { frameHold, type SecretSendBlock, seal, sendBlock } from './sealing';

const LISTS_AGAIN_MS = 61_000;
const JUST_SEALED_MS = 5000;
/** How often a message is sealed anew because the server refuses it as outdated, before it is left to the person. */
const REFUSALS_MAX = 3;

export interface SendOptions extends SendExtra {
  readonly allowForwardOut?: boolean;
}

export type SendCode = SecretSendBlock | 'failed';

const extraOf = ({ replyTo, forwardedFrom }: SendExtra): { extra?: SendExtra } =>
  replyTo || forwardedFrom !== undefined
    ? { extra: { ...(replyTo && { replyTo }), ...(forwardedFrom !== undefined && { forwardedFrom }) } }
    : {};

export class SecretSending {
  /** Seals messages to one friend in the order in which they were written. */
  private inOrder = createMutexes();
  private readonly resealing = new Set<string>();
  /** Friends in whose threads this connection looks for what was sent on an earlier one; true once it has. */
  private readonly searched = new Map<string, boolean>();
  private stopTimer: Cancel = () => {};

  constructor(
    private readonly core: MessageCore,
    private readonly consent: ForwardingConsent,
    private readonly onChange: () => void,
    private readonly onFailed: (peerId: string, reason: SendFailureReason) => void,
  ) {}

  reset(): void {
    this.inOrder = createMutexes();
    this.resealing.clear();
    this.searched.clear();
    this.stopTimer();
  }

  setPending(pending: readonly SecretPendingSend[]): void {
    this.core.set({ pending });
    this.onChange();
  }

  private find(clientNonce: string): SecretPendingSend | undefined {
    return this.core.state.pending.find((send) => send.clientNonce === clientNonce);
  }

  private replace(clientNonce: string, next: SecretPendingSend | null): void {
    const { pending } = this.core.state;
    const at = pending.findIndex((send) => send.clientNonce === clientNonce);
    if (at >= 0)
      this.setPending([...pending.slice(0, at), ...(next ? [next] : []), ...pending.slice(at + 1)]);
  }

  /** Puts the saved messages before those written since. */
  restore(sends: readonly SecretPendingSend[]): void {
    const { pending } = this.core.state;
    const isNew = ({ clientNonce }: SecretPendingSend) =>
      !pending.some((send) => send.clientNonce === clientNonce);
    for (const { peerId, text, allow, frame } of sends) {
      const uuid = text === '' && frame && headerOf(frame.header)?.uuid;
      if (uuid && allow !== undefined) this.consent.begin(peerId, uuid, allow);
    }
    this.setPending([...sends.filter(isNew), ...pending]);
  }

  /**
   * Null when the message is among the pending ones, where it also stays when sending fails; otherwise the reason why
   * it can't be written at all.
   */
  async send(peerId: string, text: string, options: SendOptions = {}): Promise<SendCode | null> {
    const { account } = this.core;
    const block = sendBlock(this.core, peerId);
    if (!account) return 'not-enabled';
    if (block && block !== 'not-claimed' && block !== 'peer-loading') return block;
    if (!text.trim()) return 'failed';
    const clientNonce = newMessageUuid();
    const allow = options.allowForwardOut ?? this.consent.own(peerId);
    const placeholder = { clientNonce, peerId, text, at: this.core.now(), ...extraOf(options) };
    this.setPending([
      ...this.core.state.pending,
      { ...placeholder, state: 'waiting', ...(allow !== undefined && { allow }) },
    ]);
    await this.sealPending(clientNonce);
    return null;
  }

  /** Seals a pending message, for the first time or anew, and sends it. */
  private async sealPending(clientNonce: string): Promise<void> {
    if (this.resealing.has(clientNonce)) return;
    this.resealing.add(clientNonce);
    const { core } = this;
    const { account } = core;
    const peerId = this.find(clientNonce)?.peerId;
    if (!account || peerId === undefined) {
      this.resealing.delete(clientNonce);
      return;
    }
    const isSealed = await this.inOrder(peerId, async () => {
      const isThere = () => core.account === account && this.find(clientNonce) !== undefined;
      if (!isThere()) return false;
      const { state, pin } = core.identity.state.contacts.get(peerId) ?? {};
      const isFirstAsked = state === 'loading' && !pin;
      if (this.find(clientNonce)?.refusals) {
        const learn = () =>
          Promise.all([core.fetchChain(peerId, { anew: true }), core.fetchChain(account.userId)]);
        // Sealed for the same rosters, it would only be refused again. If the friend has other keys now, sealing fails.
        while (isThere() && (await learn()).includes(false) && sendBlock(core, peerId) === null) {
          await pause(core.sync.clock, LISTS_AGAIN_MS);
        }
      } else if (core.isClaimed && (isFirstAsked || !core.isChainFresh(peerId))) {
        await core.fetchChain(peerId);
      }
      if (this.find(clientNonce)?.allow === undefined && core.isClaimed) {
        await this.consent.whenKnown(peerId);
      }
      const send = this.find(clientNonce);
      if (!isThere() || !send) return false;
      const allow = send.allow ?? core.thread(peerId).myAllowsOut;
      const payload = { text: send.text, allowForwardOut: allow, ...send.extra };
      const kind = send.text === '' ? 'control' : 'send';
      const sealed = await seal(core, peerId, { kind, payload });
      if (!isThere()) return false;
      if (!sealed.ok) {
        // The server has not answered about the friend's rosters, so the message is sealed later.
        if (sendBlock(core, peerId) === 'peer-loading') this.flushLater();
        else if (core.isClaimed && core.identity.state.ownSettled) this.fail(clientNonce, 'secret-held');
        return false;
      }
      // A new nonce, as the server may know the old one with another content.
      const nonce = send.frame ? newMessageUuid() : clientNonce;
      const frame: SecretSendFrame = {
        type: 'secret-dm-send',
        toUserId: peerId,
        ...sealed.fields,
        clientNonce: nonce,
      };
      const { reason: _reason, sent: _sent, ...rest } = send;
      this.replace(clientNonce, { ...rest, clientNonce: nonce, state: 'waiting', frame });
      if (kind === 'control') this.consent.begin(peerId, sealed.uuid, allow);
      return true;
    }).finally(() => this.resealing.delete(clientNonce));
    // Later messages may have waited for this one to be sealed, or to fail.
    if (isSealed || this.find(clientNonce)?.state !== 'waiting') this.flush();
  }

  private fail(clientNonce: string, reason: SendFailureReason): void {
    const send = this.find(clientNonce);
    if (!send) return;
    if (send.text !== '') {
      const { sent: _sent, ...unsent } = send;
      this.replace(clientNonce, { ...unsent, state: 'failed', reason });
      this.onFailed(send.peerId, reason);
      return;
    }
    // A failed change of the consent is not shown anywhere, so the switch goes back.
    this.replace(clientNonce, null);
    const uuid = send.frame && headerOf(send.frame.header)?.uuid;
    if (uuid) this.consent.undo(send.peerId, uuid);
  }

  /** Sends all pending messages that may go out now. */
  flush(): void {
    const { core } = this;
    if (!core.isClaimed) return;
    /** Friends for whom an earlier message still waits, so that no later one overtakes it. */
    const held = new Set<string>();
    for (const { clientNonce } of core.state.pending) {
      const send = this.find(clientNonce);
      if (send?.state !== 'waiting') continue;
      if (!held.has(send.peerId) || send.sent) this.goOn(send);
      if (this.find(clientNonce)?.state === 'waiting') held.add(send.peerId);
    }
  }

  private goOn(send: SecretPendingSend): void {
    const { core } = this;
    const { clientNonce, peerId, frame, at, sent, text, losses = 0 } = send;
    if (this.resealing.has(clientNonce)) return;
    // A change of the consent to forwarding is sent however late.
    const isOld = text !== '' && core.now() - at > DAY_MS;
    if (!frame) {
      if (keysInQuestion(core.identity.state.vault) !== null) return;
      if (isOld) this.fail(clientNonce, 'secret-stale');
      else void this.sealPending(clientNonce);
      return;
    }
    // The frame may have arrived, though its echo was lost. Only if it hasn't, the very same one is sent again.
    if (sent) {
      if (!this.searched.has(peerId)) void this.search(peerId);
      if (!this.searched.get(peerId)) return;
      if (losses + 1 === MOST_TRIES) this.fail(clientNonce, 'timeout');
      else this.handOver({ ...send, losses: losses + 1 }, frame);
      return;
    }
    const hold = frameHold(core, peerId, frame.header);
    if (hold === 'wait') {
      if (!core.isChainFresh(peerId)) void core.fetchChain(peerId);
    } else if (hold === 'other-identity' || hold === 'blocked') this.fail(clientNonce, 'secret-held');
    else if (isOld) this.fail(clientNonce, 'secret-stale');
    else if (this.isOutdated(frame, hold !== null)) void this.sealPending(clientNonce);
    else this.handOver(send, frame);
  }

  /**
   * Whether a frame must be sealed again: readers would wonder about its old time, or new devices lack the key. One
   * that was sealed a moment ago goes out as it is: the server refuses it if a roster is newer.
   */
  private isOutdated({ header }: SecretSendFrame, isHeld: boolean): boolean {
    const sealedFor = this.core.now() - (headerOf(header)?.sentAt ?? 0);
    return sealedFor > SECRET_SENT_AT_SKEW_MS || (isHeld && sealedFor > JUST_SEALED_MS);
  }

  /** Loads the thread back to the lost messages: those that arrived, though their echo was lost, stand there. */
  private async search(peerId: string): Promise<void> {
    const { clock, login } = this.core.sync;
    this.searched.set(peerId, false);
    this.core.requestNewest(peerId);
    await pause(clock, SEND_SEARCH_TIMEOUT_MS);
    if (this.core.sync.login === login) this.readBackTo(peerId, 0);
  }

  /** How far back the thread has to be read for lost messages; infinity when nothing is looked for there. */
  searchedSince(peerId: string): number {
    if (this.searched.get(peerId) !== false) return Number.POSITIVE_INFINITY;
    const lost = this.core.state.pending.filter((one) => one.peerId === peerId && one.sent);
    return Math.min(...lost.map(({ at }) => at));
  }

  /** Ends the search in a thread that was read back to `ts`, unless older messages are needed for it. */
  readBackTo(peerId: string, ts: number): void {
    if (this.searched.get(peerId) !== false || ts > this.searchedSince(peerId)) return;
    this.searched.set(peerId, true);
    this.flush();
  }

  private handOver(send: SecretPendingSend, frame: SecretSendFrame): void {
    const written = this.core.sync.parts.send(frame);
    this.replace(send.clientNonce, { ...send, state: 'sending', ...(written && { sent: true }) });
  }

  /** After a reconnection, frames sent on the old connection may be lost and wait to be sent again. */
  lineRenewed(): void {
    this.searched.clear();
    const { pending } = this.core.state;
    if (!pending.some(({ state }) => state === 'sending')) return;
    this.setPending(pending.map((send) => (send.state === 'sending' ? { ...send, state: 'waiting' } : send)));
  }

  rejected(clientNonce: string, reason: string): void {
    const send = this.find(clientNonce);
    if (!send) return;
    if (reason !== 'secret-stale') {
      // "secret-unavailable": this device is no longer on its account's roster. It may be let in again, and can then
      // seal the message anew.
      this.fail(clientNonce, reason === 'secret-unavailable' ? 'secret-held' : reason);
      return;
    }
    // The server knows a newer roster than those that the message was sealed for.
    const { sent: _sent, refusals = 0, ...unsent } = send;
    if (refusals === REFUSALS_MAX) {
      this.fail(clientNonce, reason);
      return;
    }
    this.replace(clientNonce, { ...unsent, state: 'waiting', refusals: refusals + 1 });
    void this.sealPending(clientNonce);
  }

  private flushLater(): void {
    this.stopTimer();
    this.stopTimer = this.core.sync.clock.setTimer(LISTS_AGAIN_MS, () => this.flush());
  }

  /** Drops the pending messages that the server has stored: their ids stand in the headers, also after an edit. */
  stored(headers: readonly (string | undefined)[]): void {
    const { pending } = this.core.state;
    if (pending.length === 0) return;
    const uuids = new Set(headers.map((header = '') => headerOf(header)?.uuid));
    const left = pending.filter(({ frame }) => !frame || !uuids.has(headerOf(frame.header)?.uuid ?? ''));
    if (left.length < pending.length) this.setPending(left);
  }

  retry(clientNonce: string): void {
    const send = this.find(clientNonce);
    if (send?.state !== 'failed') return;
    const { reason, refusals: _refusals, losses: _losses, ...rest } = send;
    const mustSeal = !send.frame || reason === 'secret-held' || reason === 'secret-stale';
    this.replace(clientNonce, { ...rest, state: 'waiting', at: this.core.now() });
    if (mustSeal) void this.sealPending(clientNonce);
    else this.flush();
  }

  discard(clientNonce: string): void {
    this.replace(clientNonce, null);
    this.flush();
  }

  /**
   * Sends a change of the consent to forwarding. The switch moves once the change is sealed, and goes back if it can't
   * be sent after all.
   */
  async setAllowForwardOut(peerId: string, allow: boolean): Promise<SendCode | null> {
    const block = sendBlock(this.core, peerId);
    if (block && block !== 'not-claimed') return block;
    const clientNonce = newMessageUuid();
    const control = { clientNonce, peerId, text: '', allow, at: this.core.now(), state: 'waiting' } as const;
    this.setPending([...this.core.state.pending, control]);
    await this.sealPending(clientNonce);
    return null;
  }
}
