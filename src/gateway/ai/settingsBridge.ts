// Settings that were sent but not yet listed by the server. A second change made meanwhile starts from
// them; started from the last list, it would undo the first.
import { AI_CAP_DEFAULT } from '../../vocabulary/aiTexts';
import type { AiToken, AiTokenSettings } from './records';

export const AI_SETTINGS_BRIDGE_MS = 3000;

export interface AiSentEdit {
  readonly settings: AiTokenSettings;
  readonly seq: number;
  /** When the time began for which the edit counts, and when the latest edit was made. */
  readonly at: number;
  readonly lastAt: number;
}

/** By token id. */
export type SentEdits = Map<string, AiSentEdit>;

const isOpen = (edit: AiSentEdit | undefined, now: number): edit is AiSentEdit =>
  edit !== undefined && now - edit.at < AI_SETTINGS_BRIDGE_MS;

export const aiTokenSettingsOf = (token: AiToken): AiTokenSettings => ({
  caps: token.caps ?? AI_CAP_DEFAULT,
  askFirst: token.askFirst === true,
  recipients: token.recipients ?? null,
  places: token.places ?? [],
});

export const nextSent = (
  previous: AiSentEdit | undefined,
  settings: AiTokenSettings,
  seq: number,
  now: number,
): AiSentEdit => ({ settings, seq, at: isOpen(previous, now) ? previous.at : now, lastAt: now });

/** The server took edit `seq`; one sent after it gets its full time from when it was made. */
export function ackSent(sent: SentEdits, tokenId: string, seq: number): void {
  const edit = sent.get(tokenId);
  if (!edit) return;
  if (seq >= edit.seq) sent.delete(tokenId);
  else sent.set(tokenId, { ...edit, at: edit.lastAt });
}

export function settleSent(sent: SentEdits, tokens: readonly AiToken[], now: number): void {
  const listed = new Set(tokens.map(({ id }) => id));
  for (const [id, edit] of sent) if (!listed.has(id) || !isOpen(edit, now)) sent.delete(id);
}

/** The settings that a change has to start from. */
export function baseFor(sent: ReadonlyMap<string, AiSentEdit>, token: AiToken, now: number): AiTokenSettings {
  const edit = sent.get(token.id);
  return isOpen(edit, now) ? edit.settings : aiTokenSettingsOf(token);
}
