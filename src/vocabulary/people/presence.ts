import { DAY_MS, HOUR_MS, MINUTE_MS } from '../dates/calendar';
import { relativeSince, untilTimeLabel } from '../dates/timeLabels';
import { stripInvisible, stripNameInvisible } from '../invisible';
import { MAX_CUSTOM_STATUS_EXPIRY_MS, MAX_CUSTOM_STATUS_LEN } from '../limits';
import { plural } from '../plural';
import { surrogateSafeEnd } from '../text';
import { botDisplayLabel } from './names';
import type { CustomStatus, PresenceStatus } from './people';

interface StatusDuration {
  readonly id: string;
  readonly label: string;
  readonly short: string;
  /** Absent: the status never clears. */
  readonly minutes?: number;
}

export const STATUS_DURATIONS: readonly StatusDuration[] = [
  { id: 'never', label: 'Don’t clear', short: 'Never' },
  { id: '30m', label: '30 minutes', short: '30 min', minutes: 30 },
  { id: '1h', label: '1 hour', short: '1 hr', minutes: 60 },
  { id: '4h', label: '4 hours', short: '4 hr', minutes: 240 },
  { id: '1d', label: '24 hours', short: '24 hr', minutes: 1440 },
];

export const STATUS_LABEL: Readonly<Record<PresenceStatus, string>> = {
  online: 'Online',
  away: 'Away',
  busy: 'Busy',
  offline: 'Offline',
};

const RANK: Readonly<Record<PresenceStatus, number>> = { online: 0, away: 1, busy: 2, offline: 3 };

export const CUSTOM_STATUS_PLACEMENT =
  'Shown under your name in place of Online or Away. Your coloured dot doesn’t change.';
export const BUSY_PICKER_HINT = 'Mutes message alerts, phone too';
export const BUSY_PAUSED_LABEL = 'Busy — notifications paused';
export const BUSY_PAUSED_HINT =
  'You’re set to Busy, so this phone gets no message notifications while Rozerivu is closed. Calls still ring. Switch back to Online where you set Busy.';

const isPresent = (status: PresenceStatus): boolean => status !== 'offline';
/** Lists put the lowest first. */
export const presenceRank = (status: PresenceStatus): number => RANK[status];

type MaybeStatus = CustomStatus | null | undefined;

export const activeCustomStatus = (status: MaybeStatus, now: number): CustomStatus | undefined =>
  status && (status.expiresAt == null || status.expiresAt > now) ? status : undefined;

export const customStatusLabel = (status: MaybeStatus): string =>
  [status?.emoji, status?.text.trim()].filter(Boolean).join(' ');

export const sameCustomStatus = (a: MaybeStatus, b: MaybeStatus): boolean =>
  a && b
    ? a.emoji === b.emoji && a.text === b.text && (a.expiresAt ?? null) === (b.expiresAt ?? null)
    : !a && !b;

function cleanExpiry(raw: number | null | undefined, now: number): number | null {
  if (raw == null || !Number.isFinite(raw)) return null;
  const expiresAt = Math.min(Math.floor(raw), now + MAX_CUSTOM_STATUS_EXPIRY_MS);
  return expiresAt > now ? expiresAt : null;
}

/** Cleans a custom status before it is sent; undefined when nothing of it is left. */
export function normaliseCustomStatus(
  raw: Partial<CustomStatus> | null | undefined,
  now: number,
): CustomStatus | undefined {
  if (!raw) return undefined;
  // Joiners stay, as many emoji are spelt with them, but are no text by themselves.
  const typed = stripNameInvisible(raw.text ?? '').trim();
  const visible = stripInvisible(typed).trim() && typed;
  const text = visible.slice(0, surrogateSafeEnd(visible, MAX_CUSTOM_STATUS_LEN));
  if (!raw.emoji && !text) return undefined;
  return { ...(raw.emoji ? { emoji: raw.emoji } : {}), text, expiresAt: cleanExpiry(raw.expiresAt, now) };
}

export function expiryFromPreset(id: string, now: number): number | null {
  const minutes = STATUS_DURATIONS.find((d) => d.id === id)?.minutes;
  return minutes === undefined ? null : now + minutes * MINUTE_MS;
}

/** The preset nearest to the remaining time; the shorter one when two are equally near. */
export function presetFromExpiry(expiresAt: number | null, now: number): string {
  if (expiresAt === null) return 'never';
  const left = Math.max(0, (expiresAt - now) / MINUTE_MS);
  let best = { id: '30m', distance: Number.POSITIVE_INFINITY };
  for (const { id, minutes } of STATUS_DURATIONS) {
    if (minutes === undefined) continue;
    const distance = Math.abs(minutes - left);
    if (distance < best.distance) best = { id, distance };
  }
  return best.id;
}

export function clearsInHint(expiresAt: number | null, now: number): string {
  const left = expiresAt === null ? 0 : expiresAt - now;
  if (left <= 0) return '';
  if (left < MINUTE_MS) return 'Clears in under a minute';
  const minutes = Math.round(left / MINUTE_MS);
  if (minutes < 60) return `Clears in ${plural(minutes, 'minute')}`;
  const hours = Math.round(left / HOUR_MS);
  if (hours < 24) return `Clears in about ${plural(hours, 'hour')}`;
  return `Clears in about ${plural(Math.round(left / DAY_MS), 'day')}`;
}

export const customStatusExpiryHint = (status: MaybeStatus, now: number): string =>
  clearsInHint(status?.expiresAt ?? null, now);

const lastSeenLabel = (ts: number, now: number): string => relativeSince('Last seen', ts, now);

/** The line under a name on a profile card. */
export function presenceSubLabel(
  status: PresenceStatus,
  lastSeen: number | null | undefined,
  onPhone: boolean,
  now: number,
): string {
  if (status === 'online' && onPhone) return 'Online on phone';
  return status === 'offline' && lastSeen != null ? lastSeenLabel(lastSeen, now) : STATUS_LABEL[status];
}

/** The line under a name in lists; someone offline never shows a custom status. */
export function rosterSubLabel(
  status: PresenceStatus,
  lastSeen: number | null | undefined,
  customStatus: MaybeStatus,
  onPhone: boolean,
  now: number,
): string {
  const custom = isPresent(status) && customStatusLabel(activeCustomStatus(customStatus, now));
  return custom || presenceSubLabel(status, lastSeen, onPhone, now);
}

export function typingLabel(names: readonly string[]): string {
  if (names.length === 0) return '';
  if (names.length > 2) return 'Several people are typing…';
  return names.length === 1 ? `${names[0]} is typing…` : `${names[0]} and ${names[1]} are typing…`;
}

const BOT_KEY = 'bot:';

/** Keeps a bot and a person with the same id apart. */
export const typingKeyFor = (senderId: string, senderKind?: string): string =>
  senderKind === 'bot' ? BOT_KEY + senderId : senderId;

type NameLookup = (id: string) => string | undefined;

export function typingPrincipal(key: string, userName: NameLookup, botName: NameLookup): string {
  if (!key.startsWith(BOT_KEY)) return userName(key) || 'Someone';
  const name = botName(key.slice(BOT_KEY.length));
  return name ? botDisplayLabel(name) : 'Someone';
}

export const busyPausedHint = (busyUntil: number | null | undefined, now: number): string =>
  typeof busyUntil === 'number' && busyUntil > now
    ? `You’re Busy until ${untilTimeLabel(busyUntil, now)}, so this phone gets no message notifications while Rozerivu is closed. Calls still ring. To end it sooner, switch back to Online where you set Busy.`
    : BUSY_PAUSED_HINT;
