// What stands unsent in the composers of the conversations. Lives in memory; other modules store copies.
import type { Clock } from '../../platform/clock';
import { createListeners } from '../../platform/listeners';
import type { Mention, ReplyTarget } from '../../vocabulary/chat/messages';
import type { ConversationRef } from '../../vocabulary/chat/places';
import type { UploadRefusal } from '../../vocabulary/files/media';
import {
  DEFAULT_MEDIA_RETENTION,
  type RetentionPick,
  stricterRetention,
} from '../../vocabulary/files/retention';

/** An edit of a sent message that was left half-way, or that the server has refused or not answered yet. */
export interface UnsavedEdit {
  readonly messageId: string;
  /** When the message was sent. */
  readonly ts: number;
  readonly text: string;
  readonly picked: readonly Mention[];
  /** The version of the message that was edited. */
  readonly base: number;
  /** Earlier texts of this edit, replaced before the server had answered them. */
  readonly over?: readonly string[];
  readonly reason?: string;
}

/** What is to be said of picks that could not be attached. */
interface LeftOut {
  readonly dropped: number;
  readonly notice: string | null;
}

export type ComposerDraft<Item = unknown> = {
  readonly text: string;
  readonly picked: readonly Mention[];
  readonly replyTarget?: ReplyTarget | null | undefined;
  readonly edits?: readonly UnsavedEdit[];
  /** The attachments, compared by identity. */
  readonly tray: readonly Item[];
  readonly retention: RetentionPick | null;
  /** Why the last upload of this tray failed. */
  readonly uploadError: string | null;
  readonly uploadRefusal: UploadRefusal | null;
  /** Set when the tray was picked just now: it joins the end of a stored tray, what a send gives back the start. */
  readonly leftOut?: LeftOut | undefined;
};

/** A secret chat, by the friend's id. What is written there stays in memory. */
export type SecretRef = `secret:${string}`;

/** Names the account and the conversation. */
export type DraftKey = `${string}|${ConversationRef | SecretRef}`;

/** Searches the whole key, whatever the ids look like: rather one draft too few is stored than one that is secret. */
const isSecretKey = (key: DraftKey): boolean => key.includes('|secret:');

type WrittenText = Pick<ComposerDraft, 'text' | 'picked' | 'replyTarget' | 'edits'>;
export type WrittenDraft = WrittenText & { readonly key: DraftKey };

/** The attachments of a draft, and how long the server is to keep them. */
export type HeldTray<Item> = Pick<ComposerDraft<Item>, 'tray' | 'retention'>;

type Standing = WrittenText & HeldTray<unknown>;

export const draftKeyFor = (
  userId: string | null | undefined,
  ref: ConversationRef | SecretRef | null | undefined,
): DraftKey | null => (userId && ref ? `${userId}|${ref}` : null);

/** The conversation that a draft is for. */
export const refOfDraft = (key: string): string => key.slice(key.indexOf('|') + 1);

/** A draft that holds no files. */
export const textDraft = (written: WrittenText): ComposerDraft<never> => ({
  ...written,
  tray: [],
  retention: null,
  uploadError: null,
  uploadRefusal: null,
});

const isBlank = (text: string) => text.trim() === '';

const isUnwritten = ({ text, edits = [] }: WrittenText) => isBlank(text) && edits.length === 0;

const isEmptyDraft = ({ tray, leftOut, ...draft }: ComposerDraft): boolean =>
  tray.length === 0 && !leftOut?.dropped && !leftOut?.notice && isUnwritten(draft);

/** Joins two captions. One that is already there, as the whole text or as a line of it, is not repeated. */
export function joinCaption(stored: string, returned: string): string {
  if (isBlank(returned)) return stored;
  if (isBlank(stored)) return returned;
  return stored === returned || stored.split('\n').includes(returned) ? stored : `${stored}\n${returned}`;
}

export function joinPicks(stored: readonly Mention[], returned: readonly Mention[]): readonly Mention[] {
  const known = new Set(stored.map((pick) => pick.userId));
  return [...stored, ...returned.filter((pick) => !known.has(pick.userId))];
}

export const joinTrays = <Item>(
  stored: readonly Item[],
  { tray, leftOut }: Pick<ComposerDraft<Item>, 'tray' | 'leftOut'>,
): readonly Item[] => (leftOut ? [...stored, ...tray] : [...tray, ...stored]);

/**
 * How long to keep a tray after others have joined it: nothing is kept longer than was chosen for it. Attachments that
 * were picked just now follow those already there.
 */
export function joinRetention(
  stored: HeldTray<unknown>,
  { tray, retention, leftOut }: Pick<ComposerDraft, 'tray' | 'retention' | 'leftOut'>,
  usual: RetentionPick,
): RetentionPick | null {
  if (tray.length === 0 || leftOut) return stored.retention;
  if (stored.tray.length === 0) return retention ?? stored.retention;
  return stricterRetention(stored.retention, retention, usual);
}

type ClosingComposer<Item> = Pick<ComposerDraft<Item>, 'text' | 'picked' | 'tray'> & {
  /** The open edit of a sent message, with what stood in the composer before it. */
  readonly editing?: { readonly prevDraft: string; readonly prevPicked: readonly Mention[] } | null;
};

export const draftOnClose = <Item>({ text, picked, tray, editing }: ClosingComposer<Item>) =>
  editing ? { text: editing.prevDraft, picked: editing.prevPicked, tray } : { text, picked, tray };

/** Where a returned draft is: in the open composer, stored, or nowhere, if it was empty or its account gone. */
export type HandedBack = 'composer' | 'draft' | 'nowhere';

type Entry = {
  readonly draft: ComposerDraft;
  /** When the draft was last written. */
  readonly at: number;
};

interface LiveComposer {
  /** Takes back what a send could not deliver. Gives "draft" while an open edit hides it. */
  readonly receive: (draft: ComposerDraft<never>) => HandedBack;
  /** The composer's current content. */
  readonly read?: () => Standing;
}

export class DraftStore {
  private readonly entries = new Map<DraftKey, Entry>();
  private readonly composers = new Map<DraftKey, LiveComposer>();
  private readonly changes = createListeners<void>();
  /** Undefined until an account, or its absence, was recorded. */
  private account: string | null | undefined;

  /** `usualRetention`: how long the server keeps what nothing else was chosen for. */
  constructor(
    private readonly clock: Clock,
    private readonly usualRetention: () => RetentionPick = () => DEFAULT_MEDIA_RETENTION,
  ) {}

  /** Calls the listener when any draft may have changed, that of an open composer included. */
  onWriting = this.changes.add;

  /** To be called when a text or tray of an open composer changes. */
  noteWriting = (): void => this.changes.call();

  stashDraft = (key: DraftKey, draft: ComposerDraft): void => {
    if (this.isForeign(key)) return;
    if (isEmptyDraft(draft)) this.entries.delete(key);
    else this.write(key, draft);
    this.noteWriting();
  };

  /** The type of the tray's items is that of the composer which stashed them. */
  peekDraft = <Item>(key: DraftKey | null): ComposerDraft<Item> | null =>
    ((key && this.entries.get(key)?.draft) || null) as ComposerDraft<Item> | null;

  takeDraft = <Item>(key: DraftKey | null): ComposerDraft<Item> | null => {
    const draft = this.peekDraft<Item>(key);
    if (key) this.entries.delete(key);
    return draft;
  };

  registerLiveComposer = <Item>(
    key: DraftKey,
    receive: (draft: ComposerDraft<Item>) => HandedBack,
    read?: () => Standing,
  ): (() => void) => {
    const composer: LiveComposer = { receive, read };
    this.composers.set(key, composer);
    return () => {
      if (this.composers.get(key) === composer) this.composers.delete(key);
    };
  };

  /** Returns what a send could not deliver after its composer was left. */
  handBack = (key: DraftKey, returned: ComposerDraft): HandedBack => {
    if (this.isForeign(key)) return 'nowhere';
    const composer = this.composers.get(key);
    if (composer) return composer.receive(returned as ComposerDraft<never>);
    const stored = this.peekDraft(key);
    const merged: ComposerDraft = stored
      ? {
          text: joinCaption(stored.text, returned.text),
          picked: joinPicks(stored.picked, returned.picked),
          replyTarget: stored.replyTarget ?? returned.replyTarget,
          edits: returned.edits ? [...(stored.edits ?? []), ...returned.edits] : stored.edits,
          tray: joinTrays(stored.tray, returned),
          retention: joinRetention(stored, returned, this.usualRetention()),
          uploadError: returned.uploadError ?? stored.uploadError,
          uploadRefusal: returned.uploadError ? returned.uploadRefusal : stored.uploadRefusal,
          leftOut: returned.leftOut ?? stored.leftOut,
        }
      : { ...returned, uploadRefusal: returned.uploadError ? returned.uploadRefusal : null };
    if (isEmptyDraft(merged)) return 'nowhere';
    this.write(key, merged);
    this.noteWriting();
    return 'draft';
  };

  /** The texts that may be stored: none of secret chats. The attachments are stored in another place. */
  writtenDrafts = (): readonly WrittenDraft[] =>
    Array.from(this.standing(), ([key, { text, picked, replyTarget, edits }]) => ({
      key,
      text,
      picked,
      replyTarget,
      edits,
    }))
      .filter((draft) => !isUnwritten(draft) && !isSecretKey(draft.key))
      .sort((a, b) => (a.key < b.key ? -1 : 1));

  /** Whether an unsent text stands in a secret chat; it is lost when the app ends. */
  holdsSecretWords = (): boolean =>
    [...this.standing()].some(([key, draft]) => isSecretKey(key) && !isUnwritten(draft));

  /** The files of all drafts; their type is that of the composers which stashed them. */
  heldTrays = <Item>(): ReadonlyMap<DraftKey, HeldTray<Item>> => {
    const held = [...this.standing()].filter(([, { tray }]) => tray.length > 0);
    return new Map(held as [DraftKey, HeldTray<Item>][]);
  };

  /** Whether somebody has written a draft since then that an update would lose. */
  anyDraftWithContent = (since: number): boolean =>
    [...this.entries.values()].some((entry) => entry.at >= since && !isEmptyDraft(entry.draft));

  resetDraftsForAccount = (userId: string | null): void => {
    if (this.account !== undefined && this.account !== userId) this.entries.clear();
    this.account = userId;
  };

  /** All drafts of the account, stored or in an open composer. */
  private standing(): ReadonlyMap<DraftKey, Standing> {
    const drafts = new Map<DraftKey, Standing>();
    for (const [key, { draft }] of this.entries) drafts.set(key, draft);
    for (const [key, { read }] of this.composers) if (read) drafts.set(key, read());
    for (const key of drafts.keys()) if (this.isForeign(key)) drafts.delete(key);
    return drafts;
  }

  /** Whether the draft is of an account that has gone: its screens close, and its sends fail, only after that. */
  private isForeign(key: DraftKey): boolean {
    return this.account !== undefined && !key.startsWith(`${this.account}|`);
  }

  private write(key: DraftKey, draft: ComposerDraft): void {
    this.entries.set(key, { draft, at: this.clock.now() });
  }
}
