// A community's policy: a JSON object, kept as text, that disables features for all members and limits how long
// messages are kept. Changes leave keys that are unknown here as they are. So far, screens use only
// `describeChannelRetention`.

import { normalizeWorkLimit, type WorkLimit } from '../../time/places/workLimit';
import { PERM, type PermMask } from '../../vocabulary/community/permissions';
import { type Fields, jsonObject } from '../../vocabulary/jsonObject';
import { plural } from '../../vocabulary/plural';

const COMMUNITY_FEATURES = ['attachments', 'reactions', 'voice', 'invites', 'remoteControl'] as const;
type CommunityFeature = (typeof COMMUNITY_FEATURES)[number];

/** The rights that members lose when a feature is disabled. */
const COMMUNITY_FEATURE_PERMS: Readonly<Record<CommunityFeature, PermMask>> = {
  attachments: PERM.ATTACH_FILES,
  reactions: PERM.ADD_REACTIONS,
  voice: PERM.JOIN_CALL | PERM.START_CALL,
  invites: PERM.INVITE,
  remoteControl: PERM.REMOTE_CONTROL,
};

export const COMMUNITY_FEATURE_META: Readonly<
  Record<CommunityFeature, { readonly label: string; readonly hint: string }>
> = {
  attachments: {
    label: 'Images and files',
    hint: 'Members can attach images and files to channel messages. Anything already posted stays.',
  },
  reactions: { label: 'Reactions', hint: 'Members can react to messages. Existing reactions stay visible.' },
  voice: {
    label: 'Voice calls',
    hint: 'Members can start and join voice channels and event calls. Switching it off takes every call off the channel list; anyone still talking stays connected until they hang up, but nobody can join.',
  },
  invites: {
    label: 'Invites',
    hint: 'Members can create invite links, and existing links can be used to join. Turning this off pauses every link until it is back on.',
  },
  remoteControl: {
    label: 'Remote control',
    hint: 'In this community’s calls, members can ask someone sharing their screen to let them control it. Turning this off ends any control session in progress.',
  },
};

/** The choices of a picker; a policy may hold any whole number of days up to the longest. */
const CHANNEL_RETENTION_DAYS_OPTIONS: readonly number[] = [1, 7, 30, 90, 365];
const LONGEST_RETENTION_DAYS = 36_500;

type PolicyText = string | null | undefined;
type PolicyKey = 'disabled' | 'channelRetentionDays' | 'workLocationsOff' | 'workLimit';

/** Text that isn't a JSON object counts as an empty policy. */
function readPolicy(text: PolicyText): Fields {
  const policy = jsonObject(text);
  return policy && !Array.isArray(policy) ? policy : {};
}

/** Sets a key, or removes it if `value` is undefined. Returns null if nothing is left. */
function withPolicyKey(text: PolicyText, key: PolicyKey, value: unknown): string | null {
  // JSON.stringify leaves out undefined values.
  const next = JSON.stringify({ ...readPolicy(text), [key]: value });
  return next === '{}' ? null : next;
}

function normalizeDisabledFeatures(features: readonly unknown[]): CommunityFeature[] {
  return COMMUNITY_FEATURES.filter((feature) => features.includes(feature));
}

export function parseCommunityPolicy(text: PolicyText): { readonly disabled: readonly CommunityFeature[] } {
  const { disabled } = readPolicy(text);
  return { disabled: Array.isArray(disabled) ? normalizeDisabledFeatures(disabled) : [] };
}

export const isFeatureDisabled = (text: PolicyText, feature: CommunityFeature): boolean =>
  parseCommunityPolicy(text).disabled.includes(feature);

export const featureOff = (features: readonly string[] | undefined, feature: CommunityFeature): boolean =>
  features?.includes(feature) ?? false;

export function withDisabledFeatures(text: PolicyText, features: readonly string[]): string | null {
  const disabled = normalizeDisabledFeatures(features);
  return withPolicyKey(text, 'disabled', disabled.length > 0 ? disabled : undefined);
}

const policyDeniedBits = (features: readonly string[]): PermMask =>
  normalizeDisabledFeatures(features).reduce((bits, name) => bits | COMMUNITY_FEATURE_PERMS[name], 0);

export const applyPolicyClamp = (mask: PermMask, features: readonly string[]): PermMask =>
  mask & ~policyDeniedBits(features);

export function parseChannelRetentionDays(text: PolicyText): number | null {
  const { channelRetentionDays: days } = readPolicy(text);
  const valid =
    typeof days === 'number' && Number.isInteger(days) && days > 0 && days <= LONGEST_RETENTION_DAYS;
  return valid ? days : null;
}

export const withChannelRetention = (text: PolicyText, days: number | null): string | null =>
  withPolicyKey(text, 'channelRetentionDays', days !== null && days > 0 ? days : undefined);

export const isChannelRetentionOption = (days: number): boolean =>
  CHANNEL_RETENTION_DAYS_OPTIONS.includes(days);

export function describeChannelRetention(days: number | null): string {
  if (days === null) return 'Keep forever';
  return days === 365 ? '1 year' : plural(days, 'day');
}

export const parseWorkLocationsOff = (text: PolicyText): boolean =>
  readPolicy(text).workLocationsOff === true;

export const withWorkLocationsOff = (text: PolicyText, off: boolean): string | null =>
  withPolicyKey(text, 'workLocationsOff', off || undefined);

export function parseWorkLimit(text: PolicyText): WorkLimit | null {
  const { workLimit } = readPolicy(text);
  return normalizeWorkLimit(workLimit);
}

export const withWorkLimit = (text: PolicyText, limit: WorkLimit | null): string | null =>
  withPolicyKey(text, 'workLimit', normalizeWorkLimit(limit) ?? undefined);
