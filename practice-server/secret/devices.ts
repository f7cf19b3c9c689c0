import { verifyClaim } from '../../src/e2e/roster/statements';
import type { Frame } from '../../src/vocabulary/chat/outbox';
import type { FrameHandlers } from '../concern';
import { text } from '../fields';
import type { Client, Hub } from '../hub';
import { revoke, sessionsOf } from '../people/sessions';
import { tell, tellAccount } from './dishonesty';
import { currentOf, devicesOf, headOf, isListed, lineOf, secretsOf } from './secretRecords';

/** The secret-chat device that this connection has proved to be; empty for none, or one no longer listed. */
export const speaksAs = (client: Client): string => {
  const { sdId } = lineOf(client);
  return sdId && isListed(secretsOf(client.account), sdId) ? sdId : '';
};

export const lineTo = (userId: string, sdId: string, hub: Hub): Client | undefined =>
  hub.clientsOf(userId).find((client) => lineOf(client).sdId === sdId);

export function notice(
  userId: string,
  what: { readonly kind: string; readonly [field: string]: unknown },
  hub: Hub,
): void {
  tellAccount(userId, { type: 'secret-notice', notice: what, at: hub.world.now() }, hub);
}

export function claimFor(client: Client, sdId: string, hub: Hub): void {
  const line = lineOf(client);
  line.sdId = sdId;
  secretsOf(client.account).claims.set(sdId, {
    at: hub.world.now(),
    v2: line.v2,
    sessionId: client.session.id,
  });
}

/** Signs out the sessions that use these devices. */
export function revokeDevices(userId: string, sdIds: readonly string[], hub: Hub): void {
  const account = hub.world.accounts.get(userId)!;
  const { claims } = secretsOf(account);
  const lost = new Set(sdIds.map((sdId) => claims.get(sdId)?.sessionId));
  for (const { id } of sessionsOf(userId, hub)) if (lost.has(id)) revoke(id, hub);
}

function status({ account, session }: Client, hub: Hub): Frame {
  const secrets = secretsOf(account);
  const { pendingReset, claims } = secrets;
  return {
    type: 'secret-status',
    hasIdentity: currentOf(secrets) !== undefined,
    devices: devicesOf(secrets).map(({ sdId, addedEpoch }) => {
      const claim = claims.get(sdId);
      const online = lineTo(account.id, sdId, hub) !== undefined;
      return { sdId, v2: claim?.v2 === true, lastClaimAt: claim?.at ?? 0, addedEpoch, online };
    }),
    ...(pendingReset && {
      pendingReset: {
        resetId: pendingReset.resetId,
        mine: pendingReset.sessionId === session.id,
        landsAt: pendingReset.landsAt,
      },
    }),
  };
}

export function claimDevice(from: Client, frame: Frame, hub: Hub): void {
  const { account, session } = from;
  const identity = currentOf(secretsOf(account));
  const sdId = text(frame, 'sdId');
  const device = identity && headOf(identity).roster.devices.find((one) => one.sdId === sdId);
  const { nonce } = lineOf(from);
  const refused = speaksAs(from)
    ? 'already'
    : !device
      ? 'unknown'
      : !verifyClaim(device.edPub, text(frame, 'sig'), account.id, session.id, sdId, nonce)
        ? 'invalid'
        : null;
  if (!refused) claimFor(from, sdId, hub);
  tell(from, { type: 'secret-claimed', ...(refused && { refused }) }, hub);
}

export const deviceFrames: FrameHandlers = {
  'secret-status-req': (from, _frame, hub) => tell(from, status(from, hub), hub),
};
