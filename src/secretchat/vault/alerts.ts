// What the person should see of the secret chats until they have answered it, and when to remind them of a recovery key.
import { fromB64 } from '../../e2e/bytes';
import { orNull } from '../../e2e/errors';
import { SECRET_NUDGE_AFTER_MS } from '../../e2e/limits';
import type { HeadAlert } from '../../e2e/message/headAudit';
import { decodeHeaderB64, ENVELOPE_V2_VERSION } from '../../e2e/message/header';
import { ctBytes, verifyMessage } from '../../e2e/message/messageKeys';
import { markSplitView, pinHashAt } from '../../e2e/roster/pin';
import type { RosterPin } from '../../e2e/roster/rosterTypes';
import { pinFor, savePin } from './contactPins';
import type { VaultCore } from './core';
import { certified } from './record';
import type { SecretAlert, SecretAlertKind, SecretNudge } from './types';

const ALERTS_MAX = 64;
/** Alerts that only the person can remove; otherwise a server could push them out with many others. */
const LASTING: readonly SecretAlertKind[] = ['keys-changed', 'recovery-dropped'];

/** Returns the very same list when the alert is in it already. */
export function addAlert(
  alerts: readonly SecretAlert[] = [],
  kind: SecretAlertKind,
  key: string,
  now: number,
): readonly SecretAlert[] {
  if (alerts.some((alert) => alert.kind === kind && alert.key === key)) return alerts;
  const all = [...alerts, { kind, key, at: now }];
  if (all.length <= ALERTS_MAX) return all;
  const routine = all.findIndex((alert) => !LASTING.includes(alert.kind));
  return all.toSpliced(Math.max(routine, 0), 1);
}

export const withoutAlerts = (
  alerts: readonly SecretAlert[] | undefined,
  drops: (alert: SecretAlert) => boolean,
): readonly SecretAlert[] | undefined =>
  alerts?.some(drops) ? alerts.filter((alert) => !drops(alert)) : alerts;

export const isRecoveryDropped = ({ kind }: SecretAlert): boolean => kind === 'recovery-dropped';

/** Leaves out the lost recovery key, of which `nudge` tells. */
export const alertsOf = async (core: VaultCore, userId: string): Promise<readonly SecretAlert[]> =>
  withoutAlerts((await core.load(userId))?.b2Alerts, isRecoveryDropped) ?? [];

export async function ackAlert(
  core: VaultCore,
  userId: string,
  kind: SecretAlertKind,
  key: string,
): Promise<void> {
  // These alerts need an answer, not just an OK: see `answerKeysChanged`.
  if (kind === 'keys-changed') return;
  const record = await core.load(userId);
  const b2Alerts = withoutAlerts(record?.b2Alerts, (alert) => alert.kind === kind && alert.key === key);
  if (record && b2Alerts !== record.b2Alerts) await core.save({ ...record, b2Alerts });
}

export async function noteHeadAlert(
  core: VaultCore,
  userId: string,
  kind: HeadAlert,
  key: string,
): Promise<void> {
  const record = await core.load(userId);
  if (!certified(record)) return;
  const b2Alerts = addAlert(record.b2Alerts, kind, key, core.now());
  if (b2Alerts !== record.b2Alerts) await core.save({ ...record, b2Alerts });
}

interface SignedMessage {
  readonly header: string;
  readonly ct: string;
  readonly sig: string;
}

/** Whether a device that the pin lists signed that it saw another roster than the pinned one. */
function provesSplit(pin: RosterPin, userId: string, { header: text, ct, sig }: SignedMessage): boolean {
  const { header, bytes } = decodeHeaderB64(text);
  const { from, to, version } = header;
  if (version !== ENVELOPE_V2_VERSION || from.userId !== pin.userId || to.userId !== userId) return false;
  if (from.aikPub !== pin.aikPub || from.head === undefined) return false;
  const sender = pin.devices.find((device) => device.sdId === from.sdId);
  if (!sender || sender.addedEpoch > from.epoch) return false;
  const ciphertext = ctBytes(ct, ENVELOPE_V2_VERSION);
  if (
    !ciphertext ||
    !verifyMessage({ edPub: fromB64(sender.edPub, 32, 'edPub'), headerBytes: bytes, ciphertext, sig })
  )
    return false;
  const known = pinHashAt(pin, from.aikPub, from.epoch);
  return !!known && known !== from.head;
}

/** Marks the contact's pin, and returns it, when the message proves that the server shows different rosters. */
export async function noteSplitView(
  core: VaultCore,
  userId: string,
  contactId: string,
  message: SignedMessage,
): Promise<RosterPin | null> {
  const record = await core.load(userId);
  const pin = await pinFor(core, userId, contactId);
  if (!certified(record) || !pin || pin.tampered) return null;
  if (!orNull(() => provesSplit(pin, userId, message))) return null;
  const marked = markSplitView(pin, core.now());
  await savePin(core, record, contactId, marked);
  return marked;
}

const lacksKey = ({ v2 }: RosterPin): boolean => !!v2 && !v2.recovery;

/**
 * Whether losing this device would mean losing the secret chats: no other device is listed, and there is no recovery
 * key.
 */
export const loneWithoutKey = (pin: RosterPin): boolean => lacksKey(pin) && pin.devices.length === 1;

export async function nudge(core: VaultCore, userId: string): Promise<{ readonly kind: SecretNudge } | null> {
  const record = await core.load(userId);
  if (!certified(record)) return null;
  const { nudgeDismissed, certifiedAt, ownPin } = record;
  // The account may have got a new recovery key before this device got its keys.
  if (lacksKey(ownPin) && record.b2Alerts?.some(isRecoveryDropped)) return { kind: 'dropped' };
  if (nudgeDismissed || certifiedAt === undefined || !loneWithoutKey(ownPin)) return null;
  return core.now() - certifiedAt >= SECRET_NUDGE_AFTER_MS ? { kind: 'single' } : null;
}

export async function dismissNudge(core: VaultCore, userId: string, kind: SecretNudge): Promise<void> {
  const record = await core.load(userId);
  if (!record) return;
  await core.save(
    kind === 'single'
      ? { ...record, nudgeDismissed: true }
      : { ...record, b2Alerts: withoutAlerts(record.b2Alerts, isRecoveryDropped) },
  );
}
