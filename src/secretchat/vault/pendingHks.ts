// Hidden keys that this device made or was given, until the account's own chain shows what became of them.
import { wipe } from '../../e2e/bytes';
import { hkFromSecret } from '../../e2e/devices/hiddenKeys';
import { addCached, emptyKeychain, type Keychain, setCurrent } from '../../e2e/devices/keychain';
import { everHkIds } from '../../e2e/roster/pin';
import { hkIdOf } from '../../e2e/roster/rosterV2';
import { appended, certified, type PendingHk, type SecretVaultRecord, secretBytes } from './record';

const PENDING_MAX = 4;

export const withPendingHk = (
  pendingHks: readonly PendingHk[] | undefined,
  entry: PendingHk,
): readonly PendingHk[] => appended(pendingHks, entry, PENDING_MAX);

/** Puts a key into the keychain: as the current one, or beside it. */
function taken(keychain: Keychain | undefined, secret: string, asCurrent: boolean): Keychain {
  const sk = secretBytes(secret);
  const held = keychain ?? emptyKeychain();
  const next = asCurrent ? setCurrent(held, sk) : addCached(held, { hkId: hkFromSecret(sk).hkId, sk });
  wipe(sk);
  return next;
}

function settleJoinHk(record: SecretVaultRecord): SecretVaultRecord {
  const { joinHk, hk } = record;
  if (!joinHk || !certified(record)) return record;
  const sk = secretBytes(joinHk);
  const { hkId, hkPub } = hkFromSecret(sk);
  wipe(sk);
  const isHead = record.ownPin.v2?.hk?.hkPub === hkPub;
  const isKnown = isHead || everHkIds(record.ownPin).has(hkId);
  return { ...record, joinHk: undefined, hk: isKnown ? taken(hk, joinHk, isHead) : (hk ?? emptyKeychain()) };
}

export function settlePendingHks(before: SecretVaultRecord): SecretVaultRecord {
  const record = settleJoinHk(before);
  const { ownPin, pendingHks } = record;
  if (!pendingHks?.length || !ownPin || ownPin.partial || ownPin.tampered) return record;
  const mine = certified(record);
  const ever = everHkIds(ownPin);
  const left: PendingHk[] = [];
  let { hk, anchor } = record;
  for (const entry of pendingHks) {
    if (entry.aikPub !== ownPin.aikPub || ownPin.epoch < entry.epoch) left.push(entry);
    else if (mine && ownPin.v2?.hk?.hkPub === entry.hkPub) {
      hk = taken(hk, entry.sk, true);
      if (entry.anchor && entry.anchor.recPub === ownPin.v2.recovery?.recPub) anchor = entry.anchor;
    } else if (mine && ever.has(hkIdOf(entry.hkPub))) hk = taken(hk, entry.sk, false);
  }
  return { ...record, hk, anchor, pendingHks: left };
}
