import type { Frame } from '../../gateway/contracts';
import { BROKEN, type Socket } from '../../platform/network/socket';

export interface RoomSocket extends Socket {
  /** Breaks the connection. Unless `isNoticed`, the server learns of it only when the same participant joins again. */
  break(isNoticed: boolean): void;
}

interface Member {
  readonly id: string;
  readonly room: string;
  readonly clientId: string;
  readonly card: object;
  readonly hear: (frame: Frame) => void;
}

/** A server with signaling rooms and nothing else, for tests that bring their own devices. */
export function createFakeRooms(delay: () => Promise<void> = async () => {}): (url: string) => RoomSocket {
  const inside = new Set<Member>();
  let joined = 0;

  return () => {
    let self: Member | null = null;
    let state: Socket['readyState'] = 'connecting';
    let arrival = Promise.resolve();
    const hear = (frame: Frame) => {
      arrival = Promise.all([arrival, delay()]).then(() => {
        if (state === 'open') socket.onMessage?.(JSON.stringify(frame));
      });
    };
    const othersOf = (member: Member) =>
      [...inside].filter((one) => one !== member && one.room === member.room);
    const leave = (member: Member | null, type: string) => {
      if (!member || !inside.delete(member)) return;
      for (const other of othersOf(member)) other.hear({ type, id: member.id });
    };
    const join = ({ room, clientId, name, protocol }: Frame) => {
      // Not in the order of joining: nothing may depend on the order of ids.
      const id = `peer ${String((++joined * 617) % 1000).padStart(3, '0')}`;
      const member = { id, room, clientId, card: { id, name, clientId, protocol }, hear } as Member;
      for (const before of inside) {
        if (clientId !== undefined && before.clientId === clientId) leave(before, 'peer-reconnecting');
      }
      self = member;
      inside.add(member);
      const others = othersOf(member);
      hear({ type: 'peers', self: id, peers: others.map(({ card }) => card) });
      for (const other of others) other.hear({ type: 'peer-joined', peer: member.card });
    };

    const socket: RoomSocket = {
      get readyState() {
        return state;
      },
      bufferedAmount: 0,
      send(text) {
        const frame: Frame = JSON.parse(text);
        if (frame.type === 'ping') hear({ type: 'pong' });
        else if (frame.type === 'join') join(frame);
        else if (self && inside.has(self)) {
          const { to } = frame;
          const relayed: Frame = { ...frame, from: self.id };
          for (const other of othersOf(self)) {
            if (to === undefined || to === other.id) other.hear(relayed);
          }
        }
      },
      close() {
        state = 'closed';
        leave(self, 'peer-left');
      },
      break(isNoticed) {
        if (state === 'closed') return;
        state = 'closed';
        if (isNoticed) leave(self, 'peer-reconnecting');
        socket.onClose?.(BROKEN, '');
      },
      onOpen: null,
      onMessage: null,
      onClose: null,
    };
    queueMicrotask(() => {
      if (state !== 'connecting') return;
      state = 'open';
      socket.onOpen?.();
    });
    return socket;
  };
}
