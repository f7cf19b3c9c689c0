// Invite codes, the links that carry them, and why an invite is refused.
import { lockoutRemainingText } from './lockout';

/** Timeout of an invite preview; until then it isn't requested again. */
export const PEEK_TIMEOUT_MS = 8000;
const MAX_CODE_LEN = 16;

const INVITE_REJECT_TEXT = {
  invalid: 'Invalid invite',
  expired: 'This invite has expired',
  revoked: 'This invite was revoked',
  maxed: 'This invite has reached its use limit',
  full: 'This community is full',
  'already-member': "You're already a member",
  paused: 'Invites are paused',
  banned: "You're banned from this community",
  'locked-out': "You can't rejoin this community yet",
} as const;
export type InviteRejectReason = keyof typeof INVITE_REJECT_TEXT;

const INVITE_REJECT_SENTENCE: Readonly<Record<InviteRejectReason, string>> = {
  invalid: 'This invite is invalid.',
  expired: 'This invite has expired.',
  revoked: 'This invite has been revoked.',
  maxed: 'This invite has reached its use limit.',
  full: 'This community is full.',
  'already-member': "You're already a member of this community.",
  paused: 'This community has paused its invites.',
  banned: "You're banned from this community.",
  'locked-out': "You were removed from this community and can't rejoin yet.",
};

/** The code in what a person typed or pasted, which may be a whole link. Empty when there is none. */
export function extractInviteCode(text: string): string {
  const typed = text.trim();
  const linked = /invite\/([a-z0-9]+)/i.exec(typed)?.[1];
  return (linked ?? typed)
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, '')
    .slice(0, MAX_CODE_LEN);
}

const CODE = `([a-z0-9]{1,${MAX_CODE_LEN}})`;
const APP_LINK = new RegExp(`rozerivu://invite/${CODE}`, 'gi');

function hostOf(serverBase: string): string {
  return serverBase
    .trim()
    .replace(/^[a-z][a-z0-9+.-]*:\/\//i, '')
    .replace(/[/?#].*$/s, '');
}

const escapePattern = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');

/** The codes linked in a message. Only the app's own links and those of `serverBase` count. */
export function extractInviteCodes(
  text: string | null | undefined,
  serverBase?: string | null,
  limit = 3,
): string[] {
  if (!text) return [];
  const patterns = [APP_LINK];
  const host = hostOf(serverBase ?? '');
  if (host) patterns.push(new RegExp(`https?://${escapePattern(host)}/invite/${CODE}`, 'gi'));
  const codes = new Set<string>();
  for (const pattern of patterns) {
    for (const match of text.matchAll(pattern)) {
      if (codes.size >= limit) return [...codes];
      codes.add((match[1] ?? '').toUpperCase());
    }
  }
  return [...codes];
}

const knownReason = (reason: string | null | undefined): InviteRejectReason =>
  reason && Object.hasOwn(INVITE_REJECT_TEXT, reason) ? (reason as InviteRejectReason) : 'invalid';

/** Short text for the invite card in a message. */
export function inviteRejectText(
  reason: string | null | undefined,
  lockedUntil: number | null | undefined,
  now: number,
): string {
  if (reason === 'locked-out' && lockedUntil != null) {
    return `You can rejoin in ${lockoutRemainingText(lockedUntil, now)}`;
  }
  return INVITE_REJECT_TEXT[knownReason(reason)];
}

/** Whole sentence for the sheet that an invite opens. */
export function inviteRejectSentence(
  reason: string | null | undefined,
  lockedUntil: number | null | undefined,
  now: number,
): string {
  if (reason === 'locked-out' && lockedUntil != null) return lockedOutSentence(lockedUntil, now);
  return INVITE_REJECT_SENTENCE[knownReason(reason)];
}

function lockedOutSentence(lockedUntil: number, now: number): string {
  return `You were removed from this community. You can rejoin in ${lockoutRemainingText(lockedUntil, now)}.`;
}

/** Only links of this server and the app's own ones count as invites. */
export const inviteCodeOf = (url: string | null | undefined, serverUrl: string): string | null =>
  extractInviteCodes(url, serverUrl, 1)[0] ?? null;
