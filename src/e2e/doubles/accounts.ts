// Accounts for tests: keys that are the same in every run, and valid rosters for tests to alter.
import { b64u } from '../bytes';
import { aikPubOf, type SecretDeviceKeys, secretDeviceKeysFrom } from '../keys';
import { rosterDeviceOf } from '../roster/rosterDevice';
import type { RecoveryEntry, RosterDevice, SecretRoster, SecretRosterV2 } from '../roster/rosterTypes';
import { rosterHash, ZERO_HASH_B64 } from '../roster/rosterV1';
import { encodeRosterV2, VIA } from '../roster/rosterV2';

export const seedOf = (n: number) => new Uint8Array(32).fill(n);

/** The keys of test device number `n`. */
export const deviceKeys = (n: number): SecretDeviceKeys => secretDeviceKeysFrom(seedOf(n), seedOf(n));

export const deviceV1 = (n: number, addedEpoch = 1): RosterDevice =>
  rosterDeviceOf(deviceKeys(n), `Device ${n}`, 'android', 1_700_000_000_000 + n, addedEpoch);

export const deviceV2 = (n: number, addedEpoch = 1, via: number = VIA.first): RosterDevice => ({
  ...deviceV1(n, addedEpoch),
  via,
});

export const aik = seedOf(201);
export const aikPub = b64u(aikPubOf(aik));
export const otherAik = seedOf(202);
export const otherAikPub = b64u(aikPubOf(otherAik));

/** A public X25519 key for hidden keys and recovery entries. */
export const xPubOf = (n: number): string => b64u(deviceKeys(n).xPub);

export const recoveryOf = (n: number, recAddedEpoch = 1): RecoveryEntry => ({
  recPub: xPubOf(n),
  recAuthPub: b64u(deviceKeys(n).edPub),
  recAddedAt: 1_700_000_000_000,
  recAddedEpoch,
});

export const startV1: SecretRoster = {
  userId: 'ana',
  aikPub,
  epoch: 1,
  prevHash: ZERO_HASH_B64,
  devices: [deviceV1(1)],
};

export const startV2: SecretRosterV2 = {
  ...startV1,
  linkedStart: false,
  restoredStart: false,
  devices: [deviceV2(1)],
  hk: { hkPub: xPubOf(101), hkEpoch: 1 },
  recovery: null,
};

export const headOfV2 = (roster: SecretRosterV2) => ({ roster, hash: rosterHash(encodeRosterV2(roster)) });

/** The next roster of the same identity, with these changes. */
export const successorOf = (
  roster: SecretRosterV2,
  changes: Partial<SecretRosterV2> = {},
): SecretRosterV2 => ({
  ...roster,
  linkedStart: false,
  restoredStart: false,
  epoch: roster.epoch + 1,
  prevHash: headOfV2(roster).hash,
  ...changes,
});
