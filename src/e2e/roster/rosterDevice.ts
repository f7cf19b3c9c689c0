// One device's entry in a roster: making it, and its bytes, which both roster versions share.
import {
  type Bytes,
  b64u,
  compareBytes,
  concat,
  fromB64,
  isWholeNumber,
  lp,
  type Reader,
  u32be,
  u64be,
} from '../bytes';
import { demand } from '../errors';
import { isAcceptableSigningPub, isCanonicalX25519Pub, type SecretDeviceKeys, sdIdOf } from '../keys';
import { isSecretLabel, platformCode, platformFromCode, type SecretPlatform } from '../labels';
import { SECRET_SDID_BYTES } from '../limits';
import type { RosterDevice } from './rosterTypes';

export const rosterDeviceOf = (
  keys: Pick<SecretDeviceKeys, 'xPub' | 'edPub'>,
  label: string,
  platform: SecretPlatform,
  addedAt: number,
  addedEpoch: number,
): RosterDevice => ({
  sdId: sdIdOf(keys.edPub),
  xPub: b64u(keys.xPub),
  edPub: b64u(keys.edPub),
  label,
  platform,
  addedAt,
  addedEpoch,
});

/** Equal in all the fields that version 1 knows. */
export const sameDevice = (a: RosterDevice, b: RosterDevice): boolean =>
  a.sdId === b.sdId &&
  a.xPub === b.xPub &&
  a.edPub === b.edPub &&
  a.label === b.label &&
  a.platform === b.platform &&
  a.addedAt === b.addedAt &&
  a.addedEpoch === b.addedEpoch;

interface CheckedDevice {
  readonly device: RosterDevice;
  readonly sdId: Bytes;
  readonly xPub: Bytes;
  readonly edPub: Bytes;
}

export function checkDevice(device: RosterDevice, rosterEpoch: number): CheckedDevice {
  const sdId = fromB64(device.sdId, SECRET_SDID_BYTES, 'sdId');
  const xPub = fromB64(device.xPub, 32, 'xPub');
  const edPub = fromB64(device.edPub, 32, 'edPub');
  demand(isCanonicalX25519Pub(xPub), 'bad-roster', 'xPub not acceptable');
  demand(isAcceptableSigningPub(edPub), 'bad-roster', 'edPub not acceptable');
  demand(sdIdOf(edPub) === device.sdId, 'bad-roster', 'sdId does not match edPub');
  demand(isSecretLabel(device.label), 'bad-roster', 'label');
  demand(isWholeNumber(device.addedEpoch, 1, rosterEpoch), 'bad-roster', 'addedEpoch');
  return { device, sdId, xPub, edPub };
}

/** Sorts devices by id, the order in which every roster lists them. */
export function inRosterOrder(devices: readonly CheckedDevice[]): CheckedDevice[] {
  const sorted = [...devices].sort((a, b) => compareBytes(a.sdId, b.sdId));
  const distinct = new Set(sorted.map(({ device }) => device.sdId));
  demand(distinct.size === sorted.length, 'bad-roster', 'duplicate sdId');
  return sorted;
}

export const deviceBytes = ({ device, sdId, xPub, edPub }: CheckedDevice): Bytes =>
  concat(
    sdId,
    xPub,
    edPub,
    lp(device.label),
    Uint8Array.of(platformCode(device.platform)),
    u64be(device.addedAt),
    u32be(device.addedEpoch),
  );

export const readDevice = (reader: Reader): RosterDevice => ({
  sdId: b64u(reader.take(SECRET_SDID_BYTES)),
  xPub: b64u(reader.take(32)),
  edPub: b64u(reader.take(32)),
  label: reader.str(),
  platform: platformFromCode(reader.u8()),
  addedAt: reader.u64(),
  addedEpoch: reader.u32(),
});
