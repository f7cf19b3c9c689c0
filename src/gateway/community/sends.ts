import type { Channel, CommunityMember, Rsvp } from '../../vocabulary/community/communities';
import type { CommunityKind } from '../../vocabulary/community/communityKinds';
import type { PermMask } from '../../vocabulary/community/permissions';
import { threadSends } from '../chats/sends';
import { later, now, type Open, once, repeated } from '../line/sentFrames';

interface OfCommunity {
  readonly communityId: string;
}
interface OfChannel extends OfCommunity {
  readonly channelId: string;
}
interface OfMember extends OfCommunity {
  readonly userId: string;
}
interface OfRole extends OfCommunity {
  readonly roleId: string;
}
interface OfBot extends OfCommunity {
  readonly botId: string;
}
interface OfEvent extends OfCommunity {
  readonly eventId: string;
}
interface OfInvite {
  readonly code: string;
}

export const communitySends = {
  ...threadSends,

  'community-create': once<{ readonly name: string; readonly kind?: CommunityKind }>({ outlasts: true }),
  'community-update': repeated<Open<OfCommunity>>(),
  'community-delete': repeated<OfCommunity>(),
  'community-leave': repeated<OfCommunity>(),
  'community-transfer-owner': once<OfMember>(),
  'community-roster-req': now<OfCommunity>(),
  'community-audit-req': later<
    OfCommunity & {
      readonly beforeTs: number | undefined;
      readonly beforeId: string | undefined;
      readonly action: string | undefined;
    }
  >(),

  'community-remove-member': repeated<OfMember & { readonly lockoutMs: number | undefined }>({
    outlasts: true,
  }),
  'community-ban': repeated<OfMember>({ outlasts: true }),
  'community-unban': once<OfMember>(),
  'community-bans-req': later<OfCommunity>(),
  'community-member-position-set': repeated<OfMember & NonNullable<CommunityMember['position']>>(),
  'community-member-roles': once<
    OfMember & { readonly add: readonly string[]; readonly remove: readonly string[] }
  >(),

  'community-invite-peek': later<OfInvite>(),
  'community-invite-accept': repeated<OfInvite>(),
  'community-invite-create': once<
    OfCommunity & { readonly maxUses: number | undefined; readonly expiresIn: number | undefined }
  >(),
  'community-invite-list': later<OfCommunity>(),
  'community-invite-revoke': repeated<OfCommunity & OfInvite>({ outlasts: true }),

  'community-role-create': once<
    OfCommunity & {
      readonly name: string;
      readonly permissions: PermMask | undefined;
      readonly color: string | undefined;
      readonly rank: number | undefined;
    }
  >(),
  'community-role-update': repeated<Open<OfRole>>(),
  'community-role-delete': repeated<OfRole>({ outlasts: true }),
  'community-roles-reorder': repeated<OfCommunity & { readonly orderedRoleIds: readonly string[] }>(),
  'community-overrides-req': later<OfCommunity>(),

  'channel-create': once<
    OfCommunity & Pick<Channel, 'kind'> & { readonly name: string; readonly topic: string }
  >(),
  'channel-update': repeated<Open<OfChannel>>(),
  'channel-delete': repeated<OfChannel>(),
  'channel-reorder': repeated<OfCommunity & { readonly orderedChannelIds: readonly string[] }>(),
  'channel-ai-set': repeated<OfChannel & { readonly allow: boolean }>({
    outlasts: true,
    replaces: { about: 'channelId' },
  }),
  'channel-set-override': repeated<
    OfChannel & { readonly roleId: string; readonly allow: PermMask; readonly deny: PermMask }
  >({ outlasts: true }),
  'channel-overrides-req': later<OfChannel>(),
  'voice-join': now<OfChannel>({ replaces: { types: ['voice-leave'], about: 'channelId' } }),
  'voice-leave': later<OfChannel>(),

  'bot-peek-req': later<{ readonly botId: string }>(),
  'community-bot-install': once<
    OfBot & { readonly permissions: PermMask; readonly channelIds: readonly string[] | undefined }
  >(),
  'community-bot-uninstall': repeated<OfBot>({ outlasts: true }),
};

export const eventSends = {
  'community-events-req': now<OfCommunity>(),
  'my-events-req': now<{ readonly reqId: string; readonly communityIds?: readonly string[] }>(),
  'community-event-create': once<Open<OfCommunity>>({ outlasts: true }),
  'community-event-update': repeated<Open<OfEvent>>(),
  'community-event-delete': repeated<OfEvent & { readonly scope?: string }>(),
  'community-event-rsvp': repeated<OfEvent & { readonly rsvp: Rsvp }>({ replaces: { about: 'eventId' } }),
  'community-event-invite': once<Open<OfEvent>>(),
  'community-event-join': now<OfEvent>(),
};
