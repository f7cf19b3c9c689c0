// One attempt to bring the account's secret chats back with the recovery key. All of it stays in memory until the
// roster that adds this device is signed.
import { type Bytes, b64u, wipe } from '../../../e2e/bytes';
import type { Keychain, KeychainSteps } from '../../../e2e/devices/keychain';
import {
  deriveRecoveryKeys,
  openRecoveryBlob,
  parseRecoveryCode,
  parseRecoveryQr,
  type RecoveryBlob,
  type RecoveryKeys,
  zeroRecovery,
} from '../../../e2e/devices/recovery';
import { aikPubOf } from '../../../e2e/keys';
import type { SecretPlatform } from '../../../e2e/labels';
import type { ChainLink, HkListing, RosterPin } from '../../../e2e/roster/rosterTypes';
import type { BackWalk, ChainStart } from '../backWalk';
import type { VaultCore } from '../core';
import { ensure } from '../identity/identity';
import type { RestoreBeginResult, RestoreBlobResult, RestoreFrame, RestoreVerdict } from '../types';

const RUN_MAX_MS = 15 * 60_000;

/** What an attempt learns from the server; the next attempt starts without it. */
interface RestoreWalk {
  pin?: RosterPin;
  /** The first roster of the identity that the blob holds. */
  start?: ChainStart;
  /** The link from the identity before the blob's. */
  inbound?: ChainLink;
  back?: BackWalk;
  verdict?: RestoreVerdict;
  listing?: HkListing;
  keychain?: Keychain;
  keychainSteps?: KeychainSteps;
  frame?: RestoreFrame;
}

export interface OpenedBlob extends RecoveryBlob {
  readonly aikPub: string;
  readonly updatedAt?: number;
}

export interface RestoreRun {
  readonly rk: Bytes;
  readonly keys: RecoveryKeys;
  readonly at: number;
  blob?: OpenedBlob;
  walk: RestoreWalk;
  /** Hidden keys from an attempt that failed because the server had taken another roster first. */
  keptKeychain?: Keychain;
}

export function restoreEnd(core: VaultCore, userId: string): void {
  const run = core.restores.get(userId);
  if (!run) return;
  core.restores.delete(userId);
  zeroRecovery(run.keys);
  wipe(run.rk, run.blob?.aikSk, run.blob?.hkSk);
}

export function liveRestore(core: VaultCore, userId: string): RestoreRun | null {
  const run = core.restores.get(userId);
  if (!run) return null;
  if (core.now() - run.at <= RUN_MAX_MS) return run;
  restoreEnd(core, userId);
  return null;
}

export async function restoreBegin(
  core: VaultCore,
  userId: string,
  input: { readonly code: string } | { readonly qr: string },
  label: string,
  platform: SecretPlatform,
): Promise<RestoreBeginResult> {
  const record = await ensure(core, userId, label, platform);
  if (record.aikSk || record.awaitingKey) return { ok: false, reason: 'state' };
  let rk: Bytes | null;
  if ('qr' in input) rk = parseRecoveryQr(input.qr, userId);
  else {
    const parsed = parseRecoveryCode(input.code);
    if (!parsed.ok) return parsed;
    rk = parsed.rk;
  }
  if (!rk) return { ok: false, reason: 'chars' };
  restoreEnd(core, userId);
  core.restores.set(userId, { rk, keys: deriveRecoveryKeys(rk, userId), at: core.now(), walk: {} });
  return { ok: true };
}

export function restoreBlob(
  core: VaultCore,
  userId: string,
  text: unknown,
  updatedAt: unknown,
): RestoreBlobResult {
  const run = liveRestore(core, userId);
  if (!run) return { ok: false, reason: 'state' };
  if (typeof text !== 'string' || text === '') return { ok: false, reason: 'none' };
  const opened = openRecoveryBlob(text, userId, run.keys);
  if (!opened.ok) return opened;
  wipe(run.blob?.aikSk, run.blob?.hkSk);
  const blob = {
    ...opened.contents,
    aikPub: b64u(aikPubOf(opened.contents.aikSk)),
    ...(Number.isSafeInteger(updatedAt) && { updatedAt: updatedAt as number }),
  };
  run.blob = blob;
  run.walk = {};
  return { ok: true, ask: { aikPub: blob.aikPub, sinceEpoch: 0 } };
}
