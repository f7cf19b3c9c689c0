import type { BotCommand } from '../chat/botCommands';
import type { GroupMember } from '../people/people';
import type { MyPerms, PermMask } from './permissions';

export interface Channel {
  readonly id: string;
  readonly name: string;
  readonly kind: 'text' | 'voice';
  readonly position: number;
  readonly private?: boolean;
  readonly aiPosts?: boolean;
  readonly topic?: string;
  /** The room in which a voice channel's calls are held. */
  readonly roomId?: string;
  /** Both counts are sent only in the whole list that follows a sign-in. */
  readonly unread?: number;
  readonly mentionUnread?: number;
}

export interface CommunityRole {
  readonly id: string;
  readonly name: string;
  readonly color?: string;
  /** Higher is more senior. */
  readonly rank: number;
  readonly permissions: PermMask;
  /** Every member holds a managed role. */
  readonly managed?: boolean;
}

export interface CommunityMember extends GroupMember {
  readonly roleIds: readonly string[];
  readonly position?: {
    readonly title?: string;
    readonly department?: string;
    readonly managerId?: string;
  };
}

export interface CommunityBot {
  readonly botId: string;
  readonly name: string;
  readonly avatarUrl?: string;
  readonly avatarAccent?: string;
  readonly online?: boolean;
  readonly permissions: PermMask;
  readonly channelIds?: readonly string[];
  /** True: the bot acts only in `channelIds`. */
  readonly scoped?: boolean;
  readonly commands?: readonly BotCommand[];
  readonly commandChannelIds?: readonly string[];
}

export interface Community {
  readonly id: string;
  readonly name: string;
  /** Read it through `parseCommunityKind`. */
  readonly kind?: string;
  readonly ownerId: string;
  readonly channels: readonly Channel[];
  readonly roles: readonly CommunityRole[];
  readonly myPerms: MyPerms;
  readonly bots?: readonly CommunityBot[];
  readonly iconUrl?: string;
  readonly iconAccent?: string;
  readonly channelRetentionDays?: number;
  readonly scheduleHorizonDays?: number;
  readonly workLimit?: unknown;
  readonly workLocationsOff?: boolean;
  readonly createdAt?: number;
  readonly leaveCarry?: unknown;
}

export interface ChannelRef {
  readonly communityId: string;
  readonly channelId: string;
}

/** What the server tells about an invite code before one joins. */
export interface InvitePreview {
  readonly code: string;
  readonly valid: boolean;
  readonly communityId?: string;
  readonly name?: string;
  readonly iconAccent?: string;
  readonly iconUrl?: string;
  readonly memberCount?: number;
  readonly reason?: string;
  readonly lockedUntil?: number;
}

/** The repeat rule of an event series. */
export interface EventRepeat {
  readonly freq: 'weekly' | 'every-n-weeks';
  readonly daysOfWeek: number;
  readonly intervalWeeks?: number;
  readonly startMinute: number;
  readonly durationSec: number;
  readonly zone: string;
}

export type Rsvp = 'yes' | 'maybe' | 'no';

export interface CommunityEvent {
  readonly id: string;
  readonly communityId: string;
  readonly title: string;
  readonly description: string;
  readonly startsAt: number;
  readonly endsAt: number;
  readonly allDay?: boolean;
  readonly startDay?: string;
  readonly endDay?: string;
  readonly timezone?: string;
  readonly live?: boolean;
  readonly ringing?: boolean;
  readonly visibility?: string;
  readonly recurrence?: string;
  readonly repeat?: EventRepeat;
  readonly seriesId?: string;
  readonly detached?: boolean;
  readonly attendees?: readonly { readonly userId: string; readonly rsvp: Rsvp }[];
}

/** Shown to a person whose open channel has disappeared. */
export const CHANNEL_GONE = 'This channel is gone.';
