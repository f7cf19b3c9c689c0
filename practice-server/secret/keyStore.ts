// Hidden keys travel between an account's devices through the server: sealed to single devices, or in bundles that
// a newer key opens.
import { isHkBundleShape, isKeySealShape } from '../../src/e2e/devices/hiddenKeys';
import { SECRET_HK_BUNDLES_PAGE, SECRET_KEY_SEALS_FRAME_MAX } from '../../src/e2e/limits';
import type { OpenedRoster } from '../../src/e2e/roster/rosterTypes';
import { hkIdOf } from '../../src/e2e/roster/rosterV2';
import type { Frame } from '../../src/vocabulary/chat/outbox';
import type { FrameHandlers } from '../concern';
import { objects, text, texts } from '../fields';
import type { Hub } from '../hub';
import type { Account } from '../people/accounts';
import { lineTo, notice, speaksAs } from './devices';
import { tell } from './dishonesty';
import {
  type AccountSecrets,
  currentOf,
  devicesOf,
  headHkId,
  headOf,
  isListed,
  type StoredBundle,
  type StoredSeal,
  secretsOf,
} from './secretRecords';

function storeSeal(account: Account, sdId: string, seal: StoredSeal, hub: Hub): void {
  const { seals } = secretsOf(account);
  seals.set(sdId, [...(seals.get(sdId) ?? []), seal].slice(-SECRET_KEY_SEALS_FRAME_MAX));
  const client = lineTo(account.id, sdId, hub);
  if (client) tell(client, { type: 'secret-key-seals', seals: [seal] }, hub);
}

/** Keeps the bundle published with the key beside a later one of the same device, as others judge the device by it. */
function storeBundle({ bundles }: AccountSecrets, hkId: string, made: StoredBundle): void {
  const others = (bundles.get(hkId) ?? []).filter(
    (one) => one.madeBySdId !== made.madeBySdId || one.fromPublish !== made.fromPublish,
  );
  bundles.set(hkId, [...others, made]);
}

/** Notes which old keys a device has taken over. One that every listed device has taken over is deleted. */
function acknowledge(secrets: AccountSecrets, sdId: string, hkIds: readonly string[]): void {
  const head = headHkId(secrets);
  for (const hkId of hkIds) {
    if (hkId === head || !secrets.bundles.has(hkId)) continue;
    const acks = new Set(secrets.acks.get(hkId)).add(sdId);
    secrets.acks.set(hkId, acks);
    if (!devicesOf(secrets).every((device) => acks.has(device.sdId))) continue;
    secrets.bundles.delete(hkId);
    secrets.acks.delete(hkId);
  }
}

/** Stores the seals and the bundle that came with an accepted roster. */
export function storeKeys(
  account: Account,
  madeBySdId: string,
  { roster, version }: OpenedRoster,
  keys: Frame,
  hub: Hub,
): void {
  if (version !== 2 || !roster.hk) return;
  const secrets = secretsOf(account);
  const hkId = hkIdOf(roster.hk.hkPub);
  const { aikPub, epoch } = roster;
  for (const entry of objects(keys, 'seals')) {
    const [sdId, seal] = [text(entry, 'sdId'), text(entry, 'seal')];
    if (isListed(secrets, sdId)) storeSeal(account, sdId, { seal, aikPub, epoch, hkId }, hub);
  }
  const bundle = text(keys, 'hkBundle');
  if (isHkBundleShape(bundle)) storeBundle(secrets, hkId, { bundle, madeBySdId, fromPublish: true });
  acknowledge(secrets, madeBySdId, texts(keys, 'openedRetained'));
}

export const keyFrames: FrameHandlers = {
  'secret-key-seals-req'(from, _frame, hub) {
    const seals = secretsOf(from.account).seals.get(speaksAs(from)) ?? [];
    tell(from, { type: 'secret-key-seals', seals }, hub);
  },
  'secret-key-seal-put'(from, frame, hub) {
    const secrets = secretsOf(from.account);
    const [sdId, seal] = [text(frame, 'sdId'), text(frame, 'seal')];
    const identity = currentOf(secrets);
    if (!identity || !speaksAs(from) || !isListed(secrets, sdId) || !isKeySealShape(seal)) return;
    // The seal for a device that a new identity took over belongs to that identity's first roster, which carries its
    // key; any other seal belongs to the newest roster.
    const start = identity.chain[0]!.opened;
    const isTakenOver =
      start.version === 2 &&
      start.roster.linkedStart &&
      !start.roster.restoredStart &&
      start.roster.devices.some((device) => device.sdId === sdId);
    const { roster, version } = isTakenOver ? start : headOf(identity);
    if (version !== 2 || !('hk' in roster) || !roster.hk) return;
    const { aikPub, epoch } = roster;
    storeSeal(from.account, sdId, { seal, aikPub, epoch, hkId: hkIdOf(roster.hk.hkPub) }, hub);
  },
  'secret-seal-request'(from, _frame, hub) {
    const sdId = speaksAs(from);
    tell(
      from,
      { type: 'secret-seal-request-result', ok: !!sdId, ...(!sdId && { refused: 'not-claimed' }) },
      hub,
    );
    if (sdId) notice(from.account.id, { kind: 'seal-requested', sdId }, hub);
  },
  'secret-hk-retained-req'(from, _frame, hub) {
    const { bundles, acks } = secretsOf(from.account);
    const retained = [...bundles].map(([hkId, made]) => ({
      hkId,
      makers: [...new Set(made.map(({ madeBySdId }) => madeBySdId))],
      ...(acks.get(hkId)?.has(speaksAs(from)) && { ackedByYou: true }),
    }));
    tell(from, { type: 'secret-hk-retained', retained }, hub);
  },
  'secret-hk-bundles-req'(from, frame, hub) {
    const hkId = text(frame, 'hkId');
    const all = secretsOf(from.account).bundles.get(hkId) ?? [];
    const start = Number(text(frame, 'cursor')) || 0;
    const end = start + SECRET_HK_BUNDLES_PAGE;
    const bundles = all.slice(start, end);
    const cursor = end < all.length ? { cursor: String(end) } : {};
    tell(from, { type: 'secret-hk-bundles', hkId, bundles, ...cursor }, hub);
  },
  'secret-hk-bundle-put'(from, frame, hub) {
    const sdId = speaksAs(from);
    const secrets = secretsOf(from.account);
    const [hkId, bundle] = [text(frame, 'hkId'), text(frame, 'bundle')];
    if (!sdId || hkId !== headHkId(secrets)) return;
    if (isHkBundleShape(bundle)) {
      storeBundle(secrets, hkId, { bundle, madeBySdId: sdId });
      for (const client of hub.clientsOf(from.account.id)) {
        const what = { type: 'secret-notice', notice: { kind: 'hk-bundle' }, at: hub.world.now() };
        if (client !== from) tell(client, what, hub);
      }
    }
    acknowledge(secrets, sdId, texts(frame, 'openedRetained'));
    tell(from, { type: 'secret-hk-bundle-put-result', hkId }, hub);
  },
};
