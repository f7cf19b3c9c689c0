import { aiAccess } from './aiAccess';
import { bots } from './bots';
import { callRooms } from './callRooms';
import { calls } from './calls';
import { channels } from './channels';
import { communities } from './communities';
import { conversations } from './conversations';
import { directMessages } from './directMessages';
import { events } from './events';
import { groups } from './groups';
import type { Concern } from './hub';
import { invites } from './invites';
import { lookup } from './lookup';
import { people } from './people';
import { roles } from './roles';
import { sessions } from './sessions';

/** In the order in which a new device is told of them: counts come after the lists they belong to. */
export const concerns: readonly Concern[] = [
  people,
  groups,
  communities,
  conversations,
  aiAccess,
  directMessages,
  callRooms,
  calls,
  channels,
  roles,
  invites,
  events,
  bots,
  lookup,
  sessions,
];
