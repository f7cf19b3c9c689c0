// Frames for the connection itself. Synchronisers may handle some of them too.

import type { IceServer } from '../contracts';
import { secretThreads, selfUser } from '../people/frames';
import { either, fields, list, maybe, number, or, type ReadBy, record, text } from '../readers';
import { readFeatures } from './features';

const iceServer = record<IceServer>({
  urls: either(text, list(text)),
  username: maybe(text),
  credential: maybe(text),
});

export const connectionFrames = {
  'auth-ok': fields({
    self: selfUser,
    sessionId: maybe(text),
    deviceKeyId: maybe(text),
    /** A device of the secret chats signs this to identify itself on this connection. */
    secretNonce: maybe(text),
    features: readFeatures,
  }),
  'auth-failed': fields({ reason: or(text, ''), minVersion: or(text, '') }),
  rejected: fields({ reason: or(text, '') }),
  'session-token': fields({ token: text }),
  'features-update': fields({
    features: readFeatures,
    secretNonce: maybe(text),
    secretThreads: maybe(secretThreads),
  }),
  'self-updated': fields({ self: selfUser }),
  'update-available': fields({ version: or(text, '') }),
  'turn-credentials': fields({ iceServers: or(list(iceServer), []), ttlSec: or(number, 0) }),
};

/** The fields of each frame type. */
export type ConnectionFrames = {
  readonly [T in keyof typeof connectionFrames]: ReadBy<(typeof connectionFrames)[T]>;
};

export type ConnectionFrame = {
  readonly [T in keyof ConnectionFrames]: { readonly type: T } & ConnectionFrames[T];
}[keyof ConnectionFrames];
