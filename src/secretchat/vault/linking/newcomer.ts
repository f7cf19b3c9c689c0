// This device joins the account's secret chats: it proves itself to a device that holds the identity, and takes what
// that one hands over. The own roster decides later whether it is listed.
import { b64u, fromB64, wipe } from '../../../e2e/bytes';
import {
  buildApprovalQr,
  encodeApprovalCode,
  formatApprovalCode,
  newApprovalSecret,
} from '../../../e2e/devices/approvalCode';
import type { SecretDeviceLink } from '../../../e2e/devices/linkQr';
import {
  type NewcomerSide,
  newProvisionEphemeral,
  provision,
  type ReceivedKeys,
} from '../../../e2e/devices/provisionRun';
import { decodeOffer, newcomerHello, newcomerOpenKey } from '../../../e2e/devices/provisionV1';
import {
  decodeOfferV2,
  newcomerHelloV2,
  newcomerOpenKeyV2,
  PROVISION_FRAME_V2,
  parsePairQr,
} from '../../../e2e/devices/provisionV2';
import { deviceFingerprint } from '../../../e2e/devices/safety';
import { orNull } from '../../../e2e/errors';
import type { SecretPlatform } from '../../../e2e/labels';
import { SECRET_PROVISION_TTL_MS } from '../../../e2e/limits';
import { addHeld, leftBefore, rostersKnown } from '../../../e2e/roster/pin';
import type { CarriedPin } from '../../../e2e/roster/rosterTypes';
import { pinFor } from '../contactPins';
import type { VaultCore } from '../core';
import { ensure } from '../identity/identity';
import {
  aikPub,
  bareKeys,
  burn,
  certified,
  type DeviceSecrets,
  freshDeviceSecrets,
  isStrange,
  keysOf,
  mayGiveUp,
  NO_REMOVALS,
  onlySecrets,
  retire,
  retirePending,
  type SecretVaultRecord,
  sdIdOf,
} from '../record';
import { pinKey } from '../storeKeys';
import { fingerprintOf } from '../view';
import {
  endRun,
  type JoinExchange,
  live,
  liveSub,
  type NewcomerVaultRun,
  provisionBytes,
  SOLE_EXCHANGE,
} from './linkRun';

/** Most approvers that a shown code can have an exchange with at the same time. */
const OFFERS_MAX = 4;

// Beginning.

function takeoverKeys(record: SecretVaultRecord): DeviceSecrets | undefined {
  if (!mayGiveUp(record)) return undefined;
  provision(!record.pendingAikSk, 'a reset or setup from this device is still pending');
  return freshDeviceSecrets();
}

type Way = Pick<NewcomerVaultRun, 'secret' | 'link' | 'pair'>;

async function startRun(
  core: VaultCore,
  userId: string,
  label: string,
  platform: SecretPlatform,
  way: () => Way,
): Promise<{
  readonly record: SecretVaultRecord;
  readonly run: NewcomerVaultRun;
  readonly secrets: DeviceSecrets;
}> {
  const record = await ensure(core, userId, label, platform);
  provision(!certified(record), 'already certified');
  const takeover = takeoverKeys(record);
  endRun(core);
  const run: NewcomerVaultRun = {
    role: 'newcomer',
    userId,
    started: core.now(),
    label: record.label,
    platform: record.platform,
    subs: new Map(),
    ...way(),
    ...(takeover && { takeover }),
  };
  core.run = run;
  return { record, run, secrets: takeover ?? record };
}

export async function joinBegin(core: VaultCore, userId: string, label: string, platform: SecretPlatform) {
  const secret = newApprovalSecret();
  const { secrets } = await startRun(core, userId, label, platform, () => ({ secret }));
  const sdId = sdIdOf(secrets);
  return {
    code: formatApprovalCode(encodeApprovalCode(secret)),
    qr: buildApprovalQr({ userId, sdId, secret }),
    sdId,
    fingerprint: fingerprintOf(secrets),
  };
}

// The hello.

function inputFor(
  { userId, secret, label, platform, link, takeover }: NewcomerVaultRun,
  record: SecretVaultRecord,
  aSdId: string,
  aPub: NewcomerSide['aPub'],
): NewcomerSide {
  const { xPub: nXPub, edPub: nEdPub, edSk: nEdSk } = keysOf(takeover ?? record);
  const eph = newProvisionEphemeral();
  const flow = link ? 'link' : 'code';
  return { flow, userId, aSdId, aPub, secret, eph, nXPub, nEdPub, nEdSk, label, platform };
}

function helloFor(input: NewcomerSide, v2: boolean, ticket?: string) {
  if (!v2) return newcomerHello(input);
  const ticketed = ticket ? { ...input, flow: 'pair' as const, ticket } : { ...input, ticket: '' };
  const { frame, transcript } = newcomerHelloV2(ticketed);
  return { data: b64u(frame), transcript };
}

export async function joinOffer(
  core: VaultCore,
  from: string,
  data: string,
): Promise<{ readonly hello: string; readonly approverFingerprint: readonly string[] } | null> {
  const isLate = (run: NewcomerVaultRun) => core.now() - run.started > SECRET_PROVISION_TTL_MS;
  if (core.run?.role === 'newcomer' && core.run.subs.size > 0 && isLate(core.run)) return null;
  const run = live(core, 'newcomer');
  if (run.link || (run.subs.size >= OFFERS_MAX && !run.subs.has(from))) return null;
  const bytes = provisionBytes(data);
  const v2 = bytes?.[0] === PROVISION_FRAME_V2;
  const offer = v2 ? decodeOfferV2(bytes, run.userId, run.secret) : decodeOffer(data, run.userId);
  const record = offer && (await core.load(run.userId));
  if (!record || core.run !== run) return null;
  wipe(run.subs.get(from)?.run.eph.sk);
  const input = inputFor(run, record, offer.aSdId, offer.aPub);
  const { data: hello, transcript } = helloFor(input, v2);
  const approver = deviceFingerprint(b64u(offer.aEdPub));
  run.subs.set(from, { run: input, transcript, approver, at: core.now(), ...(v2 && { v2 }) });
  return { hello, approverFingerprint: approver };
}

/** Answers the one approver that a link or a code on its screen names. */
async function joinSole(
  core: VaultCore,
  userId: string,
  label: string,
  platform: SecretPlatform,
  way: () => Way & Required<Pick<NewcomerVaultRun, 'link'>>,
  v2: boolean,
) {
  const { record, run, secrets } = await startRun(core, userId, label, platform, way);
  const { aSdId, aPub } = run.link!;
  const input = inputFor(run, record, aSdId, aPub);
  const { data: hello, transcript } = helloFor(input, v2, run.pair?.ticket);
  run.subs.set(SOLE_EXCHANGE, { run: input, transcript, at: run.started, ...(v2 && { v2 }) });
  return { hello, toSdId: aSdId, fingerprint: fingerprintOf(secrets) };
}

export const joinFromLink = (
  core: VaultCore,
  userId: string,
  { sdId, aPub, s, v }: SecretDeviceLink,
  label: string,
  platform: SecretPlatform,
) =>
  joinSole(
    core,
    userId,
    label,
    platform,
    () => ({ secret: fromB64(s, 32, 's'), link: { aSdId: sdId, aPub: fromB64(aPub, 32, 'aPub') } }),
    v === 2,
  );

export async function joinFromPair(
  core: VaultCore,
  userId: string,
  text: string,
  label: string,
  platform: SecretPlatform,
) {
  const qr = parsePairQr(text, userId);
  if (!qr) return null;
  const { secret, aSdId, aPub, ticket } = qr;
  const way = () => ({ secret, link: { aSdId, aPub }, pair: { ticket } });
  return { ticket, ...(await joinSole(core, userId, label, platform, way, true)) };
}

// The keys.

async function agreesToJoin(
  core: VaultCore,
  run: NewcomerVaultRun,
  { approver, at }: JoinExchange,
): Promise<boolean> {
  if (!approver) return true;
  const agreed = await core.asks({ kind: 'join', approver, ...(run.takeover && { takeover: true }) });
  return agreed && core.run === run && core.now() - at <= SECRET_PROVISION_TTL_MS;
}

/**
 * The pin of a contact as the approver handed it over, with the earlier identities that this device remembers: it may
 * have been in the chat before. It may even know later ones, which the contact has not left.
 */
async function withPast(core: VaultCore, userId: string, carried: CarriedPin): Promise<CarriedPin> {
  const pin = carried.userId === userId ? null : await pinFor(core, userId, carried.userId);
  const known = pin ? rostersKnown(pin) : [];
  const place = known.findIndex(({ aikPub }) => aikPub === carried.aikPub);
  const isBehind = place < 0 && !!pin && leftBefore(pin).includes(carried.aikPub);
  const past = isBehind ? [] : known.slice(0, place < 0 ? undefined : place);
  return past.length > 0 ? { ...carried, heldRosters: addHeld(past, carried.heldRosters ?? []) } : carried;
}

/** The record with what the approver handed over; null when this device has an identity that it must not lose. */
function joinedRecord(
  core: VaultCore,
  before: SecretVaultRecord,
  { takeover }: NewcomerVaultRun,
  received: ReceivedKeys,
  pins: readonly CarriedPin[],
): SecretVaultRecord | null {
  const now = core.now();
  const { payload } = received;
  let record = before;
  if (takeover && mayGiveUp(record) && !record.pendingAikSk) {
    const { aikSk, hk, ownPin } = record;
    record = {
      ...retire(record, { ...onlySecrets(record), aikSk, hk, pin: ownPin }, now),
      ...takeover,
      // Whoever made another identity must not be handed the older hidden keys.
      ...(aikPub(aikSk) !== received.aikPub && { hk: undefined, pendingHks: undefined }),
      heldOwnPin: undefined,
      burnedSdIds: burn(record, [sdIdOf(record)]),
    };
  } else if (takeover || (record.aikSk && record.aikReceivedAt === undefined)) return null;
  record = retirePending(record, now);
  const { userId } = record;
  const own = pins.find((pin) => pin.userId === userId);
  // Whoever made a strange identity must not decide whom this device takes for its friends.
  const fromStranger = isStrange(record, received.aikPub);
  const contacts = pins
    .filter((pin) => pin !== own && !(fromStranger && record.pinIds.includes(pin.userId)))
    .map((pin) => (fromStranger ? { ...pin, verified: false } : pin));
  const carried = new Set(contacts.map((pin) => pin.userId));
  return {
    ...record,
    aikSk: b64u(payload.aikSk),
    aikReceivedAt: now,
    retired: record.retired?.map((entry) =>
      !entry.pending && aikPub(entry.aikSk) === received.aikPub ? bareKeys(entry) : entry,
    ),
    pinIds: record.pinIds.filter((contactId) => !carried.has(contactId)),
    seeds: Object.fromEntries(contacts.map((pin) => [pin.userId, pin])),
    burnedSdIds: burn(record, payload.burned),
    ownCarried: {
      userId,
      aikPub: received.aikPub,
      ...payload.own,
      verified: false,
      tampered: false,
      heldAiks: own?.heldAiks ?? [],
      ...(own?.heldRosters && { heldRosters: own.heldRosters }),
    },
    joinHk: payload.hkSk && b64u(payload.hkSk),
    anchor: payload.anchor ?? record.anchor,
    ownPin: undefined,
    awaitingKey: undefined,
    walkFromCertified: undefined,
    ...NO_REMOVALS,
  };
}

export async function joinKey(
  core: VaultCore,
  from: string,
  data: string,
): Promise<{ readonly confirm: string; readonly aikPub: string } | null> {
  const { run, sub } = liveSub(core, from);
  if (!sub) return null;
  const received = orNull(() =>
    sub.v2
      ? newcomerOpenKeyV2(sub.run, sub.transcript, data, run.userId)
      : newcomerOpenKey(sub.run, sub.transcript, data),
  );
  if (!received) {
    endRun(core);
    return null;
  }
  const { payload } = received;
  try {
    const agreed = await agreesToJoin(core, run, sub);
    if (core.run === run) endRun(core);
    const before = agreed ? await core.load(run.userId) : null;
    const pins = await Promise.all(payload.pins.map((pin) => withPast(core, run.userId, pin)));
    const record = before && joinedRecord(core, before, run, received, pins);
    if (!before || !record) return null;
    await core.save(record);
    // Old pins are deleted only once the seeds are stored: a contact with neither would be trusted on first sight.
    const gone = before.pinIds.filter((contactId) => !record.pinIds.includes(contactId));
    await Promise.all(gone.map((contactId) => core.store.delete(pinKey(run.userId, contactId))));
    return { confirm: received.confirmData, aikPub: received.aikPub };
  } finally {
    wipe(payload.aikSk, payload.hkSk);
  }
}
