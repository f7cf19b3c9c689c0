import { messageFrames } from '../../gateway/chats/frames';
import { connectionFrames } from '../../gateway/line/frames';
import {
  fields,
  flag,
  list,
  maybe,
  number,
  oneOf,
  or,
  type ReadBy,
  type Reader,
  text,
} from '../../gateway/readers';
import { knownMediaDirectState } from '../../vocabulary/files/media';

export const directFrames = {
  'auth-ok': connectionFrames['auth-ok'],
  'dm-deleted': messageFrames['dm-deleted'],
  'group-deleted': messageFrames['group-deleted'],
  'channel-deleted': messageFrames['channel-deleted'],

  /** Starts the transfer of an item between two devices: both get this frame, and meet in the room. */
  'media-session': fields({
    roomId: text,
    mediaId: text,
    role: oneOf(['send', 'receive']),
    kind: text,
    mime: or(text, ''),
    bytes: or(number, 0),
    sha256: or(text, ''),
    /** Who sent the item in the conversation. */
    senderId: or(text, ''),
    /** Whether the receiving device belongs to the same account. */
    toOwn: maybe(flag),
    /** Whether the person has asked for the item. */
    requested: maybe(flag),
  }),
  'media-session-end': fields({
    roomId: text,
    mediaId: text,
    reason: or(text, ''),
    retryInMs: maybe(number),
    holderOwn: maybe(flag),
  }),
  'media-direct-state': fields({
    mediaId: text,
    state: knownMediaDirectState,
    delivery: maybe(list(fields({ userId: text, delivered: flag }))),
  }),
} satisfies Readonly<Record<string, Reader<object>>>;

export type DirectSession = ReadBy<(typeof directFrames)['media-session']>;
export type DirectSessionEnd = ReadBy<(typeof directFrames)['media-session-end']>;
export type DirectState = ReadBy<(typeof directFrames)['media-direct-state']>;
