import type { Frame } from '../../src/vocabulary/chat/outbox';
import type { Concern } from '../concern';
import { text } from '../fields';
import type { Hub } from '../hub';
import type { Account } from '../people/accounts';
import { part, type World } from '../world';
import { friendOf } from './chatRecords';

interface Callback {
  readonly fromUserId: string;
  readonly toUserId: string;
  readonly at: number;
  /** The request was sent to a device of the person who should call back. */
  isTold: boolean;
}

/** Requests to be called back. */
const callbacksIn = part((_: World): Callback[] => []);

/** The requests for one person; `fresh` are those sent for the first time. */
function callbackList(me: Account, hub: Hub): Frame {
  const own = callbacksIn(hub.world).filter((r) => r.toUserId === me.id && me.friends.has(r.fromUserId));
  const fresh = own.filter((r) => !r.isTold).map((r) => r.fromUserId);
  for (const callback of own) callback.isTold = true;
  return {
    type: 'callback-requests',
    requests: own.map(({ fromUserId, at }) => ({ fromUserId, at })),
    fresh,
  };
}

const tell = (me: Account, hub: Hub): void => hub.push([me.id], () => callbackList(me, hub));

export function dropCallback(fromUserId: string, me: Account, hub: Hub): void {
  const callbacks = callbacksIn(hub.world);
  const at = callbacks.findIndex((r) => r.fromUserId === fromUserId && r.toUserId === me.id);
  if (at < 0) return;
  callbacks.splice(at, 1);
  tell(me, hub);
}

export const callbacks: Concern = {
  features: { callbackRequests: true },
  frames: {
    'callback-request'(from, frame, hub) {
      const fromUserId = from.account.id;
      const them = friendOf(from.account, text(frame, 'toUserId'), hub.world);
      if (!them) return;
      dropCallback(fromUserId, them, hub);
      callbacksIn(hub.world).push({ fromUserId, toUserId: them.id, at: hub.world.now(), isTold: false });
      tell(them, hub);
      from.send({ type: 'callback-request-sent', toUserId: them.id });
    },
    'callback-dismiss': (from, frame, hub) => dropCallback(text(frame, 'fromUserId'), from.account, hub),
  },
  welcome: (client, hub) => client.send(callbackList(client.account, hub)),
};
