import type { Group } from '../src/vocabulary/people';
import { befriend, memberCard } from './people';
import { append } from './threads';
import { addAccount, dmKey, newId, threadOf, type World } from './world';

export const PRACTICE_PASSWORD = 'practice-makes-perfect';
const NAMES = ['Ada', 'Ben', 'Cleo'] as const;

/** A small world to look around in; gives the sign-ins of the people who live there. */
export function seed(world: World): { email: string; password: string }[] {
  const people = NAMES.map((displayName) =>
    addAccount(world, {
      displayName,
      email: `${displayName.toLowerCase()}@example.org`,
      password: PRACTICE_PASSWORD,
      verified: true,
    }),
  );
  const [ada, ben, cleo] = people as [(typeof people)[0], (typeof people)[0], (typeof people)[0]];
  befriend(ada, ben);
  befriend(ada, cleo);
  world.inviteCodes.add('WELCOME');
  const group: Group = {
    id: newId(),
    name: 'Weekend hike',
    ownerId: ada.id,
    members: people.map(memberCard),
  };
  world.groups.set(group.id, group);
  const say = (key: string, fromUserId: string, body: string, fields: Record<string, string>) =>
    append(threadOf(world, key), { id: newId(), fromUserId, body, ...fields }, world.now());
  say(dmKey(ada.id, ben.id), ben.id, 'Morning! Are we still on for lunch?', { toUserId: ada.id });
  say(`group:${group.id}`, cleo.id, 'Who brings the map?', { groupId: group.id });
  return people.map(({ email }) => ({ email, password: PRACTICE_PASSWORD }));
}
