import { aiAccess } from './ai/aiAccess';
import { toolForm } from './ai/toolForm';
import { callbacks } from './chats/callbacks';
import { calls } from './chats/calls';
import { conversations } from './chats/conversations';
import { directMessages } from './chats/directMessages';
import { groups } from './chats/groups';
import { lookup } from './chats/lookup';
import { bots } from './communities/bots';
import { channels } from './communities/channels';
import { communities } from './communities/communities';
import { events } from './communities/events';
import { invites } from './communities/invites';
import { roles } from './communities/roles';
import type { Concern } from './concern';
import { mediaConcerns } from './media/mediaConcerns';
import { friends } from './people/friends';
import { presence } from './people/presence';
import { profiles } from './people/profiles';
import { sessions } from './people/sessions';
import { signIn } from './people/signIn';
import { practice } from './practice';
import { callRooms } from './rooms/callRooms';
import { signalling } from './rooms/signalling';
import { secretChats } from './secret/secretChats';
import { timeConcerns } from './time/timeConcerns';

/** All features of the server, in the order in which they greet a new device: lists before their counts. */
export const concerns: readonly Concern[] = [
  presence,
  friends,
  groups,
  communities,
  conversations,
  aiAccess,
  directMessages,
  callRooms,
  signalling,
  calls,
  callbacks,
  channels,
  roles,
  invites,
  events,
  bots,
  lookup,
  profiles,
  sessions,
  signIn,
  ...mediaConcerns,
  ...timeConcerns,
  secretChats,
  practice,
  toolForm,
];
