// The stored form of the messages that wait to be sent. It may have been damaged, so each message is put together anew
// from its valid parts.
import {
  SECRET_AUDIENCE_MAX,
  SECRET_CT_V2_B64_MAX,
  SECRET_HEADER_V2_B64_MAX,
  SECRET_HK_ID_B64_LEN,
  SECRET_HK_WRAP_B64_LEN,
  SECRET_HK_WRAPS_SEND_MAX,
  SECRET_MSG_WRAP_B64_LEN,
  SECRET_SDID_B64_LEN,
  SECRET_SIG_B64_LEN,
  SECRET_USER_ID_MAX,
  SECRET_UUID_B64_LEN,
} from '../../e2e/limits';
import { isObject } from '../../vocabulary/jsonObject';
import { MAX_LONG_TEXT_LEN } from '../../vocabulary/limits';
import { utf8ByteLength } from '../../vocabulary/text';
import type { SecretPendingEdit } from './editing';
import type { SecretPendingSend, SecretSendFrame, SendExtra } from './messageState';

/** Just below the most that the file for this record may hold. */
const MAX_RECORD_BYTES = 4_000_000;
const NONCE_MAX = 64;
const REASON_MAX = 200;
const ID_MAX = 200;

type Entry = Omit<SecretPendingSend, 'refusals' | 'losses'>;

export interface SecretOutboxRecord {
  readonly v: 1;
  readonly userId: string;
  readonly entries: readonly Entry[];
  readonly edits?: readonly SecretPendingEdit[];
}

export function serializeSecretOutbox(
  userId: string,
  pending: readonly SecretPendingSend[],
  edits: readonly SecretPendingEdit[] = [],
): SecretOutboxRecord | null {
  const all = pending
    .filter(({ text, allow }) => text !== '' || allow !== undefined)
    .map(({ refusals: _refusals, losses: _losses, ...entry }) => entry);
  // The oldest messages are left out when there is no room, so that not all are lost.
  let room = MAX_RECORD_BYTES - utf8ByteLength(JSON.stringify(edits));
  let from = all.length;
  while (from > 0) {
    room -= utf8ByteLength(JSON.stringify(all[from - 1]));
    if (room < 0) break;
    from--;
  }
  const entries = all.slice(from);
  if (entries.length === 0 && edits.length === 0) return null;
  return { v: 1, userId, entries, ...(edits.length > 0 && { edits }) };
}

const isText = (value: unknown, max: number): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= max;
const isB64 = (value: unknown, max: number): value is string => isText(value, max) && /^[\w-]+$/.test(value);
const isB64Of = (value: unknown, length: number): value is string =>
  isB64(value, length) && value.length === length;
const isUserId = (value: unknown): value is string => isText(value, SECRET_USER_ID_MAX);

/** All items of the list, or null when one of them is bad. */
function listOf<T>(value: unknown, max: number, read: (item: unknown) => T | null): T[] | null {
  if (!Array.isArray(value) || value.length > max) return null;
  const items = value.map(read);
  return items.includes(null) ? null : (items as T[]);
}

function readFrame(value: unknown, peerId: string, clientNonce: string): SecretSendFrame | null {
  if (!isObject(value)) return null;
  const { type, toUserId, header, ct, sig } = value;
  if (type !== 'secret-dm-send' || toUserId !== peerId || value.clientNonce !== clientNonce) return null;
  const wraps = listOf(value.wraps, SECRET_AUDIENCE_MAX, (item) => {
    if (!isObject(item)) return null;
    const { sdId, wrap } = item;
    const isSound = isB64Of(sdId, SECRET_SDID_B64_LEN) && isB64Of(wrap, SECRET_MSG_WRAP_B64_LEN);
    return isSound ? { sdId, wrap } : null;
  });
  const hkWraps = listOf(value.hkWraps ?? [], SECRET_HK_WRAPS_SEND_MAX, (item) => {
    if (!isObject(item)) return null;
    const { userId, hkId, wrap } = item;
    const isSound =
      isUserId(userId) && isB64Of(hkId, SECRET_HK_ID_B64_LEN) && isB64Of(wrap, SECRET_HK_WRAP_B64_LEN);
    return isSound ? { userId, hkId, wrap } : null;
  });
  const isSound =
    isB64(header, SECRET_HEADER_V2_B64_MAX) &&
    isB64(ct, SECRET_CT_V2_B64_MAX) &&
    isB64Of(sig, SECRET_SIG_B64_LEN);
  if (!isSound || !wraps?.length || !hkWraps) return null;
  return { type, toUserId, header, ct, sig, wraps, ...(hkWraps.length > 0 && { hkWraps }), clientNonce };
}

function readExtra(value: unknown): SendExtra {
  if (!isObject(value)) return {};
  const { replyTo, forwardedFrom } = value;
  const isReply =
    isObject(replyTo) && isUserId(replyTo.fromUserId) && isB64Of(replyTo.uuid, SECRET_UUID_B64_LEN);
  return {
    ...(isReply && { replyTo: { fromUserId: replyTo.fromUserId as string, uuid: replyTo.uuid as string } }),
    ...(isText(forwardedFrom, ID_MAX) && { forwardedFrom }),
  };
}

const STATES = ['waiting', 'sending', 'failed'] as const;

function readEntry(value: unknown): SecretPendingSend | null {
  if (!isObject(value)) return null;
  const { clientNonce, peerId, text, at, state, reason, allow } = value;
  const hasWord = typeof allow === 'boolean';
  const isSound =
    isText(clientNonce, NONCE_MAX) &&
    isUserId(peerId) &&
    (isText(text, MAX_LONG_TEXT_LEN) || (text === '' && hasWord)) &&
    Number.isFinite(at) &&
    STATES.includes(state as never);
  if (!isSound) return null;
  const extra = readExtra(value.extra);
  const send = {
    clientNonce,
    peerId,
    text,
    at: at as number,
    ...(hasWord && { allow }),
    ...(Object.keys(extra).length > 0 && { extra }),
  };
  const sent = value.sent === true;
  const isFailed = state === 'failed';
  // A failed message goes out again only when the person retries it.
  const standing = {
    state: isFailed ? 'failed' : 'waiting',
    ...(isFailed && isText(reason, REASON_MAX) && { reason }),
  } as const;
  if (value.frame === undefined && !sent) return { ...send, ...standing };
  const frame = readFrame(value.frame, peerId, clientNonce);
  return frame && { ...send, ...standing, ...(sent && { sent }), frame };
}

function readEdit(value: unknown): SecretPendingEdit | null {
  if (!isObject(value)) return null;
  const { messageId, peerId, text, uuid, editSeq, allowForwardOut } = value;
  const isSound =
    isText(messageId, ID_MAX) &&
    isUserId(peerId) &&
    isText(text, MAX_LONG_TEXT_LEN) &&
    isB64Of(uuid, SECRET_UUID_B64_LEN) &&
    Number.isSafeInteger(editSeq) &&
    typeof allowForwardOut === 'boolean';
  if (!isSound) return null;
  return {
    messageId,
    peerId,
    text,
    uuid,
    editSeq: editSeq as number,
    allowForwardOut,
    extra: readExtra(value.extra),
  };
}

const present = <T>(values: readonly (T | null)[]): T[] => values.filter((value) => value !== null);

interface RestoredOutbox {
  readonly sends: readonly SecretPendingSend[];
  readonly edits: readonly SecretPendingEdit[];
}

/** Never throws, whatever was stored, and restores nothing of another account. */
export function parseSecretOutbox(stored: unknown, userId: string): RestoredOutbox {
  if (!isObject(stored) || stored.v !== 1 || stored.userId !== userId) return { sends: [], edits: [] };
  const { entries, edits } = stored;
  const all = Array.isArray(entries) ? present(entries.map(readEntry)) : [];
  const first = (send: SecretPendingSend, at: number) =>
    all.findIndex(({ clientNonce }) => clientNonce === send.clientNonce) === at;
  return { sends: all.filter(first), edits: Array.isArray(edits) ? present(edits.map(readEdit)) : [] };
}
