import type { Frame } from '../../gateway/contracts';
import type { Socket, SocketOpener } from '../../platform/socket';

/** A server that has nothing but rooms, for tests that bring their own devices. */
export function createFakeRooms(): SocketOpener {
  const inside = new Map<string, { readonly room: string; readonly socket: Socket }>();
  let joined = 0;
  const tell = (ids: readonly string[], frame: Frame) => {
    const text = JSON.stringify(frame);
    queueMicrotask(() => {
      for (const id of ids) inside.get(id)?.socket.onMessage?.(text);
    });
  };

  return () => {
    let self = '';
    let room = '';
    let state: Socket['readyState'] = 'connecting';
    const others = () => [...inside].flatMap(([id, one]) => (id !== self && one.room === room ? [id] : []));
    const socket: Socket = {
      get readyState() {
        return state;
      },
      bufferedAmount: 0,
      send(text) {
        const frame = JSON.parse(text);
        if (frame.type !== 'join') {
          tell([frame.to], { ...frame, from: self });
          return;
        }
        self = `peer ${++joined}`;
        room = frame.room;
        inside.set(self, { room, socket });
        tell([self], { type: 'peers', self, peers: others().map((id) => ({ id })) });
        tell(others(), { type: 'peer-joined', peer: { id: self } });
      },
      close() {
        state = 'closed';
        inside.delete(self);
        tell(others(), { type: 'peer-left', id: self });
      },
      onOpen: null,
      onMessage: null,
      onClose: null,
      onError: null,
    };
    queueMicrotask(() => {
      state = 'open';
      socket.onOpen?.();
    });
    return socket;
  };
}
