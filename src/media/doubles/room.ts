import type { Frame } from '../../gateway/contracts';
import type { Socket, SocketOpener } from '../../platform/socket';

/** A server that has nothing but one room, for tests that bring their own devices. */
export function createFakeRoom(): SocketOpener {
  const inside = new Map<string, Socket>();
  let joined = 0;
  const tell = (id: string | undefined, frame: Frame) => {
    const text = JSON.stringify(frame);
    queueMicrotask(() => id && inside.get(id)?.onMessage?.(text));
  };
  const tellAll = (ids: readonly string[], frame: Frame) => {
    for (const id of ids) tell(id, frame);
  };

  return () => {
    let self: string | null = null;
    let state: Socket['readyState'] = 'connecting';
    const socket: Socket = {
      get readyState() {
        return state;
      },
      bufferedAmount: 0,
      send(text) {
        const frame = JSON.parse(text);
        if (frame.type !== 'join') {
          tell(frame.to, { ...frame, from: self });
          return;
        }
        self = `peer ${++joined}`;
        const others = [...inside.keys()];
        inside.set(self, socket);
        tell(self, { type: 'peers', self, peers: others.map((id) => ({ id })) });
        tellAll(others, { type: 'peer-joined', peer: { id: self } });
      },
      close() {
        state = 'closed';
        if (self) inside.delete(self);
        tellAll([...inside.keys()], { type: 'peer-left', id: self });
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
