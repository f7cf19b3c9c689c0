import { messageFrames, transferRecord } from '../../gateway/chats/frames';
import { connectionFrames } from '../../gateway/line/frames';
import { peopleFrames } from '../../gateway/people/frames';
import { byId, fields, number, oneOf, or, type Reader, text } from '../../gateway/readers';
import type { TransferMode } from '../../vocabulary/files/transfers';

const ofTransfer = { transferId: text };
const file = { name: or(text, ''), size: number, mime: or(text, ''), sha256: text };
const mode = or(oneOf<TransferMode>(['relay', 'p2p']), 'relay');

export const transferFrames = {
  'auth-ok': connectionFrames['auth-ok'],
  'friend-list': peopleFrames['friend-list'],
  'dm-history': messageFrames['dm-history'],

  'file-offer-in': fields({ ...ofTransfer, ...file, mode, fromUserId: text }),
  'file-offer-out': fields({ ...ofTransfer, ...file, mode, toUserId: text }),
  'file-session': fields({ ...ofTransfer, roomId: text }),
  'file-closed': fields({ ...ofTransfer, reason: or(text, '') }),
  'file-relay-grant': fields({ ...ofTransfer, url: text, headers: or(byId(text), {}) }),
  /** A file for this account waits on the server. */
  'file-relay-in': fields({ ...ofTransfer, ...file, fromUserId: text, keyEnvelope: text }),
  'file-relay-url': fields({ ...ofTransfer, url: text }),
  'file-delivered': fields(ofTransfer),
  'file-event': fields({ record: transferRecord }),
} satisfies Readonly<Record<string, Reader<object>>>;
