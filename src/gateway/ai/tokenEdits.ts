// Changes of a token's settings that the server has not confirmed yet. The server takes and lists whole records, so a
// change that started from an old one would give an AI back what was just taken from it, here or on another device.
import { AI_CAP_DEFAULT } from '../../vocabulary/aiTexts';
import { MAX_AI_SCOPE_TARGETS } from '../../vocabulary/limits';
import type { AiToken, AiTokenSettings } from './records';
import { aiPlaceKey } from './views';

/** One change, sent as the whole record `to`. The person has only changed the difference from `from`. */
export interface TokenEdit {
  readonly seq: number;
  readonly from: AiTokenSettings;
  readonly to: AiTokenSettings;
  /** Sent to repair what two devices did at once: the person has decided nothing by it. */
  readonly mends?: boolean;
}

export const aiTokenSettingsOf = (token: AiToken): AiTokenSettings => ({
  caps: token.caps ?? AI_CAP_DEFAULT,
  askFirst: token.askFirst === true,
  recipients: token.recipients ?? null,
  places: token.places ?? [],
});

const self = (id: string) => id;

function sameMembers<T>(a: readonly T[], b: readonly T[], keyOf: (member: T) => string): boolean {
  const keys = new Set(a.map(keyOf));
  return keys.size === new Set(b.map(keyOf)).size && b.every((member) => keys.has(keyOf(member)));
}

/** Repeats on `onto` the change from `from` to `to`: removes what that removed, and adds what it added. */
function moveMembers<T>(
  from: readonly T[],
  to: readonly T[],
  onto: readonly T[],
  keyOf: (member: T) => string,
): readonly T[] {
  const keys = (members: readonly T[]) => new Set(members.map(keyOf));
  const [before, after, there] = [keys(from), keys(to), keys(onto)];
  const kept = onto.filter((m) => after.has(keyOf(m)) || !before.has(keyOf(m)));
  const added = to.filter((m) => !before.has(keyOf(m)) && !there.has(keyOf(m)));
  return [...kept, ...added].slice(0, MAX_AI_SCOPE_TARGETS);
}

type Recipients = AiTokenSettings['recipients'];

const sameRecipients = (a: Recipients, b: Recipients): boolean =>
  a === null || b === null ? a === b : sameMembers(a, b, self);

/** The same for recipients; null is everyone. If two devices differ, the choice that allows fewer people holds. */
function moveRecipients(from: Recipients, to: Recipients, onto: Recipients): Recipients {
  if (sameRecipients(from, to)) return onto;
  if (to === null) return sameRecipients(from, onto) ? null : onto;
  if (onto === null) return to;
  if (from === null) return onto.filter((id) => to.includes(id));
  return moveMembers(from, to, onto, self);
}

export const sameSettings = (a: AiTokenSettings, b: AiTokenSettings): boolean =>
  a.caps === b.caps &&
  a.askFirst === b.askFirst &&
  sameRecipients(a.recipients, b.recipients) &&
  sameMembers(a.places, b.places, aiPlaceKey);

const redo = (onto: AiTokenSettings, { from, to }: TokenEdit): AiTokenSettings => ({
  caps: (onto.caps | (to.caps & ~from.caps)) & ~(from.caps & ~to.caps),
  askFirst: from.askFirst === to.askFirst ? onto.askFirst : to.askFirst,
  recipients: moveRecipients(from.recipients, to.recipients, onto.recipients),
  places: moveMembers(from.places, to.places, onto.places, aiPlaceKey),
});

/** What the person wants of a token: what the server has listed, with all that they have changed since. */
export const withEdits = (listed: AiTokenSettings, edits: readonly TokenEdit[]): AiTokenSettings =>
  edits.reduce(redo, listed);
