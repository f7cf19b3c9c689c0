// Keys that this account's devices seal to one another, and the person's answer about an identity that another device
// made.
import { b64u, wipe } from '../../e2e/bytes';
import { hkFromSecret, type KeySealResult, openKeySeal } from '../../e2e/devices/hiddenKeys';
import { addCached, emptyKeychain, heldHk, holds, setCurrent } from '../../e2e/devices/keychain';
import type { AnchorBlock } from '../../e2e/roster/anchor';
import { pinRosterAt } from '../../e2e/roster/pin';
import type { RosterPin, SecretRosterV2 } from '../../e2e/roster/rosterTypes';
import { hkIdOf } from '../../e2e/roster/rosterV2';
import { isObject } from '../../vocabulary/jsonObject';
import { addAlert, withoutAlerts } from './alerts';
import type { VaultCore } from './core';
import { sealsFor } from './publish';
import {
  type AwaitingRecord,
  awaitingListed,
  certified,
  disowned,
  disownedAfter,
  keysOf,
  retirePending,
  type SecretVaultRecord,
  sdIdOf,
  secretBytes,
} from './record';
import type { SealForDevice } from './types';

const SEALS_MAX = 64;

/** A key seal as the server delivers it. */
interface IncomingSeal {
  readonly seal: string;
  /** The identity and epoch of the roster that the seal came with. */
  readonly aikPub: string;
  readonly epoch: number;
  readonly hkId: string;
}

const isIncoming = (entry: unknown): entry is IncomingSeal =>
  isObject(entry) &&
  typeof entry.seal === 'string' &&
  typeof entry.aikPub === 'string' &&
  Number.isSafeInteger(entry.epoch);

const headHkId = ({ v2 }: RosterPin): string | null => (v2?.hk ? hkIdOf(v2.hk.hkPub) : null);

function openSeal(record: SecretVaultRecord, { seal }: IncomingSeal, head: SecretRosterV2): KeySealResult {
  const { sdId, xSk } = keysOf(record);
  return openKeySeal(seal, head, sdId, xSk);
}

const failedSeal = (
  core: VaultCore,
  { b2Alerts }: SecretVaultRecord,
  { aikPub, epoch }: IncomingSeal,
): Pick<SecretVaultRecord, 'b2Alerts'> => ({
  b2Alerts: addAlert(b2Alerts, 'failed-seal', `${aikPub}:${epoch}`, core.now()),
});

/** The hidden key that the one of this epoch replaced. */
function hkBefore(pin: RosterPin, epoch: number): string | null {
  const [before, after] = [epoch - 1, epoch].map((at) => pinRosterAt(pin, pin.aikPub, at)?.hk?.hkPub);
  return before && after && before !== after ? hkIdOf(before) : null;
}

/** Takes the key of an identity that another device made, unless the person said that they did not make it. */
function leaveAwaiting(
  core: VaultCore,
  awaiting: AwaitingRecord,
  seals: readonly IncomingSeal[],
): SecretVaultRecord {
  const { ownPin, awaitingKey } = awaiting;
  const start = pinRosterAt(ownPin, ownPin.aikPub, 1);
  if (!start?.linkedStart || start.restoredStart) return awaiting;
  let record: SecretVaultRecord = awaiting;
  for (const entry of seals.filter(({ aikPub, epoch }) => aikPub === ownPin.aikPub && epoch === 1)) {
    const opened = openSeal(record, entry, start);
    if (!opened.ok) {
      if (opened.reason === 'bad-key') record = { ...record, ...failedSeal(core, record, entry) };
      continue;
    }
    const { aikSk, hkSk } = opened.contents;
    if (!aikSk || awaitingKey.no || disowned(record)) {
      wipe(aikSk, hkSk);
      if (aikSk) return record;
      continue;
    }
    const { hkId } = hkFromSecret(hkSk);
    const keychain = record.hk ?? emptyKeychain();
    const hk =
      hkId === headHkId(ownPin) ? setCurrent(keychain, hkSk) : addCached(keychain, { hkId, sk: hkSk });
    const taken = { ...record, aikSk: b64u(aikSk), awaitingKey: undefined, hk };
    wipe(aikSk, hkSk);
    const isStale = taken.pendingKind === 'reset' && !taken.pendingRequest?.link;
    return isStale ? retirePending(taken, core.now()) : taken;
  }
  return record;
}

export async function openKeySeals(
  core: VaultCore,
  userId: string,
  incoming: unknown,
): Promise<{ readonly added: number; readonly holdsHead: boolean }> {
  const loaded = await core.load(userId);
  const nothing = { added: 0, holdsHead: false };
  if (!loaded || !Array.isArray(incoming)) return nothing;
  const seals = incoming.slice(0, SEALS_MAX).filter(isIncoming);
  let record = awaitingListed(loaded) ? leaveAwaiting(core, loaded, seals) : loaded;
  if (!certified(record)) {
    if (record !== loaded) await core.save(record);
    return nothing;
  }
  const { ownPin } = record;
  const head = headHkId(ownPin);
  let added = 0;
  let keychain = record.hk ?? emptyKeychain();
  let anchor: AnchorBlock | undefined = record.anchor;
  for (const entry of seals.toSorted((a, b) => a.epoch - b.epoch)) {
    const roster = pinRosterAt(ownPin, entry.aikPub, entry.epoch);
    if (!roster?.hk || hkIdOf(roster.hk.hkPub) !== entry.hkId) continue;
    const opened = openSeal(record, entry, roster);
    if (!opened.ok) {
      if (opened.reason === 'bad-key') record = { ...record, ...failedSeal(core, record, entry) };
      continue;
    }
    const { hkSk, aikSk } = opened.contents;
    const { hkId } = entry;
    const isNew = !holds(keychain, hkId);
    anchor = opened.contents.anchor ?? anchor;
    keychain = hkId === head ? setCurrent(keychain, hkSk) : addCached(keychain, { hkId, sk: hkSk });
    wipe(hkSk, aikSk);
    if (!isNew) continue;
    added++;
    const prevHkId = hkId === head ? hkBefore(ownPin, entry.epoch) : null;
    if (prevHkId && !keychain.judgedPublisher.includes(hkId))
      core.pendingJudge.set(userId, { hkId, prevHkId });
  }
  await core.save({ ...record, hk: keychain, anchor });
  return { added, holdsHead: head !== null && holds(keychain, head) };
}

export async function resealFor(
  core: VaultCore,
  userId: string,
  sdId: string,
): Promise<SealForDevice | null> {
  const record = await core.load(userId);
  if (!certified(record) || !record.hk || disowned(record)) return null;
  const { ownPin, hk, aikSk } = record;
  const { v2, aikPub, epoch } = ownPin;
  const device = ownPin.devices.find((entry) => entry.sdId === sdId);
  const name = `${userId}\n${sdId}\n${aikPub}:${epoch}`;
  if (!v2 || !device || sdId === sdIdOf(record) || core.resealed.has(name)) return null;
  if (v2.recovery && !record.anchor) return null;
  const start = pinRosterAt(ownPin, aikPub, 1);
  // A device that the identity took over may still lack its key, which travels with the first roster alone.
  const isTakenOver = !!start?.linkedStart && !start.restoredStart && device.addedEpoch === 1;
  const roster = isTakenOver ? start : pinRosterAt(ownPin, aikPub, epoch);
  const hkSk = roster?.hk ? heldHk(hk, hkIdOf(roster.hk.hkPub)) : null;
  if (!roster || !hkSk) return null;
  const aik = isTakenOver ? secretBytes(aikSk) : undefined;
  const anchor = roster.recovery ? record.anchor : undefined;
  const [sealed] = sealsFor(roster, [device], {
    hkSk,
    ...(aik && { aikSk: aik }),
    ...(anchor && { anchor }),
  });
  wipe(hkSk, aik);
  core.resealed.add(name);
  return sealed!;
}

/** Stores whether the person changed the keys themselves; without `aikPub`, the answer is about the latest change. */
export async function answerKeysChanged(
  core: VaultCore,
  userId: string,
  yes: boolean,
  aikPub?: string,
): Promise<void> {
  const record = await core.load(userId);
  if (!record) return;
  const { awaitingKey, ownPin, b2Alerts = [], keysChangedNo = [] } = record;
  const open = b2Alerts.filter(({ kind }) => kind === 'keys-changed').map(({ key }) => key);
  // One yes must not confirm several changes, as the person may not have seen all of them.
  if (yes && !aikPub && open.length > 1) return;
  const target = aikPub ?? open.at(-1) ?? awaitingKey?.aikPub ?? ownPin?.aikPub;
  if (!target) return;
  const later = open.includes(target) ? open.slice(open.indexOf(target) + 1) : [];
  const answered = yes ? [target] : [target, ...(aikPub ? later : open)];
  const isAnswered = (key: string) => answered.includes(key);
  await core.save({
    ...record,
    keysChangedNo: yes ? keysChangedNo.filter((key) => !isAnswered(key)) : disownedAfter(record, answered),
    b2Alerts: withoutAlerts(record.b2Alerts, ({ kind, key }) => kind === 'keys-changed' && isAnswered(key)),
    ...(awaitingKey &&
      isAnswered(awaitingKey.aikPub) && {
        awaitingKey: { ...awaitingKey, ok: yes || undefined, no: !yes || undefined },
      }),
  });
}
