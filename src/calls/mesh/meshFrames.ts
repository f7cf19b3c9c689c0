import { anything, fields, flag, maybe, number, or, text, truth } from '../../gateway/readers';
import { frameReader, roomFrames } from '../../media/rooms/roomFrames';

const fromPeer = { from: text, name: or(text, '') };

export const readMeshFrame = frameReader({
  ...roomFrames,
  'peer-reconnecting': fields({ id: text }),
  state: fields({
    from: text,
    videoOn: flag,
    micOn: flag,
    cameraOn: or<boolean | null>(truth, null),
    sharing: or(anything, null),
  }),
  chat: fields({ ...fromPeer, text, ts: or(number, 0) }),
  typing: fields({ ...fromPeer, isTyping: flag }),
  reaction: fields({ ...fromPeer, emoji: text }),
  hand: fields({ ...fromPeer, up: flag }),
  'control-request': fields(fromPeer),
  'control-grant': fields(fromPeer),
  'control-revoke': fields(fromPeer),
  'control-deny': fields({ ...fromPeer, reason: maybe(anything) }),
});

export type MeshFrame = NonNullable<ReturnType<typeof readMeshFrame>>;
