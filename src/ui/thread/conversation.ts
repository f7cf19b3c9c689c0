// What a thread shows of its conversation, and what can be done there. Each kind of conversation makes one of these
// (`dmConversation.ts` is a good example), and its screen hands it to `ThreadScreen`.
import type { Chat, ChatHistory, PinnedMessages, UnsentTexts } from '../../gateway/chats/chat';
import type { CommandRecent, CommandStatus } from '../../gateway/chats/commandSync';
import type { LongTextApi } from '../../gateway/chats/longTextSync';
import type { PrivateReply } from '../../gateway/chats/privateReplies';
import type { MediaClient } from '../../media/client/mediaClient';
import type { MediaOffers } from '../../media/client/offers';
import type { LateSending } from '../../media/send/lateSending';
import type { RunningSends } from '../../media/send/runningSends';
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
import type { RetentionPick } from '../../vocabulary/files/media';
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
  /** Stands in place of a quote that is not available. */
  readonly replyMissing?: string;
}

export interface ThreadMessage extends ChatMessage {
  readonly sealed?: SealedMarks;
}

/**
 * One open conversation. It and its parts are the same objects for as long as the thread is open; what they hold
 * answers with the value of the moment, the very same value until it changes. What is absent is not offered.
 */
export interface Conversation {
  /** The listener runs after each change; gives back the way out. */
  readonly subscribe: (listener: () => void) => () => void;
  readonly selfUserId: string;
  readonly title: string;
  /** Stands in place of the messages while there are none. */
  readonly emptyText: string;
  /** Absent in secret threads. */
  readonly ref?: ConversationRef;
  /** Names the composer of a secret thread. */
  readonly secretRef?: SecretRef;
  /** Where an unsent text waits while the thread is closed. */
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

/** Texts that are loaded with their beginning alone, and the edits that were refused. */
type LongTexts = Pick<
  LongTextApi,
  'editRejections' | 'clearEditRejection' | 'fullText' | 'fetchFull' | 'cachedVersion'
>;

/** The messages that are loaded, and the way to the others. */
export interface ConversationHistory extends Omit<ChatHistory, 'messages'> {
  /** Oldest first. */
  readonly messages: readonly ThreadMessage[];
}

export interface ConversationPeople {
  /** As texts name somebody. */
  readonly resolveAuthor: AuthorOf;
  /** As a message shows its sender. Absent between two people, who need no names. */
  readonly senderAuthor?: AuthorOf;
  readonly openProfile?: (profile: ProfileTarget) => void;
  readonly blockedIds: ReadonlySet<string>;
  readonly typingNames: readonly string[];
  /** How the newest message fares, in words. */
  readonly receipt?: string;
  readonly seenBy: readonly SeenByMember[];
  /** The message above those readers. */
  readonly seenByAt?: string;
}

/** What the composer offers. */
export interface ConversationWriting {
  readonly canPost: boolean;
  /** Messages may take pictures, videos and files along, where the server takes them at all. */
  readonly canAttach: boolean;
  readonly placeholder: string;
  /** The longest text that goes out as one message. */
  readonly textCap: number;
  readonly mentionCandidates: readonly MentionCandidate[];
  readonly slash?: BotCommands;
  /** Of all commands that bots have offered here, those included that are gone by now. */
  readonly commandNames?: ReadonlySet<string> | undefined;
  send(text: string, extras?: SendExtras): void;
  sendTyping(isTyping: boolean): void;
}

/** The commands of the bots here: another record whenever something of it changes. */
export interface BotCommands {
  readonly entries: readonly SlashEntry[];
  readonly recents: readonly CommandRecent[];
  requestRecents(): void;
  /** True once the server has taken it; otherwise `status` says why not. */
  invoke(entry: SlashEntry, args: readonly CommandArg[]): Promise<boolean>;
  readonly status?: CommandStatus;
  dismissStatus(): void;
}

/** What may be done with messages now. */
export interface MessageOperations extends Partial<Pick<Chat, 'react' | 'edit' | 'remove' | 'pin'>> {
  /** Also the messages of others. */
  readonly canModerate?: boolean;
  readonly pin?: (messageId: string, pinned: boolean) => void;
  readonly forward?: (subject: ForwardSubject) => void;
  /** Takes a message out of a secret thread, in place of `forward`. */
  readonly forwardOut?: (message: ThreadMessage) => void;
  /** Takes back what the person's AI was allowed. */
  readonly stopAi?: (userId: string) => void;
}

/** The own messages that the server has not stored yet. */
export interface UnsentMessages extends UnsentTexts {
  /** What a secret thread says of failed ones, by nonce. */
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
  /** A call runs already. */
  readonly isBusy: boolean;
  readonly askCallBack?: () => void;
  /** The person has done so. */
  readonly hasAsked: boolean;
}

/** The files that go straight from one person to the other, rather than as attachments of a message. */
export interface FileTransfers extends FileActions {
  readonly transfers: readonly TransferView[];
  /** Those whose bytes this device is moving. */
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

/** The pictures, videos and files of messages, as they are fetched, shown and handed on. */
export interface ConversationMedia extends FileHosts, Omit<PictureHosts, 'canRequest' | 'clock'> {
  readonly client: MediaClient;
  readonly sync: MediaSyncApi;
  readonly direct: DirectSyncApi;
  /** How long the server keeps what the person sends, unless they choose otherwise. */
  readonly retention: Readable<RetentionPick>;
  /** What they chose for media that have gone up. */
  readonly retentions: Pick<SentRetentions, 'of'>;
  /** The messages with media that are on their way, and what is made ready for the next. */
  readonly sends: Pick<RunningSends, 'byKey' | 'stop' | 'preparing' | 'prepare'>;
  /** What it takes to pick and send them. */
  readonly sending: Pick<LateSending, 'get'>;
  /** What the server lets people do with them now. */
  offers(): MediaOffers;
}
