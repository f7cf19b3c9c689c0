// What all conversations have in common that the account keeps: direct, group and channel ones.
import type { MobileGateway } from '../../../phone/mobileGateway';
import type { GrowingList } from '../../../vocabulary/chat/growingList';
import type { ChatMessage } from '../../../vocabulary/chat/messages';
import { MAX_LONG_TEXT_LEN, MAX_TEXT_LEN } from '../../../vocabulary/limits';
import type { ConversationHistory } from '../../thread/conversation';

type ById<T> = (gateway: MobileGateway) => ReadonlyMap<string, T>;

/** Where the account keeps what is loaded of one kind of conversation. */
export interface LoadedHistories {
  readonly messages: ById<GrowingList<ChatMessage>>;
  readonly hasMore: ById<boolean>;
  readonly hasMoreNewer: ById<boolean>;
  readonly landing: ById<string>;
}

type HistoryOperations = Pick<
  ConversationHistory,
  'clearLanding' | 'request' | 'loadOlder' | 'setActive' | 'see'
> &
  Required<Pick<ConversationHistory, 'jumpTo' | 'cancelJump' | 'returnToPresent'>>;

const NO_MESSAGES: readonly ChatMessage[] = [];

/** The history of one conversation that the account keeps. */
export const keptHistory = (
  gateway: MobileGateway,
  id: string,
  { messages, hasMore, hasMoreNewer, landing }: LoadedHistories,
  operations: HistoryOperations,
): ConversationHistory => ({
  ...operations,
  get messages() {
    return messages(gateway).get(id)?.all ?? NO_MESSAGES;
  },
  get isLoaded() {
    // A message that comes live stands there before any page does.
    return hasMore(gateway).has(id);
  },
  get hasMore() {
    return hasMore(gateway).get(id) ?? false;
  },
  get hasMoreNewer() {
    return hasMoreNewer(gateway).get(id) ?? false;
  },
  get landOnId() {
    return landing(gateway).get(id);
  },
  get jumpTo() {
    return gateway.features.jumpToMessage === true ? operations.jumpTo : undefined;
  },
  get returnToPresent() {
    return gateway.features.jumpToMessage === true ? operations.returnToPresent : undefined;
  },
});

/** The longest text that the server takes as one message. */
export const textCapOf = ({ features }: MobileGateway): number =>
  features.longMessages === true ? MAX_LONG_TEXT_LEN : MAX_TEXT_LEN;
