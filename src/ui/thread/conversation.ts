// What a thread shows of its conversation, and what can be done there. Each kind of conversation creates such an object
// (`dmConversation.ts` is a good example), and its screen passes it to `ThreadScreen`.
import type { Chat, ChatHistory, PinnedMessages, UnsentTexts } from '../../gateway/chats/chat';
import type { CommandRecent, CommandStatus } from '../../gateway/chats/commandSync';
import type { LongTextApi } from '../../gateway/chats/longTextSync';
import type { PrivateReply } from '../../gateway/chats/privateReplies';
import type { MediaClient } from '../../media/client/mediaClient';
import type { MediaOffers } from '../../media/client/offers';
import type { RunningSends } from '../../media/send/runningSends';
import type { Sending } from '../../media/send/sending';
import type { SentRetentions } from '../../media/send/sentRetentions';
import type { DirectSyncApi, MediaSyncApi } from '../../media/types';
import type { FileHosts } from '../../media/viewer/shownFile';
import type { PictureHosts } from '../../media/viewer/shownPicture';
import type { Readable } from '../../state/store';
import type { DraftStore, SecretRef } from '../../state/stores/drafts';
import type { CallEvent } from '../../vocabulary/callRows';
import type { CommandArg } from '../../vocabulary/chat/botCommands';
import type { ChatMessage, SendExtras } from '../../vocabulary/chat/messages';
import type { ConversationRef } from '../../vocabulary/chat/places';
import type { RetentionPick } from '../../vocabulary/files/retention';
import type { TransferView } from '../../vocabulary/files/transfers';
import type { ProfileTarget } from '../../vocabulary/people/people';
import type { SlashEntry } from './composer/slashCommands';
import type { ForwardSubject } from './forward/forwarding';
import type { AuthorOf, MentionCandidate, SeenByMember } from './threadAuthors';

/** Marks that a secret thread puts on its messages. */
interface SealedMarks {
  /** A line of the thread itself, not a message. */
  readonly system?: boolean;
  /** The message can't be opened on this device; its body says why. */
  readonly unopened?: 'red' | 'muted';
  readonly note?: string;
  readonly forwardedLine?: string;
  /** Shown in place of a quote that is not available. */
  readonly replyMissing?: string;
}

export interface ThreadMessage extends ChatMessage {
  readonly sealed?: SealedMarks;
}

/**
 * One open conversation. It and its parts are the same objects for as long as the thread is open. Their fields return
 * the current value, which is the same object until it changes. An absent part is not offered in this conversation.
 */
export interface Conversation {
  /** The listener runs after each change. Returns the function that unsubscribes. */
  readonly subscribe: (listener: () => void) => () => void;
  readonly selfUserId: string;
  readonly title: string;
  /** Shown while there are no messages. */
  readonly emptyText: string;
  /** Absent in secret threads. */
  readonly ref?: ConversationRef;
  /** Takes the place of `ref` as the key of the drafts in a secret thread. */
  readonly secretRef?: SecretRef;
  /** Keeps unsent text while the thread is closed. */
  readonly drafts?: DraftStore;
  readonly isSecret?: boolean;

  readonly history: ConversationHistory;
  readonly people: ConversationPeople;
  readonly writing: ConversationWriting;
  readonly actions: MessageOperations;
  readonly unsent: UnsentMessages;
  readonly pins?: PinnedMessages;
  readonly longText?: LongTexts;
  readonly privateReplies?: PrivateReplies;
  readonly calls?: CallLog;
  readonly files?: FileTransfers;
  readonly media?: ConversationMedia;
}

/** Long texts, of which only the beginning is loaded at first, and rejected edits. */
type LongTexts = Pick<
  LongTextApi,
  'editRejections' | 'clearEditRejection' | 'awaitsEdit' | 'fullText' | 'fetchFull' | 'cachedVersion'
>;

/** The loaded messages, and the way to load others. */
export interface ConversationHistory extends Omit<ChatHistory, 'messages'> {
  /** Oldest first. */
  readonly messages: readonly ThreadMessage[];
}

export interface ConversationPeople {
  /** An author as running text names them. */
  readonly resolveAuthor: AuthorOf;
  /** An author as shown above their messages. Absent in chats of two people, which need no names. */
  readonly senderAuthor?: AuthorOf;
  readonly openProfile?: (profile: ProfileTarget) => void;
  readonly blockedIds: ReadonlySet<string>;
  readonly typingNames: readonly string[];
  /** Whether the newest message was delivered or seen, in words. */
  readonly receipt?: string;
  readonly seenBy: readonly SeenByMember[];
  /** Id of the message below which `seenBy` is shown. */
  readonly seenByAt?: string;
}

/** What the composer needs of the conversation. */
export interface ConversationWriting {
  readonly canPost: boolean;
  /** Messages may have attachments here, as far as the server takes any. */
  readonly canAttach: boolean;
  readonly placeholder: string;
  /** Maximum length of a message. */
  readonly textCap: number;
  readonly mentionCandidates: readonly MentionCandidate[];
  readonly slash?: BotCommands;
  send(text: string, extras?: SendExtras): void;
  sendTyping(isTyping: boolean): void;
}

/** The commands of the bots here. A new object whenever one of the fields changes. */
export interface BotCommands {
  readonly entries: readonly SlashEntry[];
  readonly recents: readonly CommandRecent[];
  requestRecents(): void;
  /** Resolves to false if the same text may run the command later. `status` says what went wrong. */
  invoke(entry: SlashEntry, args: readonly CommandArg[]): Promise<boolean>;
  readonly status?: CommandStatus;
  dismissStatus(): void;
}

/** What may be done with messages now. */
export interface MessageOperations extends Partial<Pick<Chat, 'react' | 'edit' | 'remove' | 'pin'>> {
  /** The person may also delete the messages of others. */
  readonly canModerate?: boolean;
  readonly forward?: (subject: ForwardSubject) => void;
  /** Forwards a message out of a secret thread, in place of `forward`. */
  readonly forwardOut?: (message: ThreadMessage) => void;
  /** Withdraws the permission that the person has given to an AI. */
  readonly stopAi?: (userId: string) => void;
}

/** The person's own messages that the server has not stored yet. */
export interface UnsentMessages extends UnsentTexts {
  /** What a secret thread says about failed messages, by nonce. */
  readonly wordings?: ReadonlyMap<string, { readonly label: string; readonly retryable: boolean }>;
}

/** Answers of bots that only this person sees. */
interface PrivateReplies {
  readonly replies: readonly PrivateReply[];
  dismiss(replyId: string): void;
}

/** The calls between two people. */
export interface CallLog {
  readonly events: readonly CallEvent[];
  /** Absent where the app can make no calls. */
  readonly callBack?: () => void;
  /** Another call is running. */
  readonly isBusy: boolean;
  readonly askCallBack?: () => void;
}

/** Files that one person sends to the other by themselves, and not as attachments of a message. */
export interface FileTransfers extends FileActions {
  readonly transfers: readonly TransferView[];
  /** Ids of the transfers whose data this device is sending or receiving. */
  readonly running: ReadonlySet<string>;
  /** Lets the person pick a file, and offers it. */
  readonly onSend: () => void;
}

export interface FileActions {
  readonly onSave: (transferId: string) => void;
  readonly onDecline: (transferId: string) => void;
  readonly onCancel: (transferId: string) => void;
  readonly onOpen: (transferId: string) => void;
  readonly onSaveToDevice: (transferId: string) => void;
}

/** What it takes to load, show, save and send the attachments of messages. */
export interface ConversationMedia extends FileHosts, Omit<PictureHosts, 'canRequest' | 'clock'> {
  readonly client: MediaClient;
  readonly sync: MediaSyncApi;
  readonly direct: DirectSyncApi;
  /** How long the server keeps what the person sends, unless they choose otherwise. */
  readonly retention: Readable<RetentionPick>;
  /** The choices made for media that have been uploaded. */
  readonly retentions: Pick<SentRetentions, 'of'>;
  /** The messages with media that are being uploaded, and the attachments in preparation for the next one. */
  readonly sends: Pick<RunningSends, 'byKey' | 'stop' | 'preparing' | 'prepare'>;
  readonly sending: Pick<Sending, 'picking' | 'sends'>;
  /** What the server allows for media now. */
  offers(): MediaOffers;
}
