// Rooms in which devices set up direct connections to one another, for calls and for files. A room exists while
// somebody is in it. Everybody who knows its id may enter, unless it belongs to a call with people of its own.
import type { Frame } from '../../src/vocabulary/chat/outbox';
import { MAX_PEERS_PER_ROOM } from '../../src/vocabulary/limits';
import type { Concern } from '../concern';
import { number, text } from '../fields';
import type { Hub } from '../hub';
import { newId } from '../ids';
import type { Line, SocketKind } from '../sockets';
import { part } from '../world';

/** How long a disconnected peer may take to come back. */
const GRACE_MS = 20_000;

interface Peer {
  readonly id: string;
  readonly roomId: string;
  readonly name: string;
  /** Stays the same when a participant reconnects. */
  readonly clientId: string;
  readonly protocol?: number | undefined;
  readonly userId?: string | undefined;
  /** Empty for somebody without an account. */
  readonly sessionId: string;
  readonly line: Line;
  /** When the connection broke. */
  lostAt?: number;
}

const peersOf = part((_: Hub) => new Set<Peer>());

const othersIn = (me: Peer, hub: Hub): Peer[] =>
  [...peersOf(hub)].filter((peer) => peer !== me && peer.roomId === me.roomId && peer.lostAt === undefined);

const tellOthers = (me: Peer, frame: Frame, hub: Hub): void => {
  for (const peer of othersIn(me, hub)) peer.line.send(frame);
};

/** The rooms that somebody is in, or is expected back to. After a restart, the server hears of them one by one. */
export const roomsInUse = part((_: Hub) => new Set<string>());

/** Tells the concerns when a room comes into use or falls empty; to be called whenever a peer has come or gone. */
function followRoom(roomId: string, hub: Hub): void {
  const rooms = roomsInUse(hub);
  const isInUse = [...peersOf(hub)].some((peer) => peer.roomId === roomId);
  if (rooms.has(roomId) === isInUse) return;
  if (isInUse) rooms.add(roomId);
  else rooms.delete(roomId);
  for (const concern of hub.concerns) concern.roomChanged?.(roomId, isInUse, hub);
}

/** Why somebody may not enter a room or stay in it; undefined if they may. */
function refusalOf({ roomId, sessionId }: Pick<Peer, 'roomId' | 'sessionId'>, hub: Hub): string | undefined {
  const session = hub.world.sessions.get(sessionId);
  if (sessionId && !session) return 'session-revoked';
  const isBarred = hub.concerns.some(({ admits }) => admits?.(roomId, session?.accountId, hub) === false);
  return isBarred ? 'not-allowed' : undefined;
}

function remove(peer: Peer, hub: Hub): void {
  peersOf(hub).delete(peer);
  tellOthers(peer, { type: 'peer-left', id: peer.id }, hub);
  followRoom(peer.roomId, hub);
}

const cardOf = ({ id, name, clientId, protocol, userId }: Peer) => ({ id, name, clientId, protocol, userId });

/** Frames passed on only to the peer that they name in `to`. */
const ADDRESSED: ReadonlySet<string> = new Set([
  'offer',
  'answer',
  'ice',
  'control-request',
  'control-grant',
  'control-deny',
  'control-revoke',
]);
/** Frames passed on to everybody else in the room. */
const ROOM_WIDE: ReadonlySet<string> = new Set(['state', 'chat', 'typing', 'reaction', 'hand']);

function relay(me: Peer, { to, ...frame }: Frame, hub: Hub): void {
  const relayed = { ...frame, from: me.id, name: me.name, ts: hub.world.now() };
  if (ROOM_WIDE.has(frame.type)) tellOthers(me, relayed, hub);
  else if (ADDRESSED.has(frame.type)) {
    othersIn(me, hub)
      .find(({ id }) => id === to)
      ?.line.send(relayed);
  }
}

const serveRoom: SocketKind = (line, hub) => {
  const peers = peersOf(hub);
  let me: Peer | null = null;

  const leave = (isLost: boolean) => {
    if (!me || !peers.has(me)) return;
    if (isLost) {
      me.lostAt = hub.world.now();
      tellOthers(me, { type: 'peer-reconnecting', id: me.id }, hub);
    } else remove(me, hub);
  };

  const join = (frame: Frame) => {
    leave(false);
    const [roomId, sessionId] = [text(frame, 'room'), text(frame, 'sessionId')];
    const reason = refusalOf({ roomId, sessionId }, hub);
    if (reason) return line.send({ type: 'rejected', reason });
    const peer: Peer = {
      id: newId(),
      roomId,
      sessionId,
      name: text(frame, 'name'),
      clientId: text(frame, 'clientId'),
      protocol: number(frame, 'protocol'),
      userId: hub.world.sessions.get(sessionId)?.accountId,
      line,
    };
    // The device's previous connection may be dead without the server knowing. The others drop it first, so that nobody
    // is ever listed twice.
    for (const before of peers) {
      // Everybody in the room knows the device's id. A device may have joined before it knew its session.
      const isBack =
        before.clientId === peer.clientId && (before.userId === undefined || before.userId === peer.userId);
      if (before.roomId !== peer.roomId || !(isBack || (sessionId && before.sessionId === sessionId)))
        continue;
      peers.delete(before);
      if (!isBack) tellOthers(before, { type: 'peer-left', id: before.id }, hub);
      else if (before.lostAt === undefined) {
        tellOthers(before, { type: 'peer-reconnecting', id: before.id }, hub);
      }
      // After an outage, the join on a connection that was given up may arrive last. The device is on the other one, and
      // joins again once that is closed.
      before.line.close();
    }
    const others = othersIn(peer, hub);
    if (others.length >= MAX_PEERS_PER_ROOM) return line.send({ type: 'rejected', reason: 'full' });
    me = peer;
    peers.add(peer);
    line.send({ type: 'peers', self: peer.id, peers: others.map(cardOf) });
    tellOthers(peer, { type: 'peer-joined', peer: cardOf(peer) }, hub);
    followRoom(peer.roomId, hub);
  };

  return {
    receive(frame) {
      if (frame.type === 'ping') line.send({ type: 'pong' });
      else if (frame.type === 'join') join(frame);
      else if (me && peers.has(me)) relay(me, frame, hub);
    },
    closed: leave,
  };
};

export const signalling: Concern = {
  sockets: { join: serveRoom },
  tick(hub, _since, now) {
    for (const peer of peersOf(hub)) {
      const reason = refusalOf(peer, hub);
      if (reason) peer.line.send({ type: 'rejected', reason });
      if (reason || now - (peer.lostAt ?? now) >= GRACE_MS) remove(peer, hub);
    }
  },
};
