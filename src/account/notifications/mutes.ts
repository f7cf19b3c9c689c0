// Which conversations are silenced on this device and until when, in step with the account's other devices.

import type { MuteStore } from '../../gateway/chats/conversationSync';
import { type Clock, systemClock } from '../../platform/clock';
import type { SecureStore } from '../../platform/storage/secureStore';
import { KeptValue } from '../../state/keptValue';
import { createStore } from '../../state/store';
import { createStoreCell } from '../../state/storeCell';
import { jsonObject } from '../../vocabulary/jsonObject';
import { withKey, withoutKey } from '../../vocabulary/maps';

/** When each mute ends, by mute key (see `muteKeyOf`). One that has ended counts as absent. */
type MuteMap = ReadonlyMap<string, number>;
export type MuteScope = 'conversation' | 'community';

/** The latest time that a date can hold. */
export const MUTE_FOREVER = 8_640_000_000_000_000;

export const MUTE_DURATIONS: readonly { readonly label: string; readonly ms: number }[] = [
  { label: 'For 15 minutes', ms: 900_000 },
  { label: 'For 1 hour', ms: 3_600_000 },
  { label: 'For 8 hours', ms: 28_800_000 },
  { label: 'For 24 hours', ms: 86_400_000 },
  { label: 'Until I turn it back on', ms: Number.POSITIVE_INFINITY },
];

export const ALSO_MUTE_CHANNELS_LABEL = 'Also mute all channels';
export const UNMUTE_WITH_CHANNELS_LABEL = 'Unmute community and all channels';
export const CHANNEL_PHONE_NOTICE =
  'On a phone, channels notify you only when someone @mentions you or replies to you.';

const now = () => systemClock.now();

export const muteUntil = (ms: number, at = now()): number => (Number.isFinite(ms) ? at + ms : MUTE_FOREVER);

export const isMuteActive = (mutedUntil: number | null | undefined, at = now()): boolean =>
  typeof mutedUntil === 'number' && mutedUntil > at;

export function muteScopeHint(scope: MuteScope, muted: boolean): string {
  if (scope === 'community') {
    return muted
      ? 'Event reminders are muted. Each channel keeps its own setting.'
      : `Mutes this community’s event reminders. To quiet its chat too, turn on “${ALSO_MUTE_CHANNELS_LABEL}”.`;
  }
  return muted
    ? 'Messages still arrive and still count as unread.'
    : 'No banners while muted. Messages still count as unread.';
}

export const unmuteActionLabel = (scope: MuteScope): string =>
  scope === 'community' ? 'Unmute community' : 'Unmute conversation';

export const muteToggleLabel = (title: string, muted: boolean): string =>
  muted ? `Notification settings for ${title}` : `Mute notifications for ${title}`;

/** Voice channels are never muted with their community. */
export const communityMuteChannelIds = (
  channels: readonly { readonly id: string; readonly kind: string }[],
): string[] => channels.filter((channel) => channel.kind === 'text').map((channel) => channel.id);

type MuteReader = (key: string) => number;

/** Leaves out the channels that are muted for longer already. */
export const channelsToMute = (ids: readonly string[], mutedUntil: MuteReader, until: number): string[] =>
  ids.filter((id) => mutedUntil(id) < until);

export const channelsToUnmute = (ids: readonly string[], mutedUntil: MuteReader, at = now()): string[] =>
  ids.filter((id) => isMuteActive(mutedUntil(id), at));

const NO_MUTES: MuteMap = new Map();

export function parseMutes(text: string | null, at = now()): MuteMap {
  const value = jsonObject(text);
  if (!value || Array.isArray(value)) return NO_MUTES;
  return new Map(
    Object.entries(value).filter(
      (entry): entry is [string, number] =>
        entry[0] !== '' && Number.isFinite(entry[1]) && Number(entry[1]) > at,
    ),
  );
}

export const serializeMutes = (mutes: MuteMap, at = now()): string =>
  JSON.stringify(Object.fromEntries([...mutes].filter(([, until]) => isMuteActive(until, at))));

/** A time in the past removes the mute. */
export const withMute = (mutes: MuteMap, key: string, until: number, at = now()): MuteMap =>
  isMuteActive(until, at) ? withKey(mutes, key, until) : withoutKey(mutes, key);

export const isMutedIn = (mutes: MuteMap, key: string, at = now()): boolean =>
  isMuteActive(mutes.get(key), at);

const sameMutes = (a: MuteMap, b: MuteMap) =>
  a === b || (a.size === b.size && [...a].every(([key, until]) => b.get(key) === until));

/** The mutes of this device, stored across restarts. */
export interface Mutes extends MuteStore {
  /** Reads the stored mutes and applies them. */
  load(): Promise<MuteMap>;
  /** The mutes as stored now, for push messages, which are handled without a screen. */
  stored(): Promise<MuteMap>;
  isMuted(key: string): boolean;
}

export function createMutes(secureStore: SecureStore, clock: Pick<Clock, 'now'>): Mutes {
  const store = createStore(NO_MUTES, sameMutes);
  const kept = new KeptValue(store, createStoreCell(secureStore, 'rozerivu.convMutes.v1'), {
    parse: (text) => parseMutes(text, clock.now()),
    serialize: (mutes) => serializeMutes(mutes, clock.now()),
  });
  return {
    get: store.get,
    subscribe: store.subscribe,
    load: () => kept.load(),
    stored: () => kept.peek(),
    isMuted: (key) => isMutedIn(store.get(), key, clock.now()),
    applyOne: (key, mutedUntil) => kept.change((mutes) => withMute(mutes, key, mutedUntil, clock.now())),
    applyAll(list) {
      const current = list.filter((entry) => isMuteActive(entry.mutedUntil, clock.now()));
      const mutes: MuteMap = new Map(current.map(({ convoId, mutedUntil }) => [convoId, mutedUntil]));
      kept.change(() => mutes);
    },
  };
}
