// Frames of the server's signaling rooms, which calls and direct transfers share.
import type { Frame } from '../../gateway/contracts';
import {
  anyFields,
  fields,
  list,
  maybe,
  number,
  or,
  type ReadBy,
  type Reader,
  text,
} from '../../gateway/readers';

const member = fields({
  id: text,
  name: or(text, ''),
  /** The same for all connections of one participant. */
  clientId: maybe(text),
  protocol: maybe(number),
  userId: maybe(text),
});

export type RoomMember = ReadBy<typeof member>;

export const roomFrames = {
  peers: fields({ self: text, peers: list(member) }),
  'peer-joined': fields({ peer: member }),
  'peer-left': fields({ id: text }),
  rejected: fields({ reason: or(text, '') }),
  offer: fields({ from: text, sdp: anyFields }),
  answer: fields({ from: text, sdp: anyFields }),
  ice: fields({ from: text, candidate: anyFields }),
};

type Readers = Readonly<Record<string, Reader<unknown>>>;
type FrameBy<R extends Readers> = { [T in keyof R]: { readonly type: T } & ReadBy<R[T]> }[keyof R];

/** Gives a function that checks a received frame: null for an invalid one, or one of a type that isn't in `readers`. */
export const frameReader =
  <R extends Readers>(readers: R) =>
  (frame: Frame): FrameBy<R> | null => {
    const reader = Object.hasOwn(readers, frame.type) ? readers[frame.type] : undefined;
    return (reader?.(frame) as FrameBy<R> | undefined) ?? null;
  };

export const readRoomFrame = frameReader(roomFrames);
