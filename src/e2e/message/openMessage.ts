// Opens a secret message: checks who sent it, finds a key for it, and returns either its contents, with warnings, or
// the reason why it can't be shown. Bad input never throws.
import { aesGcmOpen } from '../../platform/crypto/aesGcm';
import { sha256 } from '../../platform/crypto/crypto';
import { isObject } from '../../vocabulary/jsonObject';
import { type Bytes, bytesEqual, fromB64, wipe } from '../bytes';
import type { HkWrap } from '../devices/hiddenKeys';
import { orNull } from '../errors';
import { SECRET_KEY_BYTES } from '../keys';
import { SECRET_HK_WRAPS_READ_MAX, SECRET_SENT_AT_SKEW_MS } from '../limits';
import { pinV2At } from '../roster/pin';
import type { RosterPin } from '../roster/rosterTypes';
import { type DeviceStanding, deviceAt, type ListedDevice, type UnlistedStanding } from './deviceStanding';
import { type AuditContext, auditHeads, type HeadAudit, type HeadFindings } from './headAudit';
import { decodeHeaderB64, ENVELOPE_V2_VERSION, MESSAGE_NONCE_BYTES, type SecretHeader } from './header';
import { ctBytes, type MessageWrap, messageAad, messageKeys, verifyMessageHash } from './messageKeys';
import { decodePayload, type SecretPayload } from './payload';

export interface SecretEnvelope {
  readonly header: string;
  readonly ct: string;
  readonly sig: string;
  /** As sent: the key for every device of the audience. */
  readonly wraps?: readonly MessageWrap[];
  /** As delivered: the key for this device. */
  readonly wrap?: string;
  readonly hkWraps?: readonly (Pick<HkWrap, 'hkId' | 'wrap'> & Partial<HkWrap>)[];
}

/** Which version of which message a wrap belongs to. */
export interface WrapRequest {
  readonly fromUserId: string;
  readonly uuid: string;
  readonly editSeq: number;
  readonly wrap: string;
}

export interface SecretOpenContext extends AuditContext {
  readonly myUserId: string;
  readonly peerId: string;
  /** Empty when this device has no secret chats of its own yet. */
  readonly mySdId: string;
  /** The server's time of the message. */
  readonly rowAt: number;
  /** The sender's roster was fetched afresh for this message. */
  readonly fetched: boolean;
  readonly unwrap: (request: WrapRequest) => Promise<Uint8Array | null>;
  readonly hk?: {
    readonly held: ReadonlySet<string>;
    /** Ids of all hidden keys that the account has listed. */
    readonly listed: ReadonlySet<string>;
    readonly unwrap: (request: WrapRequest & { readonly hkId: string }) => Promise<Uint8Array | null>;
  };
}

export type SecretOpenFailure =
  | Exclude<UnlistedStanding, 'not-listed' | 'unknown-aik'>
  | 'bad-header'
  | 'wrong-thread'
  | 'unknown-device'
  | 'bad-sig'
  | 'bad-commit'
  | 'no-key'
  | 'not-for-device'
  | 'bad-ct'
  | 'bad-payload';

export type SecretOpenWarning = 'removed-device' | 'split-view' | 'downgrade' | 'audience' | 'skew';

export type SecretOpenResult =
  | {
      readonly ok: true;
      readonly header: SecretHeader;
      readonly payload: SecretPayload;
      readonly warnings: readonly SecretOpenWarning[];
      readonly deviceLabel: string;
      readonly audit?: HeadAudit;
      /** The content key came from a wrap for the hidden key. */
      readonly viaHk?: true;
      /** The content key: wipe it after use. */
      readonly ck: Uint8Array;
    }
  | {
      readonly ok: false;
      readonly reason: SecretOpenFailure;
      readonly header?: SecretHeader;
      /** The account lists a hidden key that may open the message, but this device doesn't hold it yet. */
      readonly retry?: true;
      readonly audit?: HeadAudit;
    };

const RED: ReadonlySet<SecretOpenFailure> = new Set<SecretOpenFailure>([
  'bad-header',
  'wrong-thread',
  'unknown-device',
  'untrusted',
  'bad-sig',
  'bad-commit',
  'bad-ct',
  'bad-payload',
]);

/** Whether the failure may be a sign of tampering. */
export const isRedFailure = (reason: SecretOpenFailure): boolean => RED.has(reason);

export async function openMessage(
  envelope: SecretEnvelope,
  context: SecretOpenContext,
): Promise<SecretOpenResult> {
  const decoded = orNull(() => decodeHeaderB64(envelope.header));
  if (!decoded) return { ok: false, reason: 'bad-header' };
  const { header, bytes } = decoded;
  const fail = (reason: SecretOpenFailure): SecretOpenResult => ({ ok: false, reason, header });
  const { from, to } = header;
  const { myUserId, peerId, pins } = context;
  const mine = from.userId === myUserId;
  const [sender, recipient] = mine ? [myUserId, peerId] : [peerId, myUserId];
  if (from.userId !== sender || to.userId !== recipient) return fail('wrong-thread');
  if (mine && !pins.own) return fail('stale');
  const [senderPin, recipientPin] = mine ? [pins.own, pins.peer] : [pins.peer, pins.own];
  const standing = deviceAt(senderPin, from.aikPub, from.epoch, from.sdId);
  if (standing.kind !== 'listed') {
    return fail(failureOf(standing.kind, senderPin, envelope, header, context));
  }
  const ciphertext = ctBytes(envelope.ct, header.version);
  if (!ciphertext) return fail('bad-ct');
  const edPub = fromB64(standing.device.edPub, 32, 'edPub');
  if (!verifyMessageHash({ edPub, headerBytes: bytes, ctHash: sha256(ciphertext), sig: envelope.sig }))
    return fail('bad-sig');
  const isV2 = header.version === ENVELOPE_V2_VERSION;
  const findings = isV2 ? auditHeads(header, mine, standing, context) : null;
  const audit = findings && { audit: publicAudit(findings) };
  const key = await findKey(envelope, header, context);
  if ('reason' in key) return { ok: false, header, ...key, ...audit };
  const opened = openPayload(key, ciphertext, header, bytes);
  const replyTo = typeof opened === 'string' ? undefined : opened.replyTo;
  const foreignReply = replyTo && replyTo.fromUserId !== myUserId && replyTo.fromUserId !== peerId;
  if (typeof opened === 'string' || foreignReply) {
    wipe(key.ck);
    return fail(typeof opened === 'string' ? opened : 'bad-payload');
  }
  return {
    ok: true,
    header,
    payload: opened,
    warnings: warningsOf(header, standing, findings, senderPin, recipientPin, context),
    deviceLabel: standing.device.label,
    ...audit,
    ...(key.viaHk && { viaHk: true }),
    ck: key.ck,
  };
}

function failureOf(
  kind: UnlistedStanding,
  senderPin: RosterPin | null,
  envelope: SecretEnvelope,
  header: SecretHeader,
  context: SecretOpenContext,
): SecretOpenFailure {
  if (kind === 'not-listed') return 'unknown-device';
  if (kind !== 'unknown-aik') return kind;
  const isEarlier = isFromBefore(senderPin, context);
  // While a friend's new identity waits to be accepted, fetching the roster again tells nothing new.
  if (!context.fetched && !(isEarlier && senderPin?.pendingChange)) return 'stale';
  // A device that started fresh doesn't know the identities that were left before, so an unknown one is no sign of
  // tampering.
  if (!isForMe(envelope, header, context)) return 'not-for-device';
  return isEarlier ? 'earlier' : 'unknown-device';
}

/**
 * Whether the message is older than this device's first sight of the sender's current identity: earlier ones may have
 * come and gone unseen.
 */
function isFromBefore(pin: RosterPin | null, { fetched, rowIsNew, rowAt }: SecretOpenContext): boolean {
  if (!pin) return false;
  // A live message is judged strictly. For older ones, the phone's clock and the server's may differ.
  if (rowIsNew || !fetched) return rowAt <= (pin.seenAt ?? 0);
  return rowAt <= (pin.seenAt ?? pin.pinnedAt) + SECRET_SENT_AT_SKEW_MS;
}

function publicAudit({ split: _split, ...audit }: HeadFindings): HeadAudit {
  return audit;
}

// The key.

interface FoundKey {
  readonly ck: Uint8Array;
  readonly encKey: Bytes;
  readonly viaHk: boolean;
}

interface NoKey {
  readonly reason: 'bad-commit' | 'no-key' | 'not-for-device';
  readonly retry?: true;
}

/** Null for a key to which the header does not commit. */
function committedKey(ck: Uint8Array, { from, uuid, editSeq, keyCommit }: SecretHeader, viaHk: boolean) {
  const keys = messageKeys(ck, from.userId, uuid, editSeq);
  if (bytesEqual(keys.keyCommit, fromB64(keyCommit, 32, 'keyCommit'))) {
    return { ck, encKey: keys.encKey, viaHk };
  }
  wipe(ck, keys.encKey);
  return null;
}

async function findKey(
  envelope: SecretEnvelope,
  header: SecretHeader,
  { mySdId, unwrap, hk }: SecretOpenContext,
): Promise<FoundKey | NoKey> {
  const message = { fromUserId: header.from.userId, uuid: header.uuid, editSeq: header.editSeq };
  const inAudience = header.audience.includes(mySdId);
  if (inAudience && typeof envelope.wrap === 'string') {
    const ck = await unwrap({ ...message, wrap: envelope.wrap });
    if (ck?.length === SECRET_KEY_BYTES) {
      return committedKey(ck, header, false) ?? { reason: 'bad-commit' };
    }
  }
  let [sawBadCommit, keyToCome] = [false, false];
  for (const { hkId, wrap } of hk ? readableHkWraps(envelope.hkWraps) : []) {
    if (!hk?.held.has(hkId)) {
      keyToCome ||= !!hk?.listed.has(hkId);
      continue;
    }
    const ck = await hk.unwrap({ ...message, hkId, wrap });
    if (ck?.length !== SECRET_KEY_BYTES) continue;
    const key = committedKey(ck, header, true);
    if (key) return key;
    sawBadCommit = true;
  }
  if (keyToCome) return { reason: 'no-key', retry: true };
  if (sawBadCommit) return { reason: 'bad-commit' };
  return { reason: inAudience ? 'no-key' : 'not-for-device' };
}

/** Whether the key was meant for this device, or for a hidden key that the account has had. */
const isForMe = (
  { hkWraps }: SecretEnvelope,
  { audience }: SecretHeader,
  { mySdId, hk }: SecretOpenContext,
): boolean =>
  audience.includes(mySdId) ||
  readableHkWraps(hkWraps).some(({ hkId }) => hk?.held.has(hkId) || hk?.listed.has(hkId));

const readableHkWraps = (hkWraps: unknown): Pick<HkWrap, 'hkId' | 'wrap'>[] =>
  (Array.isArray(hkWraps) ? hkWraps.slice(0, SECRET_HK_WRAPS_READ_MAX) : []).filter(
    (entry) => isObject(entry) && typeof entry.hkId === 'string' && typeof entry.wrap === 'string',
  );

function openPayload(
  { encKey }: FoundKey,
  ciphertext: Bytes,
  { kind, version, nonce }: SecretHeader,
  headerBytes: Bytes,
): SecretPayload | 'bad-ct' | 'bad-payload' {
  const plain = orNull(() =>
    aesGcmOpen({
      key: encKey,
      nonce: fromB64(nonce, MESSAGE_NONCE_BYTES, 'nonce'),
      aad: messageAad(headerBytes),
      sealed: ciphertext,
    }),
  );
  wipe(encKey);
  if (!plain) return 'bad-ct';
  const payload = orNull(() => decodePayload(plain, kind, version));
  wipe(plain);
  return payload ?? 'bad-payload';
}

// The warnings.

function warningsOf(
  { version, from, to, audience, sentAt }: SecretHeader,
  sender: ListedDevice,
  findings: HeadFindings | null,
  senderPin: RosterPin | null,
  recipientPin: RosterPin | null,
  { myUserId, rowAt }: SecretOpenContext,
): SecretOpenWarning[] {
  const isListed = !sender.held?.removed && senderPin?.devices.some((device) => device.sdId === from.sdId);
  const bothOnV2 =
    senderPin &&
    recipientPin &&
    pinV2At(senderPin, from.aikPub, from.epoch) &&
    pinV2At(recipientPin, to.aikPub, to.epoch);
  // A friend may have had identities that were gone before this device first saw the friend. The signed time decides,
  // because the server could give a newer message an earlier one.
  const isBeforePin = from.userId === myUserId && recipientPin && sentAt <= recipientPin.pinnedAt;
  const toOtherIdentity =
    recipientPin?.aikPub &&
    !isBeforePin &&
    to.aikPub !== recipientPin.aikPub &&
    !recipientPin.heldAiks.some((earlier) => earlier.aikPub === to.aikPub);
  const isUnlisted = (standing: DeviceStanding) => standing.kind === 'not-listed';
  const toStranger = () =>
    audience.some(
      (sdId) =>
        isUnlisted(deviceAt(senderPin, from.aikPub, from.epoch, sdId)) &&
        isUnlisted(deviceAt(recipientPin, to.aikPub, to.epoch, sdId)),
    );
  const warnings: readonly [SecretOpenWarning, boolean][] = [
    ['removed-device', !isListed],
    ['split-view', !!findings?.split],
    ['downgrade', version === undefined && !!bothOnV2],
    ['audience', !!toOtherIdentity || toStranger()],
    ['skew', Math.abs(sentAt - rowAt) > SECRET_SENT_AT_SKEW_MS],
  ];
  return warnings.filter(([, raised]) => raised).map(([warning]) => warning);
}
