import type { Call, Client, Concern, Hub } from './hub';

const inCall = (key: string, hub: Hub): string[] => [
  ...new Set([...hub.clients].filter((c) => c.call?.key === key).map((c) => c.account.id)),
];

const tell = (call: Call, hub: Hub): void =>
  hub.push(call.audience(hub), (reader) => call.state(reader, inCall(call.key, hub), hub));

/** The call with this key, while somebody is in it. */
export const runningCall = (key: string, hub: Hub): Call | undefined =>
  [...hub.clients].find((c) => c.call?.key === key)?.call ?? undefined;

/** A device is in one call at a time, so entering one leaves the other. */
export function enterCall(client: Client, call: Call, hub: Hub): void {
  if (client.call?.key === call.key) return;
  leaveCall(client, hub);
  client.call = call;
  tell(call, hub);
}

/** Leaves the call with this key, or whichever the device is in. */
export function leaveCall(client: Client, hub: Hub, key = client.call?.key): void {
  const { call } = client;
  if (!call || call.key !== key) return;
  client.call = null;
  tell(call, hub);
}

export const callRooms: Concern = {
  frames: {},
  welcome(client, hub) {
    const running = new Map([...hub.clients].flatMap(({ call }) => (call ? [[call.key, call]] : [])));
    const me = client.account.id;
    for (const call of running.values()) {
      if ([...call.audience(hub)].includes(me)) client.send(call.state(me, inCall(call.key, hub), hub));
    }
  },
  farewell: (client, hub) => leaveCall(client, hub),
};
