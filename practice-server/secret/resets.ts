// Gives an account a new identity: at once when a device with its secret chats or the recovery key vouches for it,
// otherwise only after days in which such a device can stop the reset.
import { verifyRestoreAuth } from '../../src/e2e/devices/recovery';
import { SECRET_RESET_DELAY_MS } from '../../src/e2e/limits';
import { verifyResetCheck, verifyVeto } from '../../src/e2e/roster/statements';
import type { Frame } from '../../src/vocabulary/chat/outbox';
import { MINUTE_MS } from '../../src/vocabulary/dates/calendar';
import type { FrameHandlers } from '../concern';
import { text, texts } from '../fields';
import { type Answer, json, type Route } from '../http/routes';
import type { Client, Hub } from '../hub';
import { newId } from '../ids';
import type { Account } from '../people/accounts';
import { claimFor, notice, revokeDevices } from './devices';
import { tell } from './dishonesty';
import { storeKeys } from './keyStore';
import { claimedIn, entryOf, followsHead, sealsFit, successorIdentity } from './rosterJudge';
import { answerWrite, fieldsOf, storeBlob, tellRoster } from './rosters';
import { type AccountSecrets, currentOf, headOf, type Identity, lineOf, secretsOf } from './secretRecords';

/** After a reset for which the old identity didn't vouch, nobody can open the keys that were sealed for it. */
function forgetKeys(secrets: AccountSecrets): void {
  secrets.seals.clear();
  secrets.bundles.clear();
  secrets.acks.clear();
}

function reset(from: Client, frame: Frame, hub: Hub): { refused: string | null; landsAt?: number } {
  const { account, session } = from;
  const secrets = secretsOf(account);
  const current = currentOf(secrets);
  if (!current) return { refused: 'no-identity' };
  const entry = entryOf(frame, account.id);
  if (entry && entry.opened.hash === current.chain[0]!.opened.hash) return { refused: null };
  const link = text(frame, 'link');
  const identity = entry && successorIdentity(secrets, entry, link);
  const device = entry && claimedIn(entry.opened, text(frame, 'claimSig'), from);
  const keys = fieldsOf(frame, 'keys');
  if (!entry || !device) return { refused: 'invalid' };
  if (!identity) {
    const isLate = entry.opened.version === 2 && entry.opened.roster.linkedStart;
    return { refused: isLate && entry.opened.roster.prevHash !== headOf(current).hash ? 'stale' : 'invalid' };
  }
  if (!sealsFit(entry.opened, keys, device.sdId)) return { refused: 'invalid' };
  const before = headOf(current);
  const land = () => {
    secrets.pendingReset = null;
    secrets.identities.push(identity);
    if (!link) forgetKeys(secrets);
    storeKeys(account, device.sdId, entry.opened, keys, hub);
    storeBlob(secrets, frame, hub);
    notice(account.id, { kind: 'reset-landed', how: link ? 'linked' : 'delayed' }, hub);
    tellRoster(account, before, hub);
    revokeDevices(account.id, texts(frame, 'revokeSdIds'), hub);
  };
  if (link) {
    land();
    return { refused: null };
  }
  if (secrets.pendingReset) return { refused: 'pending' };
  const landsAt = hub.world.now() + SECRET_RESET_DELAY_MS;
  const resetId = newId();
  secrets.pendingReset = { resetId, landsAt, sessionId: session.id, land };
  notice(account.id, { kind: 'reset-requested', resetId, landsAt }, hub);
  return { refused: null, landsAt };
}

function restore(from: Client, frame: Frame, hub: Hub): string | null {
  const { account, session } = from;
  const secrets = secretsOf(account);
  const current = currentOf(secrets);
  if (!current) return 'no-identity';
  const entry = entryOf(frame, account.id);
  if (!entry) return 'invalid';
  const { opened } = entry;
  const head = headOf(current);
  if (opened.hash === head.hash) return null;
  const key = head.version === 2 && head.roster.recovery?.recAuthPub;
  const { nonce } = lineOf(from);
  const isProved =
    key && verifyRestoreAuth(key, text(frame, 'recAuthSig'), account.id, session.id, nonce, opened.hash);
  const device = claimedIn(opened, text(frame, 'claimSig'), from);
  if (!isProved || !device) return 'invalid';
  if (opened.roster.prevHash !== head.hash) return 'stale';
  const keys = fieldsOf(frame, 'keys');
  const isNew = opened.roster.aikPub !== current.aikPub;
  const identity: Identity | null = isNew
    ? successorIdentity(secrets, entry, text(frame, 'link'))
    : followsHead(secrets, current, opened)
      ? current
      : null;
  if (!identity || !sealsFit(opened, keys, device.sdId)) return 'invalid';
  if (isNew) secrets.identities.push(identity);
  else identity.chain.push(entry);
  claimFor(from, device.sdId, hub);
  storeKeys(account, device.sdId, opened, keys, hub);
  storeBlob(secrets, frame, hub);
  notice(account.id, { kind: 'restored', sdId: device.sdId, label: device.label }, hub);
  tellRoster(account, head, hub);
  revokeDevices(account.id, texts(frame, 'revokeSdIds'), hub);
  return null;
}

export const resetFrames: FrameHandlers = {
  'secret-identity-reset'(from, frame, hub) {
    const { refused, ...more } = reset(from, frame, hub);
    answerWrite(from, 'reset', refused, hub, more);
  },
  'secret-recovery-req'(from, _frame, hub) {
    const { recovery } = secretsOf(from.account);
    tell(from, { type: 'secret-recovery', ...(recovery ?? { refused: 'none' }) }, hub);
  },
  'secret-recovery-restore': (from, frame, hub) =>
    answerWrite(from, 'restore', restore(from, frame, hub), hub),
};

/** Requests authorised by a signature instead of a sign-in: a stolen password must not decide about a reset. */
const signedRoute =
  (answer: (fields: Frame, account: Account, hub: Hub) => Answer): Route =>
  async ({ body }, hub) => {
    const sent: unknown = JSON.parse(Buffer.concat(await body.toArray()).toString() || 'null');
    const fields = (sent && typeof sent === 'object' ? sent : {}) as Frame;
    const account = hub.world.accounts.get(text(fields, 'userId'));
    return account ? answer(fields, account, hub) : json({ ok: false }, 403);
  };

const CHECK_SKEW_MS = 5 * MINUTE_MS;

export const resetRoutes = {
  'POST /secret/reset-veto': signedRoute((fields, account, hub) => {
    const secrets = secretsOf(account);
    const resetId = text(fields, 'resetId');
    const current = currentOf(secrets);
    const isSigned = current && verifyVeto(current.aikPub, text(fields, 'sig'), account.id, resetId);
    if (!isSigned) return json({ ok: false }, 403);
    if (secrets.pendingReset?.resetId !== resetId) return json({ ok: false });
    secrets.pendingReset = null;
    notice(account.id, { kind: 'reset-cancelled' }, hub);
    return json({ ok: true });
  }),
  'POST /secret/reset-check': signedRoute((fields, account, hub) => {
    const secrets = secretsOf(account);
    const current = currentOf(secrets);
    const serverTime = hub.world.now();
    const at = Number(fields.ts);
    const isSigned = current && verifyResetCheck(current.aikPub, text(fields, 'sig'), account.id, at);
    if (!isSigned || Math.abs(at - serverTime) > CHECK_SKEW_MS) return json({ ok: false, serverTime });
    const { pendingReset } = secrets;
    const pending = pendingReset && { resetId: pendingReset.resetId, landsAt: pendingReset.landsAt };
    return json({ ok: true, ...(pending && { pending }) });
  }),
};

export function landDueResets(hub: Hub, now: number): void {
  for (const account of hub.world.accounts.values()) {
    const { pendingReset } = secretsOf(account);
    if (pendingReset && pendingReset.landsAt <= now) pendingReset.land();
  }
}
