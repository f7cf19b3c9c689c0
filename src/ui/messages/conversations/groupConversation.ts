import type { MobileGateway } from '../../../phone/mobileGateway';
import type { Readable } from '../../../state/store';
import type { DraftStore } from '../../../state/stores/drafts';
import { subscribeToAll } from '../../../state/subscribeToAll';
import { refOf } from '../../../vocabulary/chat/places';
import { groupLabel } from '../../../vocabulary/people/names';
import type { Group, ProfileTarget } from '../../../vocabulary/people/people';
import { nameWithinLine } from '../../../vocabulary/wordOrder';
import type { Conversation, ConversationMedia, MessageOperations } from '../../thread/conversation';
import { roomPeople } from './roomPeople';
import { textCapOf } from './textCap';

/** What the conversation's screen gets as props, which may change while it is open. */
export interface GroupSurroundings {
  readonly group: Group;
  readonly selfUserId: string;
  readonly gateway: MobileGateway;
  readonly media?: ConversationMedia;
  readonly drafts?: DraftStore;
  readonly onForward?: MessageOperations['forward'];
  readonly onOpenProfile: (profile: ProfileTarget) => void;
}

export function groupConversation(given: Readable<GroupSurroundings>): Conversation {
  const { selfUserId, gateway, group, media, drafts } = given.get();
  const { id } = group;
  const title = () => groupLabel(given.get().group, selfUserId);

  const chat = gateway.chat({ kind: 'group', id });
  const { people, mentionable } = roomPeople({
    selfUserId,
    gateway,
    chat,
    members: () => given.get().group.members,
    openProfile: (profile) => given.get().onOpenProfile(profile),
  });

  return {
    subscribe: subscribeToAll(gateway, given),
    selfUserId,
    ref: refOf({ kind: 'group', id }),
    drafts,
    get title() {
      return title();
    },
    get emptyText() {
      return `No messages yet in ${title()}.`;
    },
    history: chat.history,
    people,
    writing: {
      canPost: true,
      canAttach: true,
      get placeholder() {
        return `Message ${nameWithinLine(title())}`;
      },
      get textCap() {
        return textCapOf(gateway);
      },
      get mentionCandidates() {
        return mentionable();
      },
      send: chat.send,
      sendTyping: chat.sendTyping,
    },
    actions: {
      react: chat.react,
      edit: chat.edit,
      remove: chat.remove,
      pin: chat.pin,
      get forward() {
        return given.get().onForward;
      },
    },
    unsent: chat.unsent,
    pins: chat.pins,
    media,
    get longText() {
      return gateway.longText;
    },
  };
}
