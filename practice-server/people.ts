import type { Frame } from '../src/vocabulary/chat/outbox';
import { IDENTITY_CHANGE_COOLDOWN_MS, MAX_BIO_LEN, MAX_CUSTOM_STATUS_LEN } from '../src/vocabulary/limits';
import type { CustomStatus, Friend, GroupMember, PresenceStatus } from '../src/vocabulary/people/people';
import type { Client, Concern, FrameHandler, Hub } from './hub';
import {
  type Account,
  cardOf,
  findByHandle,
  number,
  readDisplayName,
  selfOf,
  text,
  type World,
} from './world';

export function memberCard(account: Account): GroupMember {
  const { username: _handle, ...card } = cardOf(account);
  return {
    ...card,
    discriminator: account.discriminator,
    status: account.status,
    lastSeen: seenOf(account),
    customStatus: account.customStatus,
  };
}

const seenOf = (account: Account): number | null =>
  account.profile.shareLastSeen === false ? null : account.lastSeen;

const onPhone = (account: Account, hub: Hub): boolean => hub.clientsOf(account.id).some((c) => c.mobile);

const presenceOf = (account: Account, hub: Hub) => ({
  status: account.status,
  lastSeen: seenOf(account),
  mobile: onPhone(account, hub),
  customStatus: account.customStatus,
});

const friendOf = (account: Account, hub: Hub): Friend => ({
  ...cardOf(account),
  ...presenceOf(account, hub),
});

function friendList(me: Account, hub: Hub) {
  const known = (ids: Iterable<string>) =>
    [...ids].flatMap((id) => {
      const account = hub.world.accounts.get(id);
      return account ? [account] : [];
    });
  const incoming = [...hub.world.accounts.values()].filter(
    (a) => a.asked.has(me.id) && !me.blocked.has(a.id),
  );
  return {
    type: 'friend-list',
    friends: known(me.friends).map((a) => friendOf(a, hub)),
    incoming: incoming.map(cardOf),
    outgoing: known(me.asked).map(cardOf),
    blocked: known(me.blocked).map(cardOf),
  };
}

const tellFriendLists = (ids: Iterable<string>, hub: Hub): void =>
  hub.push(ids, (id) => friendList(hub.world.accounts.get(id)!, hub));

/** Friends, and everybody who shares a group or a community with the account. */
export function acquaintances(account: Account, hub: Hub): Set<string> {
  const ids = new Set(account.friends);
  const rooms = [
    ...[...hub.world.groups.values()].map((g) => g.members.map((m) => m.userId)),
    ...[...hub.world.communities.values()].map((c) => [...c.members.keys()]),
  ];
  for (const room of rooms) if (room.includes(account.id)) for (const id of room) ids.add(id);
  ids.delete(account.id);
  return ids;
}

function announcePresence(account: Account, hub: Hub): void {
  hub.push(acquaintances(account, hub), {
    type: 'presence',
    userId: account.id,
    ...presenceOf(account, hub),
  });
}

/** The best presence among the account's devices: an open app in a pocket still counts as away. */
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

const tellSelf = (account: Account, hub: Hub): void =>
  hub.push([account.id], { type: 'self-updated', self: selfOf(account) });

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

export function befriend(a: Account, b: Account): void {
  a.asked.delete(b.id);
  b.asked.delete(a.id);
  a.friends.add(b.id);
  b.friends.add(a.id);
}

/** Ends whatever was between two people, and what their AI tools were allowed. */
function part(a: Account, b: Account, world: World): void {
  for (const [one, two] of [
    [a, b],
    [b, a],
  ] as const) {
    one.friends.delete(two.id);
    one.asked.delete(two.id);
    world.ai.get(one.id)?.permissions.delete(two.id);
  }
}

/** Changes the sender's own record and tells all of the sender's devices. */
const selfChange =
  (change: (account: Account, frame: Frame, hub: Hub) => string | undefined): FrameHandler =>
  (from, frame, hub) => {
    const error = change(from.account, frame, hub);
    if (error) return from.send({ type: 'friend-error', error });
    tellSelf(from.account, hub);
    announcePresence(from.account, hub);
  };

const flag = (name: 'readReceipts' | 'shareLastSeen' | 'aiAllowAll', field: string): FrameHandler =>
  selfChange((account, frame) => {
    account.profile = { ...account.profile, [name]: frame[field] === true };
    return undefined;
  });

const other = (from: Client, frame: Frame, hub: Hub): Account | undefined => {
  const account = hub.world.accounts.get(text(frame, 'userId'));
  return account === from.account ? undefined : account;
};

export const people: Concern = {
  frames: {
    'friend-request'(from, frame, hub) {
      const me = from.account;
      const them = findByHandle(hub.world, text(frame, 'username'));
      const refuse = (error: string) => from.send({ type: 'friend-error', error });
      // Who has blocked the asker can't be told from who does not exist.
      if (!them || them === me || them.blocked.has(me.id)) return refuse('not-found');
      if (me.blocked.has(them.id)) return refuse('you-blocked');
      if (me.friends.has(them.id)) return refuse('already-friends');
      if (me.asked.has(them.id)) return refuse('request-pending');
      if (them.asked.has(me.id)) befriend(me, them);
      else {
        me.asked.add(them.id);
        hub.push([them.id], { type: 'friend-request-in', from: cardOf(me) });
      }
      tellFriendLists([me.id, them.id], hub);
    },
    'friend-respond'(from, frame, hub) {
      const me = from.account;
      const them = other(from, frame, hub);
      if (!them?.asked.has(me.id)) return from.send({ type: 'friend-error', error: 'no-request' });
      if (frame.accept === true) befriend(me, them);
      else them.asked.delete(me.id);
      tellFriendLists([me.id, them.id], hub);
    },
    'friend-remove'(from, frame, hub) {
      const them = other(from, frame, hub);
      if (!them) return;
      part(from.account, them, hub.world);
      tellFriendLists([from.account.id, them.id], hub);
    },
    'block-user'(from, frame, hub) {
      const me = from.account;
      const them = other(from, frame, hub);
      if (!them) return;
      me.blocked.add(them.id);
      part(me, them, hub.world);
      tellFriendLists([me.id, them.id], hub);
    },
    'unblock-user'(from, frame, hub) {
      from.account.blocked.delete(text(frame, 'userId'));
      tellFriendLists([from.account.id], hub);
    },
    'report-user'(from, frame, hub) {
      hub.world.reports.push({
        by: from.account.id,
        userId: text(frame, 'userId'),
        reason: text(frame, 'reason'),
      });
    },
    'profile-request'(from, frame, hub) {
      const them = hub.world.accounts.get(text(frame, 'userId'));
      if (!them) return;
      const known = acquaintances(from.account, hub);
      if (
        them !== from.account &&
        !known.has(them.id) &&
        !them.asked.has(from.account.id) &&
        !from.account.asked.has(them.id)
      )
        return;
      const mutuals = [...from.account.friends].filter((id) => them.friends.has(id));
      from.send({
        type: 'profile-data',
        profile: {
          ...friendOf(them, hub),
          bio: them.profile.bio ?? '',
          createdAt: them.createdAt,
          mutualCount: mutuals.length,
          mutuals: mutuals.map((id) => ({
            userId: id,
            displayName: hub.world.accounts.get(id)?.displayName ?? '',
          })),
          formerHandles: [],
        },
      });
    },
    'set-presence'(from, frame, hub) {
      const was = from.presence;
      from.presence = text(frame, 'status') || 'online';
      if (was === 'busy' || from.presence === 'busy')
        setBusyUntil(from.account, number(frame, 'busyUntil'), hub);
      else settlePresence(from.account, hub);
    },
    'set-custom-status': selfChange((account, frame) => {
      const status = frame.status as Partial<CustomStatus> | null;
      account.customStatus =
        status && typeof status.text === 'string'
          ? {
              text: status.text.slice(0, MAX_CUSTOM_STATUS_LEN),
              expiresAt: typeof status.expiresAt === 'number' ? status.expiresAt : null,
              ...(typeof status.emoji === 'string' ? { emoji: status.emoji } : {}),
            }
          : null;
      return undefined;
    }),
    'profile-update': selfChange((account, frame, hub) => {
      const displayName = readDisplayName(text(frame, 'displayName'));
      const number = text(frame, 'discriminator') || account.discriminator;
      if (!displayName) return 'bad-name';
      if (!/^\d{4}$/.test(number)) return 'bad-number';
      const holder = findByHandle(hub.world, `${displayName}#${number}`);
      if (holder && holder !== account) return 'number-taken';
      if (holder && holder.displayName === displayName) return undefined;
      const changedAt = account.profile.lastIdentityChangeAt ?? Number.NEGATIVE_INFINITY;
      if (hub.world.now() - changedAt < IDENTITY_CHANGE_COOLDOWN_MS) return 'identity-too-soon';
      account.displayName = displayName;
      account.discriminator = number;
      account.profile = { ...account.profile, lastIdentityChangeAt: hub.world.now() };
      return undefined;
    }),
    'set-bio': selfChange((account, frame) => {
      account.profile = { ...account.profile, bio: text(frame, 'bio').slice(0, MAX_BIO_LEN) };
      return undefined;
    }),
    'set-avatar-accent': selfChange((account, frame) => {
      account.profile = { ...account.profile, avatarAccent: text(frame, 'accent') };
      return undefined;
    }),
    'set-read-receipts': flag('readReceipts', 'enabled'),
    'set-share-last-seen': flag('shareLastSeen', 'enabled'),
    'set-ai-allow-all': flag('aiAllowAll', 'on'),
  },
  welcome(client, hub) {
    settlePresence(client.account, hub);
    client.send(friendList(client.account, hub));
  },
  farewell: (client, hub) => settlePresence(client.account, hub),
  tick(hub, _since, now) {
    for (const account of hub.world.accounts.values()) {
      if ((account.profile.busyUntil ?? now) < now) endBusy(account, hub);
    }
  },
};
