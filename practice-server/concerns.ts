import { conversations } from './conversations';
import { directMessages } from './directMessages';
import { groups } from './groups';
import type { Concern } from './hub';
import { people } from './people';
import { sessions } from './sessions';

/** In the order in which a new device is told of them: counts come after the lists they belong to. */
export const concerns: readonly Concern[] = [people, groups, conversations, directMessages, sessions];
