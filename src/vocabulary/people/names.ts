// People's names: handles, initials, cleaning, and names that imitate a handle.

import { fullDate } from '../dates/timeLabels';
import { stripNameInvisible } from '../invisible';
import { DISCRIMINATOR_LEN, IDENTITY_CHANGE_COOLDOWN_MS } from '../limits';
import { plural } from '../plural';
import { plainDigits, surrogateSafeEnd } from '../text';

export interface Handle {
  readonly name: string;
  readonly discriminator: string;
}

/** Who wrote a message, as a thread shows it. */
export interface ResolvedAuthor {
  readonly name: string;
  readonly isBot: boolean;
  /** The name itself tells that this is a bot. */
  readonly nameSaysBot?: boolean;
}

export interface IdentityChangeConfirm {
  readonly title: string;
  readonly body: string;
  readonly confirm: string;
}

export const DELETED_BOT_LABEL = 'Deleted bot';
export const FAKE_TAG_NAME_PROBLEM =
  'A name can’t have a “#”-like sign followed by a number — it would look like a #tag.';

// A flag, or one character, with the marks, skin tones and joined emoji that belong to it. Letters
// below U+2000 are never joined.
const FIRST_CLUSTER = (() => {
  const marks =
    '[\\u0300-\\u036f\\u1ab0-\\u1aff\\u1dc0-\\u1dff\\u20d0-\\u20f0\\ufe00-\\ufe0f\\ufe20-\\ufe2f\\u{1f3fb}-\\u{1f3ff}]';
  const base = '(?:[\\u{1f1e6}-\\u{1f1ff}]{2}|[\\u2000-\\u{10ffff}])';
  return new RegExp(`^(?:${base}(?:${marks}|\\u200d[^])*|[^]${marks}*)`, 'u');
})();
const EMOJI_LIKE = /^[\u2000-\u2bff\u{1f000}-\u{10ffff}]|[\ufe0f\u20e3]/u;
const ASCII_PUNCTUATION = /^[!-/:-@[-`{-~]+/;

const firstCluster = (text: string) => FIRST_CLUSTER.exec(text)?.[0] ?? '';

export function firstClusterEnd(text: string): number {
  return firstCluster(text).length;
}

/** A name without invisible characters: one in a right-to-left script often begins with a direction mark. */
const visible = (name: string) => stripNameInvisible(name).trim();

export function avatarInitial(name: string): string {
  return firstCluster(visible(name)).toUpperCase() || '?';
}

const isInitial = (cluster: string) =>
  cluster !== '' && !EMOJI_LIKE.test(cluster) && !ASCII_PUNCTUATION.test(cluster);

function upperInitial(cluster: string): string {
  const upper = cluster.toUpperCase();
  return [...upper].length === [...cluster].length ? upper : cluster;
}

/** One or two initials for a community's icon, or its emoji. */
export function communityInitials(name: string): string {
  const trimmed = visible(name);
  const start = firstCluster(trimmed);
  if (!start) return '?';
  if (EMOJI_LIKE.test(start)) return start.toUpperCase();
  const [first, second] = trimmed
    .split(/\s+/)
    .map((word) => word.replace(ASCII_PUNCTUATION, ''))
    .filter((word) => isInitial(firstCluster(word)));
  if (!first) return start.toUpperCase();
  const initial = upperInitial(firstCluster(first));
  if (second) return initial + upperInitial(firstCluster(second));
  const next = firstCluster(first.slice(firstClusterEnd(first)));
  return isInitial(next) ? initial + next.toLowerCase() : initial;
}

function formatNames(names: readonly string[]): string {
  if (names.length === 0) return 'Just you';
  if (names.length === 1) return names[0] ?? '';
  const shown = names.length > 4 ? names.slice(0, 3) : names.slice(0, -1);
  const last = names.length > 4 ? `${names.length - 3} more` : names.at(-1);
  return `${shown.join(', ')} & ${last}`;
}

/** A group's own name, or the names of the others in it. */
export function groupLabel(
  group: {
    readonly name?: string | null;
    readonly members: readonly { readonly userId: string; readonly displayName: string }[];
  },
  selfId: string | null | undefined,
): string {
  const others = () => group.members.filter((m) => m.userId !== selfId).map((m) => m.displayName);
  return group.name?.trim() || formatNames(others());
}

export function memberCountLabel(count: number): string {
  return plural(count, 'member');
}

const DISCRIMINATOR = new RegExp(`^[0-9]{${DISCRIMINATOR_LEN}}$`);

/** Only the last "#" splits: a name may hold others. */
export function parseHandle(text: string): Handle | undefined {
  const at = text.lastIndexOf('#');
  if (at < 0) return undefined;
  const name = visible(text.slice(0, at));
  const discriminator = visible(text.slice(at + 1));
  return name && DISCRIMINATOR.test(discriminator) ? { name, discriminator } : undefined;
}

/**
 * A typed handle as the server writes it: without spaces around its parts, with a plain "#" and the digits 0 to 9,
 * whatever the keyboard.
 */
export function writtenHandle(text: string): string | undefined {
  const handle = parseHandle(text.replace(/[#＃]([^#＃]*)$/, (_, number) => `#${plainDigits(number)}`));
  return handle && `${handle.name}#${handle.discriminator}`;
}

export function senderTag(discriminator: string | null | undefined): string | undefined {
  return discriminator ? `#${discriminator}` : undefined;
}

/** Control and format characters, and letters that draw as a blank. */
const UNSEEN = /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\u115f\u1160\u3164\u2800\uffa0]/gu;

export function sanitizeSingleLineName(text: string, maxLength: number): string {
  const clean = text.replace(UNSEEN, ' ').replace(/\s+/g, ' ').trim();
  return clean.slice(0, surrogateSafeEnd(clean, maxLength)).trim();
}

const FAKE_TAG_MARKS =
  /[\u0300-\u036f\u0483-\u0489\u0591-\u05c7\u0610-\u061a\u064b-\u065f\u17b4\u17b5\u180b-\u180f\u1ab0-\u1aff\u1dc0-\u1dff\u20d0-\u20ff\u2065\ufe00-\ufe0f\ufe20-\ufe2f\ufff0-\ufff8\u{e0000}-\u{e0fff}\u{16fe4}\u{1bc9d}\u{1bc9e}]/gu;
// Without the flag "u", so that the gap before the digit counts code units. The last two choices are
// the digits U+1D7CE to U+1D7FF and U+1FBF0 to U+1FBF9.
const FAKE_TAG =
  /[\uff03\ufe5f\u266f\u2317\u22d5\u256a-\u256c\u29e3-\u29e5\u2a68\u2a69\u2af2\u2af3]\s*\S{0,3}(?:[0-9\u00b2\u00b3\u00b9\u2070-\u2079\u2080-\u2089\uff10-\uff19]|\ud835[\udfce-\udfff]|\ud83e[\udff0-\udff9])/;

/** Whether a name could be taken for one with a #tag. A plain "#" is refused elsewhere. */
export function fakesSenderTag(name: string): boolean {
  return FAKE_TAG.test(name.replace(FAKE_TAG_MARKS, ''));
}

/** An unchanged name is never refused. */
export function fakesTagAsNewName(name: string, oldName?: string | null): boolean {
  const clean = sanitizeSingleLineName(name, name.length);
  if (oldName != null && clean === sanitizeSingleLineName(oldName, oldName.length)) return false;
  return fakesSenderTag(clean);
}

export function botDisplayLabel(name: string): string {
  return `${name} (bot)`;
}

/** Whether the author's name gets the chip and the suffix that mark a bot. */
export function marksBot(author: ResolvedAuthor): boolean {
  return author.isBot && !author.nameSaysBot;
}

export function authorLabel(author: ResolvedAuthor): string {
  return marksBot(author) ? botDisplayLabel(author.name) : author.name;
}

/** The author shown for a sender who is not among the known people and bots. */
export function unresolvedAuthor(senderKind: string | undefined, fallback: string): ResolvedAuthor {
  return senderKind === 'bot'
    ? { name: DELETED_BOT_LABEL, isBot: true, nameSaysBot: true }
    : { name: fallback, isBot: false };
}

/** `discriminator` is given only when the #number changes too. */
export function identityChangeConfirmText(
  displayName: string,
  discriminator: string | undefined,
  now: number,
): IdentityChangeConfirm {
  const until = fullDate(now + IDENTITY_CHANGE_COOLDOWN_MS);
  return {
    title: discriminator
      ? `Change your handle to ${displayName}#${discriminator}?`
      : `Change your name to ${displayName}?`,
    body: `You can’t change your name or #number again until ${until}. Friends who haven’t added you yet will need your new handle.`,
    confirm: discriminator ? 'Change handle' : 'Change name',
  };
}
