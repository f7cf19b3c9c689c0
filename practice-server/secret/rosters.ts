import { isRecoveryBlobShape } from '../../src/e2e/devices/recovery';
import { SECRET_LINKED_CHAINS_KEPT } from '../../src/e2e/limits';
import type { OpenedRoster } from '../../src/e2e/roster/rosterTypes';
import { devicesMissing } from '../../src/e2e/roster/rosterV1';
import type { Frame } from '../../src/vocabulary/chat/outbox';
import type { FrameHandlers } from '../concern';
import { number, text } from '../fields';
import type { Client, Hub } from '../hub';
import type { Account } from '../people/accounts';
import { claimFor, notice, speaksAs } from './devices';
import { tell, tellAccount } from './dishonesty';
import { storeKeys } from './keyStore';
import { claimedIn, entryOf, followsHead, sealsFit, startsChain } from './rosterJudge';
import {
  type AccountSecrets,
  currentOf,
  headOf,
  type Identity,
  namedHead,
  pageSizesIn,
  secretsOf,
} from './secretRecords';

export const fieldsOf = (frame: Frame, name: string): Frame => {
  const value = frame[name];
  return (value && typeof value === 'object' ? value : {}) as Frame;
};

export const answerWrite = (to: Client, op: string, refused: string | null, hub: Hub, more = {}): void =>
  tell(to, { type: 'secret-result', op, ok: refused === null, ...(refused && { refused }), ...more }, hub);

/**
 * Rosters of the named identity after an epoch, or of the current one from its start. Identities that the account left
 * long ago are forgotten.
 */
function rosterPage(userId: string, { identities }: AccountSecrets, frame: Frame, size: number): Frame {
  const current = identities.at(-1);
  const oldest = identities.length - 1 - SECRET_LINKED_CHAINS_KEPT;
  const asked = identities.findIndex(({ aikPub }, at) => at >= oldest && aikPub === frame.aikPub);
  const at = asked < 0 ? identities.length - 1 : asked;
  const identity = identities[at];
  const rest = identity?.chain.slice(asked < 0 ? 0 : (number(frame, 'sinceEpoch') ?? 0)) ?? [];
  const links = identities.slice(at + 1).map(({ inbound }) => inbound);
  const inbound = identity?.inbound;
  return {
    type: 'secret-roster',
    userId,
    entries: rest.slice(0, size).map(({ signed }) => signed),
    more: rest.length > size,
    ...(current && { current: namedHead(current) }),
    ...(inbound && { inbound }),
    ...(identity !== current && { chainAikPub: identity!.aikPub }),
    ...(links.length > 0 && links.every(Boolean) && { links }),
    ...(identity === current && inbound && { link: { fromAikPub: inbound.fromAikPub, sig: inbound.link } }),
  };
}

/** Tells the account's devices that the roster has changed, and which devices or recovery key came or went. */
export function tellRoster(account: Account, before: OpenedRoster | null, hub: Hub): void {
  const identity = currentOf(secretsOf(account))!;
  const { aikPub, epoch } = namedHead(identity);
  tellAccount(account.id, { type: 'secret-roster-changed', userId: account.id, aikPub, epoch }, hub);
  const next = headOf(identity);
  if (!before || before.roster.aikPub !== aikPub) return;
  const [old, now] = [before.roster.devices, next.roster.devices];
  for (const { sdId, label } of devicesMissing(now, old)) {
    notice(account.id, { kind: 'device-added', sdId, label }, hub);
  }
  for (const { sdId } of devicesMissing(old, now)) notice(account.id, { kind: 'device-removed', sdId }, hub);
  const recoveryOf = (opened: OpenedRoster) => (opened.version === 2 && opened.roster.recovery?.recPub) || '';
  const [had, has] = [recoveryOf(before), recoveryOf(next)];
  if (had !== has) notice(account.id, { kind: has ? 'recovery-added' : 'recovery-removed' }, hub);
}

/** Takes over the recovery blob that belongs to the account's newest roster. */
export function storeBlob(secrets: AccountSecrets, frame: Frame, hub: Hub): void {
  const head = headOf(currentOf(secrets)!);
  const blob = text(frame, 'blob');
  if (head.version === 1 || !head.roster.recovery) secrets.recovery = null;
  else if (isRecoveryBlobShape(blob)) secrets.recovery = { blob, updatedAt: hub.world.now() };
}

const isRotated = (head: OpenedRoster, next: OpenedRoster): boolean =>
  next.version === 2 &&
  next.roster.hk !== null &&
  (head.version === 1 || head.roster.hk?.hkPub !== next.roster.hk.hkPub);

function publish(from: Client, frame: Frame, hub: Hub): string | null {
  const secrets = secretsOf(from.account);
  const identity = currentOf(secrets);
  if (!identity) return 'no-identity';
  const entry = entryOf(frame, from.account.id);
  if (!entry) return 'invalid';
  const head = headOf(identity);
  // The device publishes the same roster again, because the first answer was lost.
  if (entry.opened.hash === head.hash) return null;
  const sdId = speaksAs(from);
  if (!sdId) return 'not-claimed';
  if (entry.opened.roster.prevHash !== head.hash) return 'stale';
  const keys = fieldsOf(frame, 'keys');
  if (!followsHead(secrets, identity, entry.opened)) return 'invalid';
  if (isRotated(head, entry.opened) && !sealsFit(entry.opened, keys, sdId)) return 'invalid';
  identity.chain.push(entry);
  storeKeys(from.account, sdId, entry.opened, keys, hub);
  storeBlob(secrets, frame, hub);
  tellRoster(from.account, head, hub);
  return null;
}

function setUp(from: Client, frame: Frame, hub: Hub): string | null {
  const secrets = secretsOf(from.account);
  const entry = entryOf(frame, from.account.id);
  const current = currentOf(secrets);
  if (current) return entry?.opened.hash === current.chain[0]!.opened.hash ? null : 'exists';
  const device = entry && startsChain(entry.opened) && claimedIn(entry.opened, text(frame, 'claimSig'), from);
  if (!entry || !device) return 'invalid';
  const identity: Identity = { aikPub: entry.opened.roster.aikPub, chain: [entry] };
  secrets.identities.push(identity);
  claimFor(from, device.sdId, hub);
  notice(from.account.id, { kind: 'identity-created', label: device.label }, hub);
  tellRoster(from.account, null, hub);
  return null;
}

export const rosterFrames: FrameHandlers = {
  'secret-roster-req'(from, frame, hub) {
    const userId = text(frame, 'userId');
    const whose = hub.world.accounts.get(userId);
    const isKnown = whose && (whose === from.account || whose.friends.has(from.account.id));
    if (isKnown) tell(from, rosterPage(userId, secretsOf(whose), frame, pageSizesIn(hub.world).rosters), hub);
    else tell(from, { type: 'secret-roster-refused', userId, reason: 'not-friends' }, hub);
  },
  'secret-identity-publish': (from, frame, hub) => answerWrite(from, 'publish', setUp(from, frame, hub), hub),
  'secret-roster-publish': (from, frame, hub) => answerWrite(from, 'roster', publish(from, frame, hub), hub),
};
