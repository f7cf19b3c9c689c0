import type { Frame } from '../src/vocabulary/chat/outbox';
import { text } from './fields';
import type { Client } from './hub';
import { selfOf } from './people/accounts';
import { findSession } from './people/sessions';
import type { SocketKind } from './sockets';

/** Signs a device in and passes its frames to the concerns that handle them. */
export const gateway: SocketKind = (line, hub) => {
  const { concerns, mischief } = hub;
  let client: Client | null = null;

  const leave = () => {
    const left = client;
    client = null;
    if (!left || !hub.clients.delete(left)) return;
    for (const concern of concerns) concern.farewell?.(left, hub);
  };

  const hello = (frame: Frame) => {
    if (
      mischief.minVersion &&
      text(frame, 'appVersion').localeCompare(mischief.minVersion, 'en', { numeric: true }) < 0
    ) {
      return line.send({ type: 'auth-failed', reason: 'update-required', minVersion: mischief.minVersion });
    }
    // Also refuses devices that have not signed in, which say hello without a token.
    const session = findSession(hub.world, frame.sessionToken);
    const account = session && hub.world.accounts.get(session.accountId);
    if (!session || !account) return line.send({ type: 'auth-failed', reason: 'unknown-session' });
    leave();
    session.platform = text(frame, 'platform') || session.platform;
    session.label = text(frame, 'deviceLabel') || session.label;
    session.lastUsed = hub.world.now();
    client = {
      account,
      session,
      presence: text(frame, 'presence') || 'online',
      mobile: session.platform === 'android',
      send: line.send,
      close() {
        leave();
        line.close();
      },
    };
    hub.clients.add(client);
    const greeted = client;
    line.send({
      ...Object.assign({}, ...concerns.map((concern) => concern.greet?.(greeted, frame, hub))),
      type: 'auth-ok',
      self: selfOf(account),
      sessionId: session.id,
      ...(session.deviceKey ? { deviceKeyId: session.deviceKey.keyId } : {}),
      features: Object.assign({}, ...concerns.map((c) => c.features), mischief.features),
    });
    // The order of the concerns matters: the app checks the conversation list against the lists before it.
    for (const concern of concerns) concern.welcome?.(client, hub);
    // A device has one connection. After a change of network it can't close the last one, which looks open for long.
    for (const other of hub.clients) if (other.session === session && other !== greeted) other.close();
  };

  return {
    receive(frame) {
      if (frame.type === 'ping') return line.send({ type: 'pong' });
      if (frame.type === 'hello') return hello(frame);
      if (!client || !hub.world.sessions.has(client.session.id)) return;
      const handling = concerns.filter(({ frames = {} }) => Object.hasOwn(frames, frame.type));
      for (const { frames } of handling) frames?.[frame.type]?.(client, frame, hub);
      if (handling.length === 0) console.warn(`No concern handles frames of type ${frame.type}`);
    },
    closed: leave,
  };
};
