// What a conversation screen hands to the thread, and the records that the thread's pieces share.
import type { ReactNode } from 'react';
import type { CommandRecent, CommandStatus } from '../../gateway/chats/commandSync';
import type { LongTextApi } from '../../gateway/chats/longTextSync';
import type { PrivateReply } from '../../gateway/chats/privateReplies';
import type { CallEvent } from '../../vocabulary/callRows';
import type { BotCommand, CommandArg } from '../../vocabulary/chat/botCommands';
import type { ChatMessage, Mention, SendExtras } from '../../vocabulary/chat/messages';
import type { PendingSend } from '../../vocabulary/chat/pendingRows';
import type { ConversationRef } from '../../vocabulary/chat/previews';
import type { Attachment, RetentionPick } from '../../vocabulary/files/media';
import type { TransferView } from '../../vocabulary/files/transfers';
import type { ResolvedAuthor } from '../../vocabulary/people/names';
import type { ProfileTarget } from '../../vocabulary/people/people';
import type { IconName } from '../Icon';

/** Marks that a secret thread puts on its messages. */
export interface SealedMarks {
  /** A line of the thread itself, not a message. */
  readonly system?: boolean;
  /** The message can't be opened on this device; its body says why. */
  readonly unopened?: 'red' | 'muted';
  readonly note?: string;
  readonly forwardedLine?: string;
  /** Stands in place of a quote that is not available. */
  readonly replyMissing?: string;
}

export interface ThreadMessage extends ChatMessage {
  readonly sealed?: SealedMarks;
}

export interface ThreadAuthor extends ResolvedAuthor {
  readonly discriminator?: string;
  readonly avatarUrl?: string;
  readonly avatarAccent?: string;
  readonly profile?: ProfileTarget;
}

export const UNKNOWN_SENDER: ThreadAuthor = { name: 'Unknown', isBot: false };

export type AuthorOf = (userId: string, fromKind?: 'bot') => ThreadAuthor | null | undefined;

/** Who that is, as far as the thread knows. */
export const authorOf = (
  { resolveAuthor }: { readonly resolveAuthor?: AuthorOf },
  { fromUserId, fromKind }: { readonly fromUserId?: string; readonly fromKind?: 'bot' },
): ThreadAuthor => (fromUserId && resolveAuthor?.(fromUserId, fromKind)) || UNKNOWN_SENDER;

export interface MentionCandidate extends Mention {
  readonly avatarAccent?: string;
  readonly avatarUrl?: string;
}

export interface SeenByMember {
  readonly userId: string;
  readonly displayName: string;
  readonly avatarAccent?: string;
  readonly avatarUrl?: string;
}

export interface ThreadMenuRow {
  readonly key: string;
  readonly label: string;
  readonly icon: IconName;
  readonly onPress: () => void;
  readonly testID?: string;
}

/** A message on its way to another conversation. */
export interface ForwardSubject {
  readonly ref: ConversationRef;
  readonly messageId: string;
  readonly body: string;
  readonly authorName: string;
  readonly attachments: readonly Attachment[];
  readonly senderId: string;
  /** Attachments that an earlier forward had already lost. */
  readonly priorDropped: number;
  readonly plain?: boolean;
}

/** A command that a bot offers in the conversation. */
export interface SlashEntry {
  readonly botId: string;
  readonly botName: string;
  readonly botAvatarAccent?: string;
  readonly botAvatarUrl?: string;
  readonly online?: boolean;
  readonly command: BotCommand;
}

export interface ThreadSlashProps {
  readonly entries: readonly SlashEntry[];
  readonly recents: readonly CommandRecent[];
  /** Asks for the recents, once each time the commands open. */
  readonly onOpen: () => void;
  readonly onInvoke: (entry: SlashEntry, args: readonly CommandArg[]) => void;
  readonly status?: CommandStatus;
  readonly onDismissStatus: () => void;
}

export interface ThreadSecretProps {
  /** Stands in place of the composer while posting is not allowed. */
  readonly composerBlock: ReactNode;
  /** By nonce, for failed sends. */
  readonly pendingOverrides: ReadonlyMap<string, { readonly label: string; readonly retryable: boolean }>;
  readonly onForwardOut?: (message: ThreadMessage) => void;
}

export interface FileActions {
  /** The transfers whose bytes this device is moving. */
  readonly running: ReadonlySet<string>;
  readonly onSave: (transferId: string) => void;
  readonly onDecline: (transferId: string) => void;
  readonly onCancel: (transferId: string) => void;
  readonly onOpen: (transferId: string) => void;
  readonly onSaveToDevice: (transferId: string) => void;
}

export type HistoryLoad = 'loading' | 'ready' | 'failed';

/** An absent callback hides what would call it. */
export interface ThreadScreenProps {
  readonly title: string;
  readonly onBack: () => void;
  readonly selfUserId: string;
  /** Absent in secret threads, which keep nothing once closed. */
  readonly conversationRef?: ConversationRef;

  // History. The messages are the loaded window, oldest first.
  readonly messages: readonly ThreadMessage[];
  readonly hasMore: boolean;
  readonly onLoadOlder: () => void;
  /** The window is parked in the past. */
  readonly hasMoreNewer?: boolean;
  readonly onJumpTo?: (messageId: string) => void;
  readonly onReturnToPresent?: () => void;
  /** Scrolled to once, when the value changes. */
  readonly landOnId?: string;
  readonly onLanded?: () => void;
  readonly load?: HistoryLoad;
  readonly onRetry?: () => void;
  readonly emptyText: string;

  // Other rows.
  readonly fileTransfers?: readonly TransferView[];
  readonly fileActions?: FileActions;
  readonly callEvents?: readonly CallEvent[];
  readonly onCallBack?: () => void;
  readonly callBackDisabled?: boolean;
  readonly onAskCallBack?: () => void;
  readonly pendingSends?: readonly PendingSend[];
  readonly onRetryPending?: (nonce: string) => void;
  readonly onDiscardPending?: (nonce: string) => void;
  readonly privateReplies?: readonly PrivateReply[];
  readonly onDismissPrivate?: (id: string) => void;

  // People.
  /** When given, the messages of others carry picture and name. */
  readonly senderAuthor?: AuthorOf;
  readonly resolveAuthor?: AuthorOf;
  readonly blockedIds?: ReadonlySet<string>;
  readonly onOpenProfile?: (profile: ProfileTarget) => void;
  readonly typingNames?: readonly string[];
  readonly receipt?: string;
  readonly seenBy?: readonly SeenByMember[];
  /** The message above the readers: absent for the newest, null for none. */
  readonly seenByAt?: string | null;

  // What may be done with messages.
  readonly onReact?: (messageId: string, emoji: string, add: boolean) => void;
  readonly canReact?: boolean;
  /** `base` is the version that the edit was made on. */
  readonly onEditMessage?: (
    messageId: string,
    text: string,
    mentions: readonly Mention[],
    base: number,
  ) => void;
  readonly onDeleteMessage?: (messageId: string) => void;
  readonly canModerate?: boolean;
  readonly onPin?: (messageId: string, pinned: boolean) => void;
  readonly canPin?: boolean;
  readonly pins?: { readonly records?: readonly ChatMessage[]; readonly request: () => void };
  readonly onForward?: (subject: ForwardSubject) => void;
  readonly onStopAi?: (userId: string) => void;
  readonly longText?: LongTextApi;

  // The composer.
  readonly onSend: (text: string, options?: SendExtras) => void;
  readonly onTyping?: (isTyping: boolean) => void;
  readonly placeholder: string;
  readonly textCap?: number;
  readonly canPost?: boolean;
  readonly canAttach?: boolean;
  /** Starts a file transfer, which is no attachment of a message. */
  readonly onAttachFile?: () => void;
  readonly mentionCandidates?: readonly MentionCandidate[];
  readonly slash?: ThreadSlashProps;
  /** Names the composer to the keyboard where no draft does. */
  readonly restoreKey?: string;

  // The header.
  readonly leading?: ReactNode;
  readonly subtitle?: ReactNode;
  readonly headerAction?: ReactNode;
  readonly menuRows?: readonly ThreadMenuRow[];
  readonly muted?: boolean;
  readonly banner?: ReactNode;
  readonly onPressTitle?: () => void;

  readonly secret?: ThreadSecretProps;
}

/** An own message being edited in the composer. */
export interface EditState {
  readonly id: string;
  readonly ts: number;
  /** What stood in the composer before; comes back when the edit ends. */
  readonly prevDraft: string;
  readonly prevPicked: readonly Mention[];
  /** The version that the edit rests on; 0 for a message never edited. */
  readonly base: number;
  /** The full text is still being fetched. */
  readonly loading?: boolean;
  readonly failed?: boolean;
  /** The message was deleted meanwhile. */
  readonly gone?: boolean;
  readonly notice?: string;
}

/** A media send on its way. */
export interface SendFlight<Item = unknown> {
  readonly items: readonly Item[];
  /** The composer's text as it was taken, untrimmed. */
  readonly caption: string;
  readonly picked: readonly Mention[];
  readonly retention: RetentionPick | null;
  readonly replyToId: string | null;
  /** The composer no longer holds the caption. */
  readonly emptied: boolean;
}

export type EmojiDrawerState = 'off' | 'browse' | 'search';
