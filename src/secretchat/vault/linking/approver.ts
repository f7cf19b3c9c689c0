// This device lets another one of the account in: it hears who asks, asks the person, hands over the identity, and signs
// the roster that lists the newcomer.
import { b64u, wipe } from '../../../e2e/bytes';
import { parseApprovalCode, parseApprovalQr } from '../../../e2e/devices/approvalCode';
import {
  approverCheckConfirm,
  CARRIED_PINS_BUDGET,
  newLinkSecret,
  newProvisionEphemeral,
  PROVISION_FRAME_VERSION,
  provision,
  type SentKeyFrame,
} from '../../../e2e/devices/provisionRun';
import { approverCheckHello, approverKeyFrame, encodeOffer } from '../../../e2e/devices/provisionV1';
import {
  approverCheckHelloV2,
  approverKeyFrameV2,
  buildPairQr,
  encodeOfferV2,
  isPairTicket,
  keyPayloadV2ExtraBytes,
  newPairSecret,
} from '../../../e2e/devices/provisionV2';
import { deviceFingerprint } from '../../../e2e/devices/safety';
import { orNull, SecretError } from '../../../e2e/errors';
import { isKeyB64Shape } from '../../../e2e/keys';
import {
  SECRET_MAX_DEVICES,
  SECRET_PROVISION_MAX_BAD_MACS,
  SECRET_PROVISION_TTL_MS,
} from '../../../e2e/limits';
import type { AnchorBlock } from '../../../e2e/roster/anchor';
import { carriedPinBytes, carriedPinV2Bytes } from '../../../e2e/roster/carriedPin';
import { carryPin } from '../../../e2e/roster/pin';
import { rosterDeviceOf } from '../../../e2e/roster/rosterDevice';
import type { CarriedPin, RosterDevice, RosterPin } from '../../../e2e/roster/rosterTypes';
import { hkIdOf, VIA } from '../../../e2e/roster/rosterV2';
import { pinFor } from '../contactPins';
import type { VaultCore } from '../core';
import { publishV1 } from '../devices';
import { acked } from '../identity/ownRoster';
import { publishV2, successorOn } from '../publish';
import { certified, disowned, type IdentityHolder, keysOf, secretBytes } from '../record';
import type { ApprovalBegun, ApprovalStart, ApprovalWay, HelloVerdict, RosterPublication } from '../types';
import { fingerprintOf } from '../view';
import { type AcceptedHello, type ApproverVaultRun, endRun, live, provisionBytes } from './linkRun';

/** Bad hellos of all senders together that end a run. */
const BAD_HELLOS_MAX = 4 * SECRET_PROVISION_MAX_BAD_MACS;

// Beginning.

interface Secret {
  readonly secret: ApproverVaultRun['run']['secret'];
  readonly via: ApprovalWay;
  readonly toSdId?: string;
  readonly pair?: { readonly ticket: string };
}

function secretOf(how: ApprovalStart, { userId, ownPin }: IdentityHolder): Secret {
  if (how.kind === 'link') return { secret: newLinkSecret(), via: 'link' };
  if (how.kind === 'pair') {
    provision(!!ownPin.v2 && isPairTicket(how.ticket), 'no pair flow here');
    return { secret: newPairSecret(), via: 'pair', pair: { ticket: how.ticket } };
  }
  if (how.kind === 'code') {
    const secret = parseApprovalCode(how.code);
    provision(secret !== null, 'not an approval code');
    return { secret, via: 'code' };
  }
  const qr = parseApprovalQr(how.raw);
  provision(qr?.userId === userId, "not this account's approval QR");
  return { secret: qr.secret, via: 'scan', toSdId: qr.sdId };
}

export async function approveBegin(
  core: VaultCore,
  userId: string,
  how: ApprovalStart,
): Promise<ApprovalBegun> {
  const record = await core.load(userId);
  provision(certified(record), 'not a certified device');
  provision(!disowned(record), 'keys disowned here');
  const held = successorOn(record, record.ownPin);
  provision(!held || !!held.refused, 'a change is pending');
  const { secret, ...begun } = secretOf(how, record);
  endRun(core);
  const eph = newProvisionEphemeral();
  const { sdId, edPub, edSk } = keysOf(record);
  const isCode = begun.via === 'code' || begun.via === 'scan';
  const v2 = !!record.ownPin.v2;
  core.run = {
    role: 'approver',
    userId,
    started: core.now(),
    run: { flow: isCode ? 'code' : 'link', userId, aSdId: sdId, eph, secret },
    ...begun,
    bad: new Map(),
    badTotal: 0,
    v2,
  };
  const ownFingerprint = fingerprintOf(record);
  if (begun.pair) {
    const { ticket } = begun.pair;
    return { pairQr: buildPairQr({ userId, aSdId: sdId, aPub: eph.pub, ticket, secret }), ownFingerprint };
  }
  if (!isCode) {
    return { link: { sdId, aPub: b64u(eph.pub), s: b64u(secret), ...(v2 && { v: 2 }) }, ownFingerprint };
  }
  return {
    offer: v2
      ? b64u(encodeOfferV2({ aPub: eph.pub, aSdId: sdId, userId, aEdPub: edPub, aEdSk: edSk, secret }))
      : encodeOffer({ aPub: eph.pub, aSdId: sdId, userId, aEdPub: edPub, aEdSk: edSk }),
    ...(begun.toSdId && { toSdId: begun.toSdId }),
    ownFingerprint,
  };
}

export function approveExpectSession(core: VaultCore, session: string): 'none' | 'ok' | 'compromised' {
  const { run } = core;
  if (run?.role !== 'approver' || run.run.flow === 'code') return 'none';
  run.expectFrom = session;
  if (!run.hello || run.hello.from === session) return 'ok';
  // Another session has said hello with the run's secret, so the secret is no longer safe.
  endRun(core);
  return 'compromised';
}

// The hello.

/** The id of a newcomer whose hello has version 1: its app can't read the account's roster of version 2. */
const outdatedDevice = ({ v2, run }: ApproverVaultRun, data: string): string | undefined =>
  v2 && provisionBytes(data)?.[0] === PROVISION_FRAME_VERSION
    ? orNull(() => approverCheckHello(run, data))?.nSdId
    : undefined;

function readHello({ v2, run, pair }: ApproverVaultRun, from: string, data: string): AcceptedHello | null {
  if (!v2) {
    const checked = orNull(() => approverCheckHello(run, data));
    return checked && { from, ...checked };
  }
  const bytes = provisionBytes(data);
  const ticketed = pair ? { ...run, flow: 'pair' as const, ...pair } : { ...run, ticket: '' };
  const checked = bytes && orNull(() => approverCheckHelloV2(ticketed, bytes));
  return checked && { from, hello: checked, nSdId: checked.nSdId, transcript: checked.transcript };
}

const isExpected = ({ expectFrom }: ApproverVaultRun, from: string): boolean =>
  expectFrom === undefined || expectFrom === from;

function countBad(core: VaultCore, run: ApproverVaultRun, from: string): HelloVerdict {
  run.bad.set(from, (run.bad.get(from) ?? 0) + 1);
  run.badTotal++;
  if (run.badTotal < BAD_HELLOS_MAX) return { kind: 'bad' };
  endRun(core);
  return { kind: 'closed' };
}

function accept(run: ApproverVaultRun, accepted: AcceptedHello): HelloVerdict {
  run.hello = accepted;
  const { label, platform, nEdPub } = accepted.hello;
  return { kind: 'ok', label, platform, fingerprint: deviceFingerprint(b64u(nEdPub)), sdId: accepted.nSdId };
}

/** A second hello with the run's secret: the same device again, or somebody else who knows it. */
function helloAgain(core: VaultCore, run: ApproverVaultRun, accepted: AcceptedHello): HelloVerdict {
  const isSame = accepted.nSdId === run.hello!.nSdId;
  if (run.consented || (isSame && run.asking)) return { kind: 'bad' };
  if (!isSame) {
    endRun(core);
    return { kind: 'compromised' };
  }
  return isExpected(run, accepted.from) ? accept(run, accepted) : { kind: 'bad' };
}

/** The reason why the account can't take the device, or null. */
function refusalOf(
  { ownPin, burnedSdIds = [] }: IdentityHolder,
  sdId: string,
  xPub: string,
): 'known' | 'full' | 'duplicate-key' | null {
  const { devices, removed } = ownPin;
  if ([...devices, ...removed].some((device) => device.sdId === sdId) || burnedSdIds.includes(sdId)) {
    return 'known';
  }
  if (devices.length >= SECRET_MAX_DEVICES) return 'full';
  return devices.some((device) => device.xPub === xPub) ? 'duplicate-key' : null;
}

export async function approveHello(core: VaultCore, from: string, data: string): Promise<HelloVerdict> {
  const run = live(core, 'approver');
  if ((run.bad.get(from) ?? 0) >= SECRET_PROVISION_MAX_BAD_MACS) return { kind: 'bad' };
  const isWanted = (sdId: string) => isExpected(run, from) && (!run.toSdId || run.toSdId === sdId);
  const outdated = outdatedDevice(run, data);
  if (outdated && isWanted(outdated)) {
    endRun(core);
    return { kind: 'refused', reason: 'needs-update' };
  }
  const accepted = readHello(run, from, data);
  if (accepted && run.hello) return helloAgain(core, run, accepted);
  if (!accepted || !isWanted(accepted.nSdId)) return countBad(core, run, from);
  const record = await core.load(run.userId);
  if (!certified(record)) {
    endRun(core);
    return { kind: 'closed' };
  }
  const reason = refusalOf(record, accepted.nSdId, b64u(accepted.hello.nXPub));
  if (!reason) return accept(run, accepted);
  endRun(core);
  return { kind: 'refused', reason };
}

// The person's consent, and the keys.

const isWalked = ({ epoch, aikPub, rosterHash }: CarriedPin | RosterPin): boolean =>
  epoch >= 1 && isKeyB64Shape(aikPub) && isKeyB64Shape(rosterHash);

/**
 * The pins to hand on, as far as they fit into one frame, verified contacts first. Includes those that another device
 * gave to this one and that were never walked here.
 */
async function carryPins(
  core: VaultCore,
  { userId, pinIds, ownPin, seeds = {} }: IdentityHolder,
  v2: boolean,
  anchor: AnchorBlock | undefined,
): Promise<CarriedPin[]> {
  const pins = await Promise.all(pinIds.map((contactId) => pinFor(core, userId, contactId)));
  const known = [
    ...pins.flatMap((pin) => (pin && isWalked(pin) ? [carryPin(pin)] : [])),
    ...Object.values(seeds).filter((seed) => isWalked(seed) && !pinIds.includes(seed.userId)),
  ];
  const ordered = [...known.filter((pin) => pin.verified), ...known.filter((pin) => !pin.verified)];
  const sizeOf = v2 ? carriedPinV2Bytes : carriedPinBytes;
  let room = CARRIED_PINS_BUDGET - (v2 ? keyPayloadV2ExtraBytes(anchor) : 0);
  return [...(v2 ? [carryPin(ownPin)] : []), ...ordered].filter((pin) => {
    const size = sizeOf(pin);
    if (size > room) return false;
    room -= size;
    return true;
  });
}

/** Null when this device can't give the newcomer all that it needs. */
async function keyFrameFor(
  core: VaultCore,
  record: IdentityHolder,
  { run, v2 }: ApproverVaultRun,
  { hello, transcript }: AcceptedHello,
): Promise<SentKeyFrame | null> {
  const { ownPin, burnedSdIds = [], hk, userId } = record;
  const { epoch, rosterHash, removed } = ownPin;
  const head = ownPin.v2?.hk;
  const anchor = ownPin.v2?.recovery ? record.anchor : undefined;
  const current = hk?.current;
  if (v2 && (!head || current?.hkId !== hkIdOf(head.hkPub) || (ownPin.v2?.recovery && !anchor))) return null;
  const pins = await carryPins(core, record, v2, anchor);
  const aikSk = secretBytes(record.aikSk);
  const hkSk = v2 && current ? secretBytes(current.sk) : undefined;
  const payload = {
    aikSk,
    own: { epoch, rosterHash },
    pins,
    burned: [...burnedSdIds, ...removed.map((device) => device.sdId)],
  };
  try {
    return hkSk
      ? approverKeyFrameV2(
          run,
          hello.nPub,
          transcript,
          { ...payload, hkSk, ...(anchor && { anchor }) },
          userId,
        )
      : approverKeyFrame(run, hello, transcript, payload);
  } finally {
    wipe(aikSk, hkSk);
  }
}

/**
 * Queues its steps itself, before and after the question: the newcomer's frames must still be handled while the person
 * is being asked.
 */
export async function approveConsent(
  core: VaultCore,
): Promise<{ readonly toSession: string; readonly key: string } | null> {
  const { run, hello } = await core.serial(() => {
    const run = live(core, 'approver');
    const { hello } = run;
    if (!hello || run.consented || run.asking) throw new SecretError('bad-provision', 'no hello');
    run.asking = true;
    return { run, hello };
  });
  let agreed: boolean;
  try {
    const record = await core.load(run.userId).catch(() => null);
    const { label, platform, nEdPub } = hello.hello;
    agreed = await core.asks({
      kind: 'approve',
      label,
      platform,
      fingerprint: deviceFingerprint(b64u(nEdPub)),
      own: record ? fingerprintOf(record) : [],
      via: run.via,
    });
  } finally {
    run.asking = false;
  }
  return core.serial(() => handOver(core, run, hello, agreed));
}

async function handOver(core: VaultCore, run: ApproverVaultRun, hello: AcceptedHello, agreed: boolean) {
  const isOver = core.now() - run.started > SECRET_PROVISION_TTL_MS;
  const end = () => {
    if (core.run === run) endRun(core);
    return null;
  };
  if (!agreed || core.run !== run || run.hello !== hello || isOver) return end();
  if (run.run.flow === 'link' && run.expectFrom !== hello.from) return run.expectFrom ? end() : null;
  const record = await core.load(run.userId);
  const frame = certified(record) ? await keyFrameFor(core, record, run, hello) : null;
  if (!frame) return end();
  run.consented = { confKey: frame.confKey };
  return { toSession: hello.from, key: frame.data };
}

// The roster that lists the newcomer.

/** Publishes the next roster with this device added. In version 2, the entry also says how it joined. */
const publishWith = (
  core: VaultCore,
  record: IdentityHolder,
  device: RosterDevice,
): Promise<RosterPublication | null> => {
  const devices = [...record.ownPin.devices, device];
  return record.ownPin.v2
    ? publishV2(core, record, { devices, rotate: false })
    : publishV1(core, record, devices);
};

export async function approveFinish(
  core: VaultCore,
  from: string,
  data: string,
): Promise<RosterPublication | null> {
  const { hello, consented, userId, via, v2 } = live(core, 'approver');
  if (!hello || !consented || from !== hello.from) return null;
  const isConfirmed = approverCheckConfirm(consented.confKey, hello.transcript, data);
  endRun(core);
  const record = isConfirmed ? await core.load(userId) : null;
  if (!certified(record)) return null;
  const { nXPub, nEdPub, label, platform } = hello.hello;
  const { aikPub, epoch } = record.ownPin;
  const now = core.now();
  const device: RosterDevice = {
    ...rosterDeviceOf({ xPub: nXPub, edPub: nEdPub }, label, platform, now, epoch + 1),
    ...(v2 && { via: VIA[via] }),
  };
  // The person has just agreed: no alert needs to ask about this device.
  const known = acked(record, device.sdId);
  await core.save(known).catch(() => {});
  const frame = await publishWith(core, known, device);
  if (frame) core.lastAdd = { userId, aikPub, epoch, device, at: now };
  return frame;
}

export async function approveRetry(
  core: VaultCore,
  userId: string,
): Promise<'listed' | RosterPublication | null> {
  const { lastAdd } = core;
  const record = await core.load(userId);
  if (lastAdd?.userId !== userId || !certified(record)) return null;
  core.lastAdd = null;
  const { aikPub, epoch, devices, v2 } = record.ownPin;
  const { device } = lastAdd;
  if (aikPub !== lastAdd.aikPub) return null;
  if (devices.some((entry) => entry.sdId === device.sdId)) return 'listed';
  const isLate = core.now() - lastAdd.at > SECRET_PROVISION_TTL_MS;
  if (epoch <= lastAdd.epoch || isLate || refusalOf(record, device.sdId, device.xPub)) return null;
  if (v2 && device.via === undefined) return null;
  return publishWith(core, record, { ...device, addedEpoch: epoch + 1 });
}
