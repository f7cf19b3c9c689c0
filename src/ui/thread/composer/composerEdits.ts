// Edits of sent messages in a thread's composer, from the first word until the server has stored them.

import type { Clock } from '../../../platform/clock';
import { announce } from '../../../platform/screen/announce';
import { patch } from '../../../state/store';
import { withKey, withoutKey } from '../../../vocabulary/maps';
import type { Attachments } from '../attach/attachments';
import type { ThreadMessage } from '../conversation';
import { fetchFullText } from '../sheets/messageCopy';
import type { EditsPort, Thread } from '../threadContext';
import type { ComposerField } from './composerField';
import {
  beginEdit,
  endEdit,
  type FullText,
  LOAD_FAILED,
  leaveEdit,
  overtakingEdit,
  reviewEdits,
  saveEdit,
  sendEdit,
  surroundingsOf,
  takeFullText,
} from './editRules';

interface SendOptions {
  /** Replaces the message even if it was edited elsewhere meanwhile. */
  readonly anyVersion?: boolean;
}

export class ComposerEdits implements EditsPort {
  /** There has been no connection for a while. */
  private isOffline = false;

  constructor(
    private readonly thread: Thread,
    private readonly field: ComposerField,
    private readonly attachments: Attachments,
    private readonly clock: Clock,
  ) {}

  start = (message: ThreadMessage): void => {
    const { id, editedAt, body, fullLen } = message;
    const { longText } = this.thread.conversation;
    longText?.clearEditRejection(id);
    const held = longText?.fullText(id, editedAt) ?? null;
    const full = fullLen === undefined ? { text: body } : this.fullText(id, held);
    patch(this.thread.state, { replyTarget: null });
    this.field.stopTyping();
    this.field.compose((now) => beginEdit(now, message, full));
    this.field.focus();
    if (this.field.isLocked()) void this.loadFullText(message);
  };

  cancel = (): void => this.field.compose(endEdit);

  leave = (): void => this.field.compose(leaveEdit);

  discard = (messageId: string): void =>
    this.field.compose((now) => ({ ...now, sent: withoutKey(now.sent, messageId) }));

  /** Called when messages or rejections have arrived. */
  review = (): void => {
    const { conversation } = this.thread;
    const { longText, writing } = conversation;
    let heard: readonly string[] = [];
    let says: readonly string[] = [];
    let sends: readonly string[] = [];
    this.field.compose((before) => {
      const isFree = writing.canPost && !this.thread.state.get().replyTarget && !this.attachments.isHolding();
      const review = reviewEdits(before, surroundingsOf(conversation, isFree));
      ({ heard, says, sends } = review);
      return review.now;
    });
    for (const text of says) announce(text);
    for (const messageId of heard) longText?.clearEditRejection(messageId);
    for (const messageId of sends) this.send(messageId);
  };

  /** Without a connection, waiting edits go to the outbox as well, which keeps them if the app is closed. */
  followLine = (isOffline: boolean): void => {
    this.isOffline = isOffline;
    if (isOffline) this.sendWaiting();
  };

  /**
   * Sends edits that still wait for an earlier one, because the thread or the app may be closed next. They replace
   * whatever the message says by then.
   */
  sendBeforeClosing = (): void => this.sendWaiting({ anyVersion: true });

  private sendWaiting(options?: SendOptions): void {
    for (const [messageId, saved] of this.thread.state.get().sentEdits) {
      const next = overtakingEdit(saved);
      if (!next) continue;
      this.field.compose((now) => ({ ...now, sent: withKey(now.sent, messageId, next) }));
      this.send(messageId, options);
    }
  }

  save(): void {
    const { state, conversation } = this.thread;
    const { edit } = state.get();
    if (!edit) return;
    const { text } = this.field.store.get();
    conversation.longText?.clearEditRejection(edit.id);
    this.field.compose(saveEdit);
    patch(this.field.store, { echo: { text, base: edit.prevDraft, at: this.clock.now() } });
    if (!state.get().sentEdits.get(edit.id)?.next) this.send(edit.id);
    // The earlier edit has not been sent and is replaced. Edits of secret messages are numbered, so they needn't wait
    // for one another.
    else if (this.isOffline || conversation.isSecret) this.sendWaiting();
  }

  private send(messageId: string, { anyVersion = false }: SendOptions = {}): void {
    const { state, conversation } = this.thread;
    const saved = state.get().sentEdits.get(messageId)!;
    sendEdit(conversation, messageId, saved, anyVersion ? undefined : saved.base);
  }

  private fullText(messageId: string, text: string | null): FullText | null {
    const base = this.thread.conversation.longText?.cachedVersion(messageId);
    return text === null ? null : { text, base };
  }

  private async loadFullText(message: ThreadMessage): Promise<void> {
    const { id } = message;
    const text = await fetchFullText(message, this.thread.conversation);
    this.field.compose((now) => takeFullText(now, id, this.fullText(id, text)));
    const { edit } = this.thread.state.get();
    if (edit?.id === id && edit.failed) announce(LOAD_FAILED);
  }
}
