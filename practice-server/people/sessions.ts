import type { Concern } from '../concern';
import { text } from '../fields';
import type { Client, Hub } from '../hub';
import { newId, newToken } from '../ids';
import type { World } from '../world';

/** The public half of a device's key pair for media. */
export interface DeviceKey {
  readonly keyId: string;
  readonly pub: string;
  readonly at: number;
}

export interface Session {
  readonly id: string;
  token: string;
  /** A rotated token that the device has not confirmed yet. */
  nextToken?: string;
  readonly accountId: string;
  label: string;
  platform: string;
  readonly createdAt: number;
  lastUsed: number;
  /** The device's push token, and the key that encrypts its notifications. */
  push?: { readonly token: string; readonly notifKey?: string };
  deviceKey?: DeviceKey;
}

export function openSession(
  world: World,
  accountId: string,
  label = 'Device',
  platform = 'android',
): Session {
  const at = world.now();
  const session = { id: newId(), token: newToken(), accountId, label, platform, createdAt: at, lastUsed: at };
  world.sessions.set(session.id, session);
  return session;
}

export function findSession(world: World, token: unknown): Session | undefined {
  if (typeof token !== 'string' || !token) return undefined;
  return [...world.sessions.values()].find((s) => s.token === token || s.nextToken === token);
}

export const sessionsOf = (accountId: string, hub: Hub): Session[] =>
  [...hub.world.sessions.values()].filter((s) => s.accountId === accountId);

function sessionList(client: Client, hub: Hub) {
  const online = new Set([...hub.clients].map((c) => c.session.id));
  return {
    type: 'sessions',
    sessions: sessionsOf(client.account.id, hub).map((session) => {
      const { id, label, platform, lastUsed, createdAt, deviceKey } = session;
      return {
        id,
        label,
        platform,
        current: id === client.session.id,
        online: online.has(id),
        lastUsed,
        createdAt,
        ...(deviceKey ? { mediaKeysAt: deviceKey.at } : {}),
      };
    }),
  };
}

/** Keeps an open list of devices up to date. */
function tellSessions(accountId: string, hub: Hub): void {
  for (const client of hub.clientsOf(accountId)) client.send(sessionList(client, hub));
}

/** Ends a session for good: its device is told, and its token opens nothing any more. */
export function revoke(sessionId: string, hub: Hub): void {
  hub.world.sessions.delete(sessionId);
  for (const client of hub.clients) {
    if (client.session.id !== sessionId) continue;
    client.send({ type: 'rejected', reason: 'session-revoked' });
    client.close();
  }
}

/** Offers a device a fresh token; the old one opens the session until the device confirms. */
export function rotateToken(client: Client): void {
  client.session.nextToken = newToken();
  client.send({ type: 'session-token', token: client.session.nextToken });
}

export const sessions: Concern = {
  frames: {
    'sessions-req': (from, _frame, hub) => from.send(sessionList(from, hub)),
    'session-revoke'(from, frame, hub) {
      const session = hub.world.sessions.get(text(frame, 'sessionId'));
      if (session?.accountId !== from.account.id) return;
      revoke(session.id, hub);
      tellSessions(from.account.id, hub);
    },
    'session-revoke-others'(from, _frame, hub) {
      for (const { id } of sessionsOf(from.account.id, hub)) if (id !== from.session.id) revoke(id, hub);
      for (const { signedOutElsewhere } of hub.concerns) signedOutElsewhere?.(from.account, hub);
      tellSessions(from.account.id, hub);
    },
    'session-token-ack'(from) {
      if (!from.session.nextToken) return;
      from.session.token = from.session.nextToken;
      delete from.session.nextToken;
    },
    'push-register'(from, frame) {
      const [token, notifKey] = [text(frame, 'token'), text(frame, 'notifKey')];
      if (token) from.session.push = { token, ...(notifKey ? { notifKey } : {}) };
    },
    'push-unregister'(from) {
      delete from.session.push;
    },
  },
  welcome: ({ account }, hub) => tellSessions(account.id, hub),
  farewell: ({ account }, hub) => tellSessions(account.id, hub),
};
