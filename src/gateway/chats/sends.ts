import type { Mention } from '../../vocabulary/chat/messages';
import type { ConversationRef } from '../../vocabulary/chat/places';
import { kept, later, now, type Open, once, repeated, type SentBy } from '../line/sentFrames';

interface AboutMessage {
  readonly messageId: string;
}

// The three kinds of conversation send the same frames under type names of their own, and name the conversation
// differently.
const page = () => later<Open>();
const readMark = () => later<Open<{ readonly upToTs: number }>>();
const typing = () => now<Open<{ readonly isTyping: boolean }>>();
const text = () => kept<Open<{ readonly body: string }>>({ knownBy: 'clientNonce' });
const edit = () =>
  repeated<
    Open<
      AboutMessage & {
        readonly newBody: string;
        readonly mentions: readonly Mention[];
        readonly baseEditedAt?: number | undefined;
      }
    >
  >({ outlasts: true, replaces: { about: 'messageId' } });
const removal = () => repeated<Open<AboutMessage>>();
const reaction = () => repeated<Open<AboutMessage & { readonly emoji: string; readonly add: boolean }>>();
const pin = () => repeated<Open<AboutMessage & { readonly pinned: boolean }>>();

export const threadSends = {
  'dm-history-req': page(),
  'dm-pins-req': page(),
  'dm-read': readMark(),
  'dm-typing': typing(),
  'dm-send': text(),
  'dm-edit': edit(),
  'dm-delete': removal(),
  'dm-react': reaction(),
  'dm-pin': pin(),

  'group-history-req': page(),
  'group-pins-req': page(),
  'group-read': readMark(),
  'group-typing': typing(),
  'group-send': text(),
  'group-edit': edit(),
  'group-delete': removal(),
  'group-react': reaction(),
  'group-pin': pin(),

  'channel-history-req': page(),
  'channel-pins-req': page(),
  'channel-read': readMark(),
  'channel-typing': typing(),
  'channel-send': text(),
  'channel-edit': edit(),
  'channel-delete-msg': removal(),
  'channel-react': reaction(),
  'channel-pin': pin(),
};
export type ThreadFrames = SentBy<typeof threadSends>;

export const dmSends = {
  ...threadSends,
  'set-read-receipts': repeated<{ readonly enabled: boolean }>({ outlasts: true, replaces: {} }),
};

export const groupSends = {
  ...threadSends,
  'group-create': once<{ readonly memberIds: readonly string[]; readonly name: string }>({ outlasts: true }),
  'group-add-member': once<{ readonly groupId: string; readonly userId: string }>(),
  'group-leave': repeated<{ readonly groupId: string }>(),
  'group-ai-set': repeated<{ readonly groupId: string; readonly allow: boolean }>({
    outlasts: true,
    replaces: { about: 'groupId' },
  }),
  'group-call-join': now<{ readonly groupId: string }>({
    replaces: { types: ['group-call-leave'], about: 'groupId' },
  }),
  'group-call-leave': later<{ readonly groupId: string }>(),
};

export const conversationSends = {
  'conversation-hide': repeated<{ readonly convoId: string; readonly hidden: boolean }>(),
  'conversation-mute': repeated<{ readonly convoId: string; readonly mutedUntil: number }>({
    replaces: { about: 'convoId' },
  }),
};

export const botSends = { 'bot-list-req': now() };

export const commandSends = {
  'command-recents-req': now<{ readonly communityId: string; readonly channelId: string }>(),
  'command-invoke': now<{
    readonly nonce: string;
    readonly communityId: string;
    readonly channelId: string;
    readonly botId: string;
    readonly command: string;
    readonly options: object;
  }>(),
};

export const searchSends = { 'message-search-req': now<{ readonly query: string }>() };

export const longTextSends = {
  'message-full-req': now<AboutMessage & { readonly ref: ConversationRef }>(),
};
