import { randomInt } from 'node:crypto';
import {
  extractInviteCode,
  type InviteRejectReason,
  inviteRejectSentence,
} from '../../src/vocabulary/community/invites';
import { isLockoutActive } from '../../src/vocabulary/community/lockout';
import { PERM } from '../../src/vocabulary/community/permissions';
import type { Concern } from '../concern';
import { number, text } from '../fields';
import type { Client } from '../hub';
import type { World } from '../world';
import { admit } from './communities';
import { change, question, refuse } from './communityFrames';
import { type CommunityRecord, communitiesIn, type Invite } from './communityRecords';

/** Without letters and digits that are easily confused. */
const CODE_CHARS = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789';
const newCode = (): string =>
  Array.from({ length: 8 }, () => CODE_CHARS[randomInt(CODE_CHARS.length)]).join('');

export function addInvite(
  community: CommunityRecord,
  createdBy: string,
  now: number,
  limits: { maxUses?: number; expiresIn?: number; code?: string } = {},
): Invite {
  const { maxUses, expiresIn, code = newCode() } = limits;
  const invite: Invite = {
    code,
    createdBy,
    createdAt: now,
    uses: 0,
    revoked: false,
    ...(maxUses ? { maxUses } : {}),
    ...(expiresIn ? { expiresAt: now + expiresIn } : {}),
  };
  community.invites.set(code, invite);
  return invite;
}

interface Found {
  readonly community?: CommunityRecord;
  readonly invite?: Invite;
  readonly reason?: InviteRejectReason;
  readonly lockedUntil?: number;
}

/** The community that a code opens for this person, or the reason why it doesn't. */
function look(code: string, userId: string, world: World): Found {
  const community = [...communitiesIn(world).values()].find((c) => c.invites.has(code));
  const invite = community?.invites.get(code);
  if (!community || !invite) return { reason: 'invalid' };
  const now = world.now();
  const lockedUntil = community.lockouts.get(userId);
  const refused = (reason: InviteRejectReason): Found => ({ community, invite, reason });
  if (community.members.has(userId)) return refused('already-member');
  if (community.bans.has(userId)) return refused('banned');
  if (lockedUntil && isLockoutActive(lockedUntil, now)) return { ...refused('locked-out'), lockedUntil };
  if (invite.revoked) return refused('revoked');
  if (invite.expiresAt && invite.expiresAt <= now) return refused('expired');
  if (invite.maxUses && invite.uses >= invite.maxUses) return refused('maxed');
  if (community.invitesPaused) return refused('paused');
  if (community.members.size >= community.maxMembers) return refused('full');
  return { community, invite };
}

function sendInvites(community: CommunityRecord, to: Client): void {
  const invites = [...community.invites.values()].filter((i) => !i.revoked);
  to.send({ type: 'community-invites', communityId: community.id, invites });
}

export const invites: Concern = {
  frames: {
    'community-invite-create': change(PERM.INVITE, (community, from, frame, hub) => {
      const limits = { maxUses: number(frame, 'maxUses'), expiresIn: number(frame, 'expiresIn') };
      addInvite(community, from.account.id, hub.world.now(), limits);
      sendInvites(community, from);
      return undefined;
    }),
    'community-invite-list': question(PERM.INVITE, sendInvites),
    'community-invite-revoke': change(PERM.INVITE, (community, from, frame) => {
      const invite = community.invites.get(text(frame, 'code'));
      if (invite) community.invites.set(invite.code, { ...invite, revoked: true });
      sendInvites(community, from);
      return undefined;
    }),
    'community-invite-peek'(from, frame, hub) {
      const code = text(frame, 'code');
      const { community, reason, lockedUntil } = look(extractInviteCode(code), from.account.id, hub.world);
      from.send({
        type: 'community-invite-info',
        code,
        valid: !reason,
        ...(community ? { communityId: community.id, name: community.name } : {}),
        ...(community?.iconAccent ? { iconAccent: community.iconAccent } : {}),
        ...(community?.iconUrl ? { iconUrl: community.iconUrl } : {}),
        ...(community && !reason ? { memberCount: community.members.size } : {}),
        ...(reason ? { reason } : {}),
        ...(lockedUntil ? { lockedUntil } : {}),
      });
    },
    'community-invite-accept'(from, frame, hub) {
      const code = extractInviteCode(text(frame, 'code'));
      const { community, invite, reason, lockedUntil } = look(code, from.account.id, hub.world);
      if (!community || !invite || reason) {
        return refuse(from, frame, inviteRejectSentence(reason, lockedUntil, hub.world.now()), code);
      }
      community.invites.set(code, { ...invite, uses: invite.uses + 1 });
      admit(community, from.account, hub);
    },
  },
};
