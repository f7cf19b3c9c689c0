import type { Friend, GroupMember, PresenceStatus } from '../../src/vocabulary/people/people';
import type { Concern } from '../concern';
import { number, text } from '../fields';
import type { Hub } from '../hub';
import { type Account, bothShare, cardOf, selfOf } from './accounts';

/** A person as a member of a group or community: as `reader` may see them, or without one for the stored record. */
export function memberCard(account: Account, reader?: Account): GroupMember {
  const { username: _handle, ...card } = cardOf(account);
  return {
    ...card,
    discriminator: account.discriminator,
    status: account.status,
    lastSeen: seenOf(account, reader),
    customStatus: account.customStatus,
  };
}

const seenOf = (account: Account, reader: Account | undefined): number | null =>
  bothShare('shareLastSeen', account, reader) ? account.lastSeen : null;

const onPhone = (account: Account, hub: Hub): boolean => hub.clientsOf(account.id).some((c) => c.mobile);

const presenceOf = (account: Account, reader: Account | undefined, hub: Hub) => ({
  status: account.status,
  lastSeen: seenOf(account, reader),
  mobile: onPhone(account, hub),
  customStatus: account.customStatus,
});

export const friendView = (account: Account, reader: Account, hub: Hub): Friend => ({
  ...cardOf(account),
  ...presenceOf(account, reader, hub),
});

/** Friends, and everybody whom the person meets in groups and communities. */
export function acquaintances(account: Account, hub: Hub): Set<string> {
  const met = hub.concerns.flatMap((concern) => [...(concern.companionsOf?.(account, hub) ?? [])]);
  const ids = new Set([...account.friends, ...met]);
  ids.delete(account.id);
  return ids;
}

export function announcePresence(account: Account, hub: Hub): void {
  hub.push(acquaintances(account, hub), (reader) => ({
    type: 'presence',
    userId: account.id,
    ...presenceOf(account, hub.world.accounts.get(reader), hub),
  }));
}

/** Derives the account's presence from its devices; an app in the background still counts as away. */
function settlePresence(account: Account, hub: Hub): void {
  const told = hub.clientsOf(account.id).map((c) => c.presence);
  const status: PresenceStatus = told.includes('busy')
    ? 'busy'
    : told.includes('online')
      ? 'online'
      : told.length
        ? 'away'
        : 'offline';
  if (status === 'offline') account.lastSeen = hub.world.now();
  if (status === account.status && status !== 'offline') return;
  account.status = status;
  announcePresence(account, hub);
}

export const tellSelf = (account: Account, hub: Hub): void =>
  hub.push([account.id], { type: 'self-updated', self: selfOf(account) });

/** Sends a changed name, picture or privacy setting to everybody who sees the person. */
export function announceCard(account: Account, hub: Hub): void {
  announcePresence(account, hub);
  for (const { renewed } of hub.concerns) renewed?.(account, hub);
}

/** Sets all devices of the account to one presence. */
export function setPresence(account: Account, presence: PresenceStatus, hub: Hub): void {
  for (const client of hub.clientsOf(account.id)) client.presence = presence;
  setBusyUntil(account, undefined, hub);
}

/** Busy pauses the account's notifications, for a while or until the person says otherwise. */
function setBusyUntil(account: Account, busyUntil: number | undefined, hub: Hub): void {
  const { busyUntil: _old, ...profile } = account.profile;
  account.profile = busyUntil ? { ...profile, busyUntil } : profile;
  settlePresence(account, hub);
  tellSelf(account, hub);
}

function endBusy(account: Account, hub: Hub): void {
  for (const client of hub.clientsOf(account.id)) if (client.presence === 'busy') client.presence = 'online';
  setBusyUntil(account, undefined, hub);
}

export const presence: Concern = {
  frames: {
    'set-presence'(from, frame, hub) {
      const was = from.presence;
      from.presence = text(frame, 'status') || 'online';
      from.transfers = frame.transfers === true;
      if (was === 'busy' || from.presence === 'busy')
        setBusyUntil(from.account, number(frame, 'busyUntil'), hub);
      else settlePresence(from.account, hub);
    },
  },
  welcome: (client, hub) => settlePresence(client.account, hub),
  farewell: (client, hub) => settlePresence(client.account, hub),
  tick(hub, _since, now) {
    for (const account of hub.world.accounts.values()) {
      if ((account.profile.busyUntil ?? now) < now) endBusy(account, hub);
    }
  },
};
