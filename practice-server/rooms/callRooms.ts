import type { Frame } from '../../src/vocabulary/chat/outbox';
import type { Concern } from '../concern';
import type { Client, Hub } from '../hub';
import type { Account } from '../people/accounts';
import { part } from '../world';

/** A running call. Two devices are in the same one when their keys are equal. */
export interface Call {
  readonly key: string;
  readonly roomId: string;
  /** The people who are told who is in the call. */
  audience(hub: Hub): Iterable<string>;
  state(readerId: string, participantIds: readonly string[], hub: Hub): Frame;
}

const calls = new WeakMap<Client, Call>();

/** The call this device is in. */
export const callOf = (client: Client): Call | undefined => calls.get(client);

const inCall = (key: string, hub: Hub): string[] => [
  ...new Set([...hub.clients].filter((c) => callOf(c)?.key === key).map((c) => c.account.id)),
];

const tell = (call: Call, hub: Hub): void =>
  hub.push(call.audience(hub), (reader) => call.state(reader, inCall(call.key, hub), hub));

const runningCalls = (hub: Hub): Map<string, Call> =>
  new Map([...hub.clients].flatMap((client) => callOf(client) ?? []).map((call) => [call.key, call]));

/** The call with this key, while somebody is in it. */
export const runningCall = (key: string, hub: Hub): Call | undefined => runningCalls(hub).get(key);

/** How long a disconnected person still counts as being in the call, which goes on without the server. */
const BACK_BY_MS = 120_000;

/** By call key, when the person was disconnected during that call. */
const cutOffFrom = part((_: Account) => new Map<string, number>());

/** Whether a new call begins when this person joins. */
export function isNewCall(key: string, { account }: Pick<Client, 'account'>, hub: Hub): boolean {
  const cutOffAt = cutOffFrom(account).get(key) ?? Number.NEGATIVE_INFINITY;
  return !runningCall(key, hub) && hub.world.now() - cutOffAt > BACK_BY_MS;
}

/** A device is in one call at a time, so entering one leaves the other. */
export function enterCall(client: Client, call: Call, hub: Hub): void {
  if (callOf(client)?.key === call.key) return;
  leaveCall(client, hub);
  cutOffFrom(client.account).delete(call.key);
  calls.set(client, call);
  tell(call, hub);
}

/** Leaves the call with this key, or whichever the device is in. */
export function leaveCall(client: Client, hub: Hub, key = callOf(client)?.key): void {
  const call = callOf(client);
  if (!call || call.key !== key) return;
  calls.delete(client);
  tell(call, hub);
}

export const callRooms: Concern = {
  frames: {
    'turn-request': (from) => from.send({ type: 'turn-credentials', iceServers: [], ttlSec: 0 }),
  },
  welcome(client, hub) {
    const me = client.account.id;
    for (const call of runningCalls(hub).values()) {
      if ([...call.audience(hub)].includes(me)) client.send(call.state(me, inCall(call.key, hub), hub));
    }
  },
  farewell(client, hub) {
    const call = callOf(client);
    if (call) cutOffFrom(client.account).set(call.key, hub.world.now());
    leaveCall(client, hub);
  },
};
