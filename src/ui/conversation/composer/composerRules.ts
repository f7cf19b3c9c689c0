// What the composer decides on a keystroke, a tap or a send. Plain values in, plain values out.
import { compareText } from '../../../platform/locale';
import type { Mention } from '../../../vocabulary/messages';
import type { EmojiDrawerState, MentionCandidate, SendFlight } from '../threadTypes';

/** Someone picked from the mention bar; stays with the draft, also when the name leaves the text again. */
export type MentionPick = Mention;

export interface TextSpan {
  readonly start: number;
  /** Exclusive. */
  readonly end: number;
}

/** A text and where its caret stands. */
export interface CaretText {
  readonly text: string;
  readonly caret: number;
}

export interface MentionQuery {
  readonly query: string;
  /** The place of the "@". */
  readonly start: number;
}

const MAX_MENTION_QUERY = 32;

/** The "@…" being typed right before the caret. */
export function detectMentionQuery(
  text: string,
  caret: number,
  excluded: readonly TextSpan[] = [],
): MentionQuery | null {
  // Looks no further back than a query reaches, so that a keystroke costs the same in a long text.
  const from = Math.max(0, caret - MAX_MENTION_QUERY - 1);
  const near = text.slice(from, caret);
  const at = near.lastIndexOf('@');
  if (at < 0) return null;
  const query = near.slice(at + 1);
  const start = from + at;
  if (query.includes('\n') || (start > 0 && !/\s/.test(text.charAt(start - 1)))) return null;
  return excluded.some((span) => span.start <= start && start < span.end) ? null : { query, start };
}

type Order<T> = (a: T, b: T) => number;

/** The first ones in that order, without sorting the thousands that a large community has. */
function firstOf<T>(items: readonly T[], order: Order<T>, limit: number): readonly T[] {
  const kept: T[] = [];
  for (const item of items) {
    let place = kept.length;
    while (place > 0 && order(item, kept[place - 1]!) < 0) place--;
    kept.splice(place, 0, item);
    if (kept.length > limit) kept.pop();
  }
  return kept;
}

const byName: Order<MentionCandidate> = (a, b) => compareText(a.name, b.name);

/** The best matches first: names that begin with the query, then those that hold it. */
export function searchMentions(
  candidates: readonly MentionCandidate[],
  query: string,
  limit = 8,
): readonly MentionCandidate[] {
  if (query === '') return firstOf(candidates, byName, limit);
  if (query.trim() === '') return [];
  const wanted = query.toLowerCase();
  const placeIn = (name: string) => name.toLowerCase().indexOf(wanted);
  const rank = ({ name }: MentionCandidate) => (placeIn(name) === 0 ? 0 : 1);
  return firstOf(
    candidates.filter(({ name }) => placeIn(name) >= 0),
    (a, b) => rank(a) - rank(b) || a.name.length - b.name.length || byName(a, b),
    limit,
  );
}

/** Tells a person from a bot with the same id. */
export const mentionKey = ({ kind, userId }: Pick<Mention, 'kind' | 'userId'>): string =>
  `${kind === 'bot' ? 'bot' : 'user'}:${userId}`;

const mentionTexts = (mentions: readonly Mention[] = []) =>
  new Set(mentions.map((mention) => `${mentionKey(mention)}|${mention.name}`));

/** Whether two lists mention the same people under the same names, in whatever order. */
export function sameMentions(a?: readonly Mention[], b?: readonly Mention[]): boolean {
  const these = mentionTexts(a);
  const those = mentionTexts(b);
  return these.size === those.size && [...these].every((text) => those.has(text));
}

/** Puts a picked name where its query stands. */
export function applyMentionPick(text: string, start: number, end: number, name: string): CaretText {
  const before = `${text.slice(0, start)}@${name} `;
  return { text: before + text.slice(end), caret: before.length };
}

/** The picks whose name still stands in the text. */
export function survivingMentions(text: string, picks: readonly MentionPick[]): Mention[] | undefined {
  const kept = new Map<string, Mention>();
  for (const pick of picks) {
    const key = mentionKey(pick);
    if (kept.has(key) || !text.includes(`@${pick.name}`)) continue;
    const { userId, name, kind } = pick;
    kept.set(key, kind === 'bot' ? { userId, name, kind } : { userId, name });
  }
  return kept.size > 0 ? [...kept.values()] : undefined;
}

export function insertAtCaret(text: string, selection: TextSpan, insert: string): CaretText {
  const within = (place: number) => Math.min(Math.max(place, 0), text.length);
  const from = within(Math.min(selection.start, selection.end));
  const to = within(Math.max(selection.start, selection.end));
  return { text: text.slice(0, from) + insert + text.slice(to), caret: from + insert.length };
}

export const SENT_ECHO_MS = 600;

/** A text that the composer took out of its field. */
export interface SentEcho {
  readonly text: string;
  /** What the field shows in its place: nothing after a send, the earlier draft after an edit. */
  readonly base: string;
  readonly at: number;
}

/**
 * Keyboards may report a keystroke on top of the text that was just sent. Leaves only what is new.
 */
export function stripSentEcho(
  echo: SentEcho | null,
  text: string,
  now: number,
): { readonly text: string; readonly echo: SentEcho | null } {
  const isEcho =
    echo !== null &&
    echo.text !== '' &&
    now - echo.at <= SENT_ECHO_MS &&
    text.length > echo.text.length &&
    text.startsWith(echo.text);
  return isEcho ? { text: echo.base + text.slice(echo.text.length), echo } : { text, echo: null };
}

export type SendPlan<Item> =
  { readonly kind: 'none' | 'text' } | { readonly kind: 'media'; readonly items: readonly Item[] };

export interface SendSituation<Item> {
  /** The text as it stands in the field. */
  readonly raw: string;
  readonly tray: readonly Item[];
  /** Media is being picked for this conversation. */
  readonly picking: boolean;
  readonly uploading: boolean;
  readonly flight: Pick<SendFlight<Item>, 'items' | 'caption' | 'emptied'> | null;
}

/** What the send button does now. */
export function sendPlan<Item>({
  raw,
  tray,
  picking,
  uploading,
  flight,
}: SendSituation<Item>): SendPlan<Item> {
  if (picking) return { kind: 'none' };
  const items = flight ? tray.filter((item) => !flight.items.includes(item)) : tray;
  const busy = uploading || flight !== null;
  if (items.length > 0) return busy ? { kind: 'none' } : { kind: 'media', items };
  // The text in the field may still be the caption that is on its way.
  const holdsCaption = flight !== null && !flight.emptied && flight.caption.trim() !== '';
  return { kind: raw.trim() === '' || holdsCaption ? 'none' : 'text' };
}

export type AttachAction =
  | { readonly key: 'gallery' | 'camera'; readonly fileMode?: undefined }
  | {
      readonly key: 'file';
      /** Sent as part of a message, or handed over by the screen's own file transfer. */
      readonly fileMode: 'attachment' | 'transfer';
    };

export interface AttachMeans {
  /** The conversation can carry media. */
  readonly attachable: boolean;
  /** Files can be sent as attachments. */
  readonly filesEnabled: boolean;
  /** The screen has a file transfer of its own. */
  readonly legacyFile: boolean;
}

export function attachActions({
  attachable,
  filesEnabled,
  legacyFile,
}: AttachMeans): readonly AttachAction[] {
  const actions: AttachAction[] = attachable ? [{ key: 'gallery' }, { key: 'camera' }] : [];
  if (attachable && filesEnabled) actions.push({ key: 'file', fileMode: 'attachment' });
  else if (legacyFile) actions.push({ key: 'file', fileMode: 'transfer' });
  return actions;
}

export type PaperclipBehaviour = 'hidden' | 'direct' | 'sheet';

export const paperclipBehaviour = ({ length }: readonly AttachAction[]): PaperclipBehaviour =>
  length === 0 ? 'hidden' : length === 1 ? 'direct' : 'sheet';

export function paperclipLabel(actions: readonly AttachAction[], videos: boolean): string {
  if (actions.length === 1 && actions[0]?.fileMode === 'transfer') return 'Send a file';
  const parts: string[] = [];
  if (actions.some(({ key }) => key !== 'file')) parts.push(videos ? 'a photo or video' : 'a photo');
  if (actions.some(({ key }) => key === 'file')) parts.push('a file');
  return `Attach ${parts.join(' or ')}`;
}

export type TrailingTool = 'format' | 'camera';

/** The button at the end of the text field. */
export const trailingTool = (field: {
  readonly fmtOpen: boolean;
  readonly attachable: boolean;
  readonly draft: string;
}): TrailingTool => (!field.fmtOpen && field.attachable && field.draft === '' ? 'camera' : 'format');

export const emojiDrawerBack = (state: EmojiDrawerState): EmojiDrawerState =>
  state === 'search' ? 'browse' : 'off';

/** Whether the panel below the composer takes care of the bottom inset. */
export const composerSitsFlush = (state: EmojiDrawerState): boolean => state === 'browse';
