import type { Frame } from '../../src/vocabulary/chat/outbox';
import type { Concern } from '../concern';
import { text } from '../fields';
import type { Client, Hub } from '../hub';
import { type Account, cardOf, findByHandle } from './accounts';
import { friendView } from './presence';
import { pushNews } from './pushMessages';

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
    friends: known(me.friends).map((a) => friendView(a, me, hub)),
    incoming: incoming.map(cardOf),
    outgoing: known(me.asked).map(cardOf),
    blocked: known(me.blocked).map(cardOf),
  };
}

export const tellFriendLists = (ids: Iterable<string>, hub: Hub): void =>
  hub.push(ids, (id) => friendList(hub.world.accounts.get(id)!, hub));

export function befriend(a: Account, b: Account): void {
  a.asked.delete(b.id);
  b.asked.delete(a.id);
  a.friends.add(b.id);
  b.friends.add(a.id);
}

/** Ends the friendship between two people, and any request. */
function separate(a: Account, b: Account, hub: Hub): void {
  for (const [one, two] of [
    [a, b],
    [b, a],
  ] as const) {
    one.friends.delete(two.id);
    one.asked.delete(two.id);
  }
  for (const { parted } of hub.concerns) parted?.(a, b);
}

const other = (from: Client, frame: Frame, hub: Hub): Account | undefined => {
  const account = hub.world.accounts.get(text(frame, 'userId'));
  return account === from.account ? undefined : account;
};

export const friends: Concern = {
  frames: {
    'friend-request'(from, frame, hub) {
      const me = from.account;
      const them = findByHandle(hub.world, text(frame, 'username'));
      const refuse = (error: string) => from.send({ type: 'friend-error', error });
      // A person who has blocked the sender looks like one who doesn't exist.
      if (!them || them === me || them.blocked.has(me.id)) return refuse('not-found');
      if (me.blocked.has(them.id)) return refuse('you-blocked');
      if (me.friends.has(them.id)) return refuse('already-friends');
      if (me.asked.has(them.id)) return refuse('request-pending');
      if (them.asked.has(me.id)) befriend(me, them);
      else {
        me.asked.add(them.id);
        hub.push([them.id], { type: 'friend-request-in', from: cardOf(me) });
        const news = { tag: 'friends', title: me.displayName, body: 'Sent you a friend request' };
        pushNews(them.id, news, hub);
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
      separate(from.account, them, hub);
      tellFriendLists([from.account.id, them.id], hub);
    },
    'block-user'(from, frame, hub) {
      const me = from.account;
      const them = other(from, frame, hub);
      if (!them) return;
      me.blocked.add(them.id);
      separate(me, them, hub);
      tellFriendLists([me.id, them.id], hub);
    },
    'unblock-user'(from, frame, hub) {
      from.account.blocked.delete(text(frame, 'userId'));
      tellFriendLists([from.account.id], hub);
    },
  },
  welcome: (client, hub) => client.send(friendList(client.account, hub)),
  renewed: ({ id, friends: own }, hub) => tellFriendLists([id, ...own], hub),
};
