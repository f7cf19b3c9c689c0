// Edits on their way to the server. The newest one of each message is kept until the server has it, even if the app
// ends: the person takes it for saved.
import { SECRET_SENT_AT_SKEW_MS } from '../../e2e/limits';
import { createStore } from '../../state/store';
import { withKey } from '../../vocabulary/maps';
import { keysInQuestion } from '../sync/syncState';
import type { MessageCore } from './messageCore';
import type { SendExtra } from './messageState';
import { frameHold, type SealedFields, seal, sendBlock } from './sealing';
import type { SendCode } from './sending';

export interface SecretPendingEdit {
  readonly messageId: string;
  readonly peerId: string;
  readonly text: string;
  readonly uuid: string;
  readonly editSeq: number;
  readonly allowForwardOut: boolean;
  readonly extra: SendExtra;
}

/** How long the server may take to confirm an edit. */
const CONFIRM_MS = 15_000;
/** Tries on one connection after which an edit counts as refused: the server never says that it refuses one. */
const TRIES = 5;

interface SealedEdit {
  readonly edit: SecretPendingEdit;
  readonly fields: SealedFields;
  at: number;
  written: boolean;
  /** How often the server has left the edit unconfirmed. */
  unconfirmed: number;
}

/** The version of a message that the server has stored. */
interface StoredVersion {
  readonly editSeq: number;
  readonly header: string | undefined;
  /** Absent until it was opened. */
  readonly text?: string;
}

const NONE: ReadonlyMap<string, string> = new Map();

export class Editing {
  /**
   * Why the edit written here is not stored, by message id: "stale" if another own device edited the message first.
   */
  readonly refused = createStore(NONE);
  private pending = new Map<string, SecretPendingEdit>();
  private readonly sealed = new Map<string, SealedEdit>();
  private readonly sealing = new Set<string>();
  /** The highest edit number used for each message, even by an edit that was dropped. */
  private readonly taken = new Map<string, number>();

  constructor(
    private readonly core: MessageCore,
    private readonly onChange: () => void,
  ) {}

  get edits(): readonly SecretPendingEdit[] {
    return [...this.pending.values()];
  }

  /** Takes over the edits of an earlier run of the app; those made since are newer and win. */
  restore(edits: readonly SecretPendingEdit[]): void {
    const newer = this.pending;
    this.pending = new Map(edits.map((edit) => [edit.messageId, edit]));
    for (const edit of newer.values()) this.pending.set(edit.messageId, edit);
  }

  reset(): void {
    for (const map of [this.pending, this.sealed, this.sealing, this.taken]) map.clear();
    this.refused.reset();
  }

  async edit(peerId: string, messageId: string, text: string): Promise<SendCode | null> {
    const { core } = this;
    const row = core.find(peerId, messageId);
    const view = row?.secretRow;
    if (row?.fromUserId !== core.account?.userId || view?.state !== 'ok' || !text.trim()) return 'failed';
    const block = sendBlock(core, peerId);
    if (block && block !== 'not-claimed') return block;
    const { uuid, replyTo, forwardedFrom } = view;
    const before = Math.max(
      view.editSeq,
      this.pending.get(messageId)?.editSeq ?? 0,
      this.taken.get(messageId) ?? 0,
    );
    this.put({
      messageId,
      peerId,
      text,
      uuid,
      editSeq: before + 1,
      allowForwardOut: core.thread(peerId).myAllowsOut,
      extra: { ...(replyTo && { replyTo }), ...(forwardedFrom !== undefined && { forwardedFrom }) },
    });
    await this.handOver(messageId);
    return null;
  }

  private put(edit: SecretPendingEdit): void {
    this.taken.set(edit.messageId, edit.editSeq);
    this.pending.set(edit.messageId, edit);
    this.onChange();
  }

  /** Drops the pending edit once the server has a version that is at least as new. */
  landed(messageId: string, { editSeq, header, text }: StoredVersion): void {
    const edit = this.pending.get(messageId);
    if (!edit || edit.editSeq > editSeq) return;
    const isIt = this.sealed.get(messageId)?.fields.header === header || edit.text === text;
    this.drop(messageId);
    if (!isIt) this.refuse(messageId, 'stale');
  }

  private refuse(messageId: string, reason: string): void {
    this.refused.set(withKey(this.refused.get(), messageId, reason));
  }

  drop(messageId: string): void {
    this.sealed.delete(messageId);
    if (this.pending.delete(messageId)) this.onChange();
  }

  lineRenewed(): void {
    for (const sealed of this.sealed.values()) {
      sealed.written = false;
      sealed.unconfirmed = 0;
    }
  }

  flush(): void {
    for (const messageId of this.pending.keys()) void this.handOver(messageId);
  }

  private async handOver(messageId: string): Promise<void> {
    const { core } = this;
    const edit = this.pending.get(messageId);
    if (!core.isClaimed || !edit || this.sealing.has(messageId)) return;
    if (keysInQuestion(core.identity.state.vault) !== null) return;
    let sealed = this.sealed.get(messageId);
    if (sealed?.edit === edit && sealed.written) return;
    const isOutdated =
      sealed?.edit !== edit ||
      core.now() - sealed.at > SECRET_SENT_AT_SKEW_MS ||
      frameHold(core, edit.peerId, sealed.fields.header) !== null;
    if (isOutdated) {
      if (sendBlock(core, edit.peerId) === 'peer-loading') await core.fetchChain(edit.peerId);
      if (sendBlock(core, edit.peerId)) return;
      this.sealing.add(messageId);
      const made = await this.sealAnew(edit).finally(() => this.sealing.delete(messageId));
      if (!made) return;
      sealed = made;
    }
    if (!sealed || this.pending.get(messageId) !== sealed.edit) return void this.handOver(messageId);
    const frame = { type: 'secret-dm-edit' as const, messageId, ...sealed.fields };
    sealed.written = core.sync.parts.send(frame);
    const sent = sealed;
    if (sent.written) core.sync.clock.setTimer(CONFIRM_MS, () => void this.doubt(messageId, sent));
  }

  /**
   * The server silently ignores an edit that was sealed for outdated rosters. Without a confirmation, fetches the
   * newest rosters and sends the edit again.
   */
  private async doubt(messageId: string, sent: SealedEdit): Promise<void> {
    const { core } = this;
    const isWaiting = () => this.sealed.get(messageId) === sent && this.pending.get(messageId) === sent.edit;
    if (!isWaiting() || !sent.written || !core.account) return;
    await Promise.all([
      core.fetchChain(sent.edit.peerId, { anew: true }),
      core.fetchChain(core.account.userId),
    ]);
    if (!isWaiting()) return;
    if (++sent.unconfirmed === TRIES) {
      this.drop(messageId);
      this.refuse(messageId, 'unconfirmed');
      return;
    }
    sent.at = Number.NEGATIVE_INFINITY;
    sent.written = false;
    await this.handOver(messageId);
  }

  /** Seals an edit, under a new number if the last one may have arrived. */
  private async sealAnew(edit: SecretPendingEdit): Promise<SealedEdit | null> {
    const { core } = this;
    const { messageId, peerId, text, uuid, allowForwardOut, extra } = edit;
    const last = this.sealed.get(messageId);
    const unconfirmed = last?.edit === edit ? last.unconfirmed : 0;
    let next = edit;
    if (last?.edit === edit || !this.taken.has(messageId)) {
      next = { ...edit, editSeq: Math.max(edit.editSeq, this.taken.get(messageId) ?? 0) + 1 };
    }
    const outcome = await seal(core, peerId, {
      kind: 'edit',
      payload: { text, allowForwardOut, ...extra },
      edits: { uuid, editSeq: next.editSeq },
    });
    if (!outcome.ok || this.pending.get(messageId) !== edit) return null;
    if (next !== edit) this.put(next);
    const sealed = { edit: next, fields: outcome.fields, at: core.now(), written: false, unconfirmed };
    this.sealed.set(messageId, sealed);
    return sealed;
  }
}
