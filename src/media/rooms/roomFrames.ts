// What the server's rooms say, whoever meets there.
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
export type FrameBy<R extends Readers> = { [T in keyof R]: { readonly type: T } & ReadBy<R[T]> }[keyof R];

/** The reader gives null for what is of no use, or not for those who meet with these frames. */
export const frameReader =
  <R extends Readers>(readers: R) =>
  (frame: Frame): FrameBy<R> | null => {
    const reader = Object.hasOwn(readers, frame.type) ? readers[frame.type] : undefined;
    return (reader?.(frame) as FrameBy<R> | undefined) ?? null;
  };

export const readRoomFrame = frameReader(roomFrames);
