// What the server's rooms say, whoever meets there.
import type { Frame } from '../../gateway/contracts';
import { anyFields, fields, list, maybe, number, or, type ReadBy, text } from '../../gateway/readers';

const member = fields({
  id: text,
  name: or(text, ''),
  /** The same for all connections of one participant. */
  clientId: maybe(text),
  protocol: maybe(number),
  userId: maybe(text),
});

const readers = {
  peers: fields({ self: text, peers: list(member) }),
  'peer-joined': fields({ peer: member }),
  'peer-left': fields({ id: text }),
  rejected: fields({ reason: or(text, '') }),
  offer: fields({ from: text, sdp: anyFields }),
  answer: fields({ from: text, sdp: anyFields }),
  ice: fields({ from: text, candidate: anyFields }),
};

type Readers = typeof readers;
export type RoomFrame = { [T in keyof Readers]: { readonly type: T } & ReadBy<Readers[T]> }[keyof Readers];

/** Null for what is of no use, or not for everybody. */
export function readRoomFrame(frame: Frame): RoomFrame | null {
  const reader = Object.hasOwn(readers, frame.type) ? readers[frame.type as keyof Readers] : undefined;
  return (reader?.(frame) as RoomFrame | undefined) ?? null;
}
