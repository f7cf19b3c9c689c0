import type { WebSocket } from 'ws';
import type { ServerFeatures } from '../src/gateway/contracts';
import type { Frame } from '../src/vocabulary/chat/outbox';
import type { Client, Concern, Hub } from './hub';
import type { Mischief } from './mischief';
import { findSession, selfOf, text } from './world';

const FEATURES: ServerFeatures = {
  aiDms: true,
  aiReach: true,
  aiSettings: true,
  callbackRequests: true,
  chatSendNonce: true,
  forwarding: true,
  jumpToMessage: true,
  longMessages: true,
  search: true,
};

/** Serves one socket from its first frame to its end. */
export function serveSocket(
  socket: WebSocket,
  hub: Hub,
  concerns: readonly Concern[],
  mischief: Mischief,
): void {
  let client: Client | null = null;

  const leave = () => {
    const left = client;
    client = null;
    if (!left || !hub.clients.delete(left)) return;
    for (const concern of concerns) concern.farewell?.(left, hub);
  };

  const send = (frame: Frame) => {
    if (mischief.swallows(frame)) return;
    const write = () => socket.readyState === socket.OPEN && socket.send(JSON.stringify(frame));
    const delay = mischief.delayOf(frame);
    if (delay) setTimeout(write, delay);
    else write();
  };

  const hello = (frame: Frame) => {
    if (
      mischief.minVersion &&
      text(frame, 'appVersion').localeCompare(mischief.minVersion, 'en', { numeric: true }) < 0
    ) {
      return send({ type: 'auth-failed', reason: 'update-required', minVersion: mischief.minVersion });
    }
    // A device that has not signed in says hello without a token and just stays connected.
    if (!frame.sessionToken) return;
    const session = findSession(hub.world, frame.sessionToken);
    const account = session && hub.world.accounts.get(session.accountId);
    if (!session || !account) return send({ type: 'auth-failed', reason: 'unknown-session' });
    leave();
    session.platform = text(frame, 'platform') || session.platform;
    session.label = text(frame, 'deviceLabel') || session.label;
    session.lastUsed = hub.world.now();
    client = {
      account,
      session,
      presence: text(frame, 'presence') || 'online',
      mobile: session.platform === 'android',
      call: null,
      send,
      close: () => socket.close(),
    };
    hub.clients.add(client);
    send({
      type: 'auth-ok',
      self: selfOf(account),
      sessionId: session.id,
      features: { ...FEATURES, ...mischief.features },
    });
    // The order of the concerns counts: the conversation list prunes by the lists before it.
    for (const concern of concerns) concern.welcome?.(client, hub);
  };

  const handle = (frame: Frame) => {
    if (frame.type === 'ping') return send({ type: 'pong' });
    if (frame.type === 'hello') return hello(frame);
    if (!client || !hub.world.sessions.has(client.session.id)) return;
    if (frame.type === 'turn-request') return send({ type: 'turn-credentials', iceServers: [], ttlSec: 0 });
    const answer = mischief.answerTo(frame);
    if (answer) return send(answer);
    for (const { frames } of concerns) {
      if (Object.hasOwn(frames, frame.type)) frames[frame.type]?.(client, frame, hub);
    }
  };

  socket.on('message', (data) => {
    const frame = readFrame(String(data));
    if (!frame || mischief.ignores(frame)) return;
    try {
      handle(frame);
    } catch (error) {
      console.error(`A frame of type ${frame.type} failed:`, error);
    }
  });
  // A frame that breaks the protocol closes its socket, and nothing else.
  socket.on('error', () => socket.terminate());
  socket.on('close', leave);
}

function readFrame(data: string): Frame | null {
  try {
    const value: unknown = JSON.parse(data);
    return value && typeof value === 'object' && typeof (value as Frame).type === 'string'
      ? (value as Frame)
      : null;
  } catch {
    return null;
  }
}
