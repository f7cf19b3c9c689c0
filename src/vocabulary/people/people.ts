export type PresenceStatus = 'online' | 'away' | 'busy' | 'offline';

export interface CustomStatus {
  readonly emoji?: string;
  readonly text: string;
  /** When the status clears; null when it never does. */
  readonly expiresAt: number | null;
}

/** The signed-in account's own record. */
export interface SelfUser {
  readonly id: string;
  /** The handle in written form: name, "#" and number. */
  readonly username: string;
  readonly displayName: string;
  readonly avatarUrl?: string;
  readonly avatarAccent?: string;
  readonly bio?: string;
  readonly customStatus: CustomStatus | null;
  readonly busyUntil?: number;
  readonly notificationsPaused?: boolean;
  readonly readReceipts?: boolean;
  readonly shareLastSeen?: boolean;
  readonly aiAllowAll?: boolean;
  readonly lastIdentityChangeAt: number | null;
}

/** A person as the lists of requests and of blocked people name them. */
export interface RequestEntry {
  readonly userId: string;
  readonly username: string;
  readonly displayName: string;
  readonly avatarUrl?: string;
  readonly avatarAccent?: string;
}

export interface Friend extends RequestEntry {
  readonly status: PresenceStatus;
  readonly lastSeen: number | null;
  readonly mobile: boolean;
  readonly customStatus: CustomStatus | null;
}

export interface UserProfile extends RequestEntry {
  readonly status?: PresenceStatus;
  readonly mobile?: boolean;
  readonly lastSeen: number | null;
  readonly customStatus: CustomStatus | null;
  readonly bio?: string;
  readonly createdAt?: number;
  readonly mutualCount?: number;
  readonly mutuals?: readonly { readonly userId: string; readonly displayName: string }[];
  readonly formerHandles?: readonly { readonly handle: string; readonly until: number }[];
}

export interface ConversationSummary {
  readonly kind: 'dm' | 'group';
  readonly id: string;
  readonly unread: number;
  readonly mentionUnread: number;
  readonly lastActivityTs: number;
  readonly lastMessage?: { readonly body: string; readonly kind?: string; readonly fromUserId: string };
}

/** A device that is signed in to the account. */
export interface DeviceSession {
  readonly id: string;
  readonly label: string;
  readonly platform: string;
  readonly current: boolean;
  readonly online: boolean;
  readonly lastUsed: number;
  readonly createdAt: number;
  /** Since when that device can open the account's pictures. */
  readonly mediaKeysAt?: number;
}

export interface MuteEntry {
  readonly convoId: string;
  /** 0 means not muted. */
  readonly mutedUntil: number;
}

export interface GroupMember {
  readonly userId: string;
  readonly displayName: string;
  readonly discriminator: string;
  readonly avatarUrl?: string;
  readonly avatarAccent?: string;
  readonly status: PresenceStatus;
  readonly lastSeen: number | null;
  readonly customStatus: CustomStatus | null;
}

export interface Group {
  readonly id: string;
  /** May be empty; the group is then titled by its members. */
  readonly name: string;
  readonly ownerId: string;
  readonly members: readonly GroupMember[];
  readonly aiPosts?: boolean;
  /** The room in which the group's calls are held. */
  readonly roomId?: string;
}

/** The person whose profile to open, with what the opening screen knows already. */
export interface ProfileTarget {
  readonly userId: string;
  readonly displayName: string;
  readonly username?: string;
  readonly avatarAccent?: string;
  readonly avatarUrl?: string;
  readonly status?: PresenceStatus;
  readonly mobile?: boolean;
  readonly lastSeen?: number | null;
  readonly customStatus?: CustomStatus | null;
}
