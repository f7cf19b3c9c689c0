// What the screens may know of this device's part in the secret chats.
import { b64u } from '../../e2e/bytes';
import { deviceFingerprint } from '../../e2e/devices/safety';
import { hkIdOf } from '../../e2e/roster/rosterV2';
import type { VaultCore } from './core';
import {
  awaitingListed,
  certified,
  type DeviceSecrets,
  disowned,
  keysOf,
  restorable,
  type SecretVaultRecord,
  soleDevice,
} from './record';
import type { SecretVaultView } from './types';

export const fingerprintOf = (secrets: DeviceSecrets): readonly string[] =>
  deviceFingerprint(b64u(keysOf(secrets).edPub));

const inQuestion = ({ b2Alerts = [], ownPin }: SecretVaultRecord) =>
  b2Alerts.some(({ kind, key }) => kind === 'keys-changed' && key === ownPin?.aikPub) && {
    inQuestion: true as const,
  };

export function stateOf(record: SecretVaultRecord | null): SecretVaultView {
  if (!record) return { kind: 'none' };
  const { sdId } = keysOf(record);
  const fingerprint = fingerprintOf(record);
  const sole = soleDevice(record) && { sole: true as const };
  const waits = record.freshStart && { freshStartAt: record.freshStart.landsAt };
  if (certified(record)) {
    const { aikPub, epoch, devices, v2 } = record.ownPin;
    return {
      kind: 'certified',
      sdId,
      aikPub,
      epoch,
      fingerprint,
      devices: devices.map(({ sdId, label, platform }) => ({ sdId, label, platform })),
      ...sole,
      ...(disowned(record) && { disowned: true }),
      ...inQuestion(record),
      ...(v2 && { v2: true }),
      ...(v2?.hk && { headHkId: hkIdOf(v2.hk.hkPub) }),
      ...(v2?.recovery && { recoveryKey: true }),
      ...(v2?.recovery && v2.recovery.recPub !== record.anchor?.recPub && { lacksAnchor: true }),
      ...waits,
    };
  }
  const { ownPin, aikSk, awaitingKey, pendingKind } = record;
  return {
    kind: 'device',
    sdId,
    pendingReset: pendingKind === 'reset',
    fingerprint,
    ...(pendingKind === 'create' && { pendingSetup: true }),
    ...(aikSk && ownPin?.tampered && { red: true }),
    ...(restorable(record) >= 0 && { displaced: true }),
    ...(awaitingListed(record) && {
      awaitingKey: awaitingKey?.ok ? 'answered' : 'asked',
      ownAikPub: record.ownPin.aikPub,
      ownEpoch: record.ownPin.epoch,
      ...inQuestion(record),
    }),
    ...sole,
    ...waits,
  };
}

export const state = async (core: VaultCore, userId: string): Promise<SecretVaultView> =>
  stateOf(await core.load(userId));
