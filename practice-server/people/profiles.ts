import type { Frame } from '../../src/vocabulary/chat/outbox';
import { IDENTITY_CHANGE_COOLDOWN_MS, MAX_BIO_LEN, MAX_CUSTOM_STATUS_LEN } from '../../src/vocabulary/limits';
import type { CustomStatus } from '../../src/vocabulary/people/people';
import type { Concern, FrameHandler } from '../concern';
import { text } from '../fields';
import type { Hub } from '../hub';
import { type Account, findByHandle, readDisplayName } from './accounts';
import { acquaintances, announceCard, announcePresence, friendView, tellSelf } from './presence';

/** Changes the sender's own record and tells all of the sender's devices. */
const selfChange =
  (
    change: (account: Account, frame: Frame, hub: Hub) => string | undefined,
    announce = announcePresence,
  ): FrameHandler =>
  (from, frame, hub) => {
    const error = change(from.account, frame, hub);
    if (error) return from.send({ type: 'friend-error', error });
    tellSelf(from.account, hub);
    announce(from.account, hub);
  };

const flag = (
  name: 'readReceipts' | 'shareLastSeen' | 'aiAllowAll',
  field: string,
  announce = announcePresence,
): FrameHandler =>
  selfChange((account, frame) => {
    account.profile = { ...account.profile, [name]: frame[field] === true };
    return undefined;
  }, announce);

export const profiles: Concern = {
  frames: {
    'profile-request'(from, frame, hub) {
      const them = hub.world.accounts.get(text(frame, 'userId'));
      if (!them) return;
      const known = acquaintances(from.account, hub);
      if (
        them !== from.account &&
        !known.has(them.id) &&
        !them.asked.has(from.account.id) &&
        !from.account.asked.has(them.id)
      )
        return;
      const mutuals = [...from.account.friends].filter((id) => them.friends.has(id));
      from.send({
        type: 'profile-data',
        profile: {
          ...friendView(them, from.account, hub),
          bio: them.profile.bio ?? '',
          createdAt: them.createdAt,
          mutualCount: mutuals.length,
          mutuals: mutuals.map((id) => ({
            userId: id,
            displayName: hub.world.accounts.get(id)?.displayName ?? '',
          })),
          formerHandles: [],
        },
      });
    },
    'set-custom-status': selfChange((account, frame) => {
      const status = frame.status as Partial<CustomStatus> | null;
      account.customStatus =
        status && typeof status.text === 'string'
          ? {
              text: status.text.slice(0, MAX_CUSTOM_STATUS_LEN),
              expiresAt: typeof status.expiresAt === 'number' ? status.expiresAt : null,
              ...(typeof status.emoji === 'string' ? { emoji: status.emoji } : {}),
            }
          : null;
      return undefined;
    }),
    'profile-update': selfChange((account, frame, hub) => {
      const displayName = readDisplayName(text(frame, 'displayName'));
      const number = text(frame, 'discriminator') || account.discriminator;
      if (!displayName) return 'bad-name';
      if (!/^\d{4}$/.test(number)) return 'bad-number';
      const holder = findByHandle(hub.world, `${displayName}#${number}`);
      if (holder && holder !== account) return 'number-taken';
      if (holder && holder.displayName === displayName) return undefined;
      const changedAt = account.profile.lastIdentityChangeAt ?? Number.NEGATIVE_INFINITY;
      if (hub.world.now() - changedAt < IDENTITY_CHANGE_COOLDOWN_MS) return 'identity-too-soon';
      account.displayName = displayName;
      account.discriminator = number;
      account.profile = { ...account.profile, lastIdentityChangeAt: hub.world.now() };
      return undefined;
    }, announceCard),
    'set-bio': selfChange((account, frame) => {
      account.profile = { ...account.profile, bio: text(frame, 'bio').slice(0, MAX_BIO_LEN) };
      return undefined;
    }),
    'set-avatar-accent': selfChange((account, frame) => {
      account.profile = { ...account.profile, avatarAccent: text(frame, 'accent') };
      return undefined;
    }, announceCard),
    'set-read-receipts': flag('readReceipts', 'enabled'),
    'set-share-last-seen': flag('shareLastSeen', 'enabled', announceCard),
    'set-ai-allow-all': flag('aiAllowAll', 'on'),
  },
};
