// Everything that the server says to this app: the one place where frames are checked. Who handles them may
// trust their fields.

import { callFrames } from '../../calls/frames';
import { timeFrames } from '../../time/frames';
import type { Frame, IceServer } from '../contracts';
import { readFeatures } from '../line/features';
import { aiFrames } from './ai';
import { communityFrames } from './communities';
import { messageFrames } from './messages';
import { peopleFrames, selfUser } from './people';
import { either, fields, list, maybe, number, or, type ReadBy, type Reader, record, text } from './readers';

const iceServer = record<IceServer>({
  urls: either(text, list(text)),
  username: maybe(text),
  credential: maybe(text),
});

const SERVER_FRAMES = {
  'auth-ok': fields({ self: selfUser, sessionId: maybe(text), features: readFeatures }),
  'auth-failed': fields({ reason: or(text, ''), minVersion: or(text, '') }),
  rejected: fields({ reason: or(text, '') }),
  'session-token': fields({ token: text }),
  'features-update': fields({ features: readFeatures }),
  'self-updated': fields({ self: selfUser }),
  'update-available': fields({ version: or(text, '') }),
  'turn-credentials': fields({ iceServers: or(list(iceServer), []), ttlSec: or(number, 0) }),
  ...peopleFrames,
  ...messageFrames,
  ...callFrames,
  ...communityFrames,
  ...timeFrames,
  ...aiFrames,
};

/** What a frame of each type holds. */
export type ServerFrames = {
  readonly [T in keyof typeof SERVER_FRAMES]: ReadBy<(typeof SERVER_FRAMES)[T]>;
};

type KnownFrame = {
  readonly [T in keyof ServerFrames]: { readonly type: T } & ServerFrames[T];
}[keyof ServerFrames];

const readers: ReadonlyMap<string, Reader<object>> = new Map(Object.entries(SERVER_FRAMES));

/** The frame as it may be used; null when it can't be. A type that is not known here stays as it came. */
export function readFrame(frame: Frame): (Frame & KnownFrame) | null {
  const reader = readers.get(frame.type);
  return ((reader ? reader(frame) : frame) ?? null) as (Frame & KnownFrame) | null;
}
