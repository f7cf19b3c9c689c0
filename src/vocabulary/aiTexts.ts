// The words and tables of AI access: what a token may do, and what people read about it.
import { DAY_MS, HOUR_MS } from './dates/calendar';
import { fullDate } from './dates/timeLabels';
import { MAX_AI_SCOPE_TARGETS } from './limits';
import { plural } from './plural';

/** The bits of a token's `caps`. */
export const AI_CAP = {
  SEND_DM: 1,
  SEE_FRIENDS: 2,
  SEE_PRESENCE: 4,
  SEE_SCHEDULE: 8,
  SET_STATUS: 16,
  POST: 32,
} as const;

export const AI_CAP_DEFAULT: number = AI_CAP.SEND_DM;
export const AI_CAP_ALL: number = Object.values(AI_CAP).reduce((all, bit) => all | bit, 0);

export interface AiCapRow {
  readonly cap: keyof typeof AI_CAP;
  readonly group: 'see' | 'do';
  readonly label: string;
  readonly hint: string;
}

export const AI_CAP_ROWS: readonly AiCapRow[] = [
  {
    cap: 'SEE_FRIENDS',
    group: 'see',
    label: 'Your friend list',
    hint: 'Your friends’ names and tags, and whether your AI can message each one.',
  },
  {
    cap: 'SEE_PRESENCE',
    group: 'see',
    label: 'Who’s online',
    hint: 'Only friends who allowed your AI and let it see when they’re online.',
  },
  {
    cap: 'SEE_SCHEDULE',
    group: 'see',
    label: 'Your own schedule',
    hint: 'Your working hours, leave and events. Never anyone else’s.',
  },
  {
    cap: 'SEND_DM',
    group: 'do',
    label: 'Send direct messages',
    hint: 'To friends who allow it. The first message to someone asks them first.',
  },
  {
    cap: 'SET_STATUS',
    group: 'do',
    label: 'Set your status',
    hint: 'Online, away or busy, and your custom status.',
  },
  {
    cap: 'POST',
    group: 'do',
    label: 'Post in groups and channels you pick',
    hint: 'Only where the group’s owner or a community manager allows members’ AIs. Every post has the AI tag.',
  },
];

export interface AiOption<V extends string = string> {
  readonly value: V;
  readonly label: string;
}

export interface AiPreset extends AiOption<'messages' | 'assistant' | 'custom'> {
  readonly hint: string;
  readonly caps: number;
}

export const AI_PRESETS: readonly AiPreset[] = [
  {
    value: 'messages',
    label: 'Just messages',
    hint: 'It can send direct messages to friends who allow it. Nothing else.',
    caps: AI_CAP.SEND_DM,
  },
  {
    value: 'assistant',
    label: 'Assistant',
    hint: 'Messages, plus your friend list, who’s online, your own schedule, and setting your status.',
    caps: AI_CAP.SEND_DM | AI_CAP.SEE_FRIENDS | AI_CAP.SEE_PRESENCE | AI_CAP.SEE_SCHEDULE | AI_CAP.SET_STATUS,
  },
  {
    value: 'custom',
    label: 'Custom',
    hint: 'Starts with just messages and opens its settings, so you pick each switch.',
    caps: AI_CAP.SEND_DM,
  },
];

export const aiPresetCaps = (value: string): number =>
  AI_PRESETS.find((p) => p.value === value)?.caps ?? AI_CAP_DEFAULT;

export type AiTokenExpiry = 'never' | 'day' | 'week' | 'month';
export const AI_TOKEN_EXPIRIES: readonly AiOption<AiTokenExpiry>[] = [
  { value: 'never', label: 'Never' },
  { value: 'day', label: 'A day' },
  { value: 'week', label: 'A week' },
  { value: 'month', label: 'A month' },
];

export const AI_WHO_CHOICES: readonly AiOption<'all' | 'picked'>[] = [
  { value: 'all', label: 'Everyone who allows it' },
  { value: 'picked', label: 'Only people I pick' },
];

export type AiMcpScope = 'user' | 'local';
export const AI_MCP_SCOPES: readonly AiOption<AiMcpScope>[] = [
  { value: 'user', label: 'Everywhere' },
  { value: 'local', label: 'This folder only' },
];

export const AI_TOKEN_EXPIRY_MS: Readonly<Record<Exclude<AiTokenExpiry, 'never'>, number>> = {
  day: DAY_MS,
  week: 7 * DAY_MS,
  month: 30 * DAY_MS,
};

/** How long the server keeps activity entries; the texts below say it in words. */
export const AI_ACTIVITY_RETENTION_MS = 30 * DAY_MS;

export const AI_REQUEST_DETAIL =
  'Their AI tool writes for them and the message shows as theirs, with a small AI tag. It can’t read your messages. If you allow it, you can switch it off any time in your privacy settings.';
const AI_REQUEST_PREVIEW = 'wants to use AI to send you messages';
const AI_REQUEST_HELD_PREVIEW = 'wants to use AI to message you — a message is waiting';
export const AI_CARD_PRESENCE_LABEL = 'Also let their AI see when I’m online';
export const AI_QUIET_LABEL = 'Deliver quietly';
export const AI_QUIET_HINT = 'Their AI’s messages arrive without a notification.';
export const AI_PRESENCE_LABEL = 'Can see when I’m online';
export const AI_PRESENCE_HINT = 'Their AI can tell whether you’re online, away or busy.';
export const AI_DECLINED_ALLOW_HINT =
  'Their AI tool can send you messages for them again, each with a small AI tag. It can’t read your messages.';
export const AI_ALLOW_ALL_LABEL = 'Let any friend’s AI message me';
export const AI_ALLOW_ALL_HINT =
  'No request first; every message keeps its AI tag. Their AIs can also see when you’re online.';
export const AI_ALLOW_ALL_ON_NOTE =
  'Anyone whose AI messages you appears below, with their own switches. Turning this off keeps them there.';
export const AI_POSTS_LABEL = 'Allow members’ AIs';
export const AI_POSTS_HINT =
  'Members can let their AI tool post here for them. Every AI post carries an AI tag.';
export const AI_POSTS_ON_LINE = 'Members’ AIs may post here, with an AI tag.';
export const AI_DRAFT_DETAIL =
  'Nothing has been sent. It goes out only if you tap Send, marked as sent by AI.';
export const AI_PRESET_LABEL = 'Starts with';
export const AI_WHO_LABEL = 'Who it may message';
export const AI_WHO_PICKED_HINT = `Up to ${MAX_AI_SCOPE_TARGETS} friends, once they allow it. Switching back to everyone forgets this list.`;
export const AI_PEOPLE_EMPTY = 'You have no friends to pick yet.';
export const AI_PLACES_LABEL = 'Places it may post';
export const AI_PLACES_HINT = `Up to ${MAX_AI_SCOPE_TARGETS}. A place it may post only once its owner or a manager allows members’ AIs.`;
export const AI_PLACES_EMPTY = 'You aren’t in any group, or any channel you can post in, yet.';
export const AI_PLACE_NOT_ALLOWED = 'doesn’t allow members’ AIs yet';
export const AI_ASK_FIRST_LABEL = 'Ask me first';
export const AI_ASK_FIRST_HINT =
  'Its messages and posts wait as drafts in your app, and go out only when you tap Send.';
export const AI_ACTIVITY_EMPTY = 'Nothing yet. Entries are kept for 30 days.';
export const AI_ACTIVITY_CLEAR = 'Delete all of this AI’s activity';
export const AI_ACTIVITY_FOOTNOTE = 'Kept for 30 days. Never the text of a message.';
export const AI_REMOVED_ACTIVITY_LABEL = 'Activity of removed tokens';
export const AI_REMOVED_ACTIVITY_HINT =
  'What tokens you revoked, or that expired, did in their last 30 days.';
export const AI_REMOVED_ACTIVITY_EMPTY = 'Nothing from removed tokens.';
export const AI_REACH_LABEL = 'Who your AI can reach';
export const AI_REACH_HINT =
  'Ask a friend ahead of time, so they can answer before your AI needs them. Nothing is sent but the question.';
export const AI_REACH_EMPTY = 'You have no friends yet.';
export const AI_ASK_LABEL = 'Ask now';

export const aiRequestText = (name: string): string => `${name} wants to use AI to send you messages.`;

export const aiRequestPreview = (heldCount = 0): string =>
  heldCount > 0 ? AI_REQUEST_HELD_PREVIEW : AI_REQUEST_PREVIEW;

/** A line about the messages that wait for the person's answer; undefined when there are none. */
export function aiHeldLine(name: string, heldCount = 0, dropsAt?: number): string | undefined {
  if (heldCount <= 0) return undefined;
  const one = heldCount === 1;
  const arrives = one ? 'It arrives' : 'They arrive';
  const dropped =
    dropsAt === undefined
      ? ''
      : `, and ${one ? 'is' : 'are'} deleted on ${fullDate(dropsAt)} if you don’t answer`;
  return `${name}’s AI has ${plural(heldCount, 'message')} waiting for you. ${arrives} if you tap Allow${dropped}.`;
}

export function aiDenyConfirm(name: string, heldCount = 0): { title: string; body: string } {
  const waiting = heldCount === 1 ? 'message' : `${heldCount} messages`;
  const loss = heldCount > 0 ? `The ${waiting} waiting for you will be deleted unread. ` : '';
  return {
    title: `Don’t allow ${name}’s AI?`,
    body: `${loss}Their AI won’t be able to message you, and it won’t ask again while you’re friends. You can still allow it later under AI messages in your settings.`,
  };
}

export const aiStopLabel = (name: string): string => `Stop AI messages from ${name}`;

export const aiSentByLabel = (authorName: string, tokenName: string, self = false): string =>
  self ? `Sent by your AI (${tokenName})` : `Sent by ${authorName}'s AI (${tokenName})`;

export const aiAccessPrivacyPointer = (place: string): string =>
  `Getting AI messages from a friend? Switch them off or make them quiet in ${place}.`;

/** Messages group into one run only under equal keys, so a person and each of their AIs stand apart. */
export const aiClusterKey = (userId: string, ai: { readonly tokenName: string } | undefined): string =>
  ai ? `${userId}\0ai\0${ai.tokenName}` : userId;

export const aiMcpScopeHint = (scope: string): string =>
  scope === 'user'
    ? 'Claude Code can use it from any folder.'
    : 'Claude Code can use it only from the folder you run the command in.';

const SHELL_SAFE_URL = /^https?:\/\/[A-Za-z0-9._:/-]+$/;
const SHELL_SAFE_SECRET = /^[A-Za-z0-9._~+/=-]+$/;

/**
 * The command that a person pastes into a terminal, or "" when the address or the secret holds a
 * sign that a shell could act on: both come from outside.
 */
export const aiMcpAddCommand = (serverUrl: string, secret: string, scope: AiMcpScope): string =>
  SHELL_SAFE_URL.test(serverUrl) && SHELL_SAFE_SECRET.test(secret)
    ? `claude mcp add --transport http --scope ${scope} rozerivu ${serverUrl} --header "Authorization: Bearer ${secret}"`
    : '';

export function aiExpiryText(expiresAt: number, now: number): string {
  const left = expiresAt - now;
  if (left <= 0) return 'Expired';
  const hours = Math.ceil(left / HOUR_MS);
  return `Expires in ${hours < 24 ? plural(hours, 'hour') : plural(Math.ceil(hours / 24), 'day')}`;
}

export const aiDraftTitle = (tokenName: string): string => `Your AI (${tokenName}) wrote this`;

export const aiDraftOutcomeText = (outcome: string, message?: string): string =>
  outcome === 'sent' ? 'Sent — marked as sent by AI.' : (message ?? 'Sent for approval.');

const ACTIVITY = {
  'dm-sent': (t: string) => `Sent a message to${t}`,
  'dm-held': (t: string) => `Asked to message${t} (held until they answer)`,
  drafted: (t: string) => `Drafted a message for${t}`,
  posted: (t: string) => `Posted in${t}`,
  'status-set': () => 'Set your status',
  'saw-friends': () => 'Looked at your friend list',
  'saw-presence': () => 'Looked at who’s online',
  'saw-schedule': () => 'Looked at your schedule',
  'saw-places': () => 'Looked at the places it may post',
};

export type AiActivityKind = keyof typeof ACTIVITY;

export const aiActivityText = (kind: AiActivityKind | (string & {}), targetName: string): string =>
  Object.hasOwn(ACTIVITY, kind)
    ? ACTIVITY[kind as AiActivityKind](targetName && ` ${targetName}`)
    : 'Did something this app doesn’t know yet';

export const aiActivityCountText = (count = 1): string => (count > 1 ? ` · ${count} times` : '');

export const aiQuietLabelFor = (name: string): string => `Deliver ${name}’s AI messages quietly`;
export const aiPresenceLabelFor = (name: string): string => `Let ${name}’s AI see when I’m online`;
export const aiDeclinedText = (name: string): string => `You declined AI messages from ${name}`;
export const aiDeclinedAllowLabelFor = (name: string): string => `Allow AI messages from ${name}`;
export const aiDeclinedCancelLabelFor = (name: string): string => `Cancel allowing AI messages from ${name}`;
export const aiAskLabelFor = (name: string): string => `Ask ${name} now`;

type AiReachTone = 'ok' | 'warn' | 'danger' | 'neutral';

interface ReachRow {
  readonly text: string;
  readonly tone: AiReachTone;
}

const REACH = {
  can_message: { text: 'Can message', tone: 'ok' },
  ask: { text: 'Will be asked first', tone: 'neutral' },
  asked: { text: 'Asked · waiting for an answer', tone: 'warn' },
  declined: { text: 'Declined your AI', tone: 'danger' },
  turned_off: { text: 'Turned off your AI', tone: 'danger' },
  needs_update: { text: 'Needs to update Rozerivu', tone: 'warn' },
} as const satisfies Record<string, ReachRow>;

/** How far the person's AI can reach a friend. */
export type AiReachStatus = keyof typeof REACH;

const reachRow = (status: string): ReachRow =>
  Object.hasOwn(REACH, status)
    ? REACH[status as AiReachStatus]
    : { text: 'Can’t be reached', tone: 'neutral' };

export const aiReachStatusText = (status: AiReachStatus | (string & {})): string => reachRow(status).text;
export const aiReachTone = (status: AiReachStatus | (string & {})): AiReachTone => reachRow(status).tone;
