import type { ChatMessage } from '../src/vocabulary/chat/messages';
import { PERM } from '../src/vocabulary/community/permissions';
import { DAY_MS, HOUR_MS, MINUTE_MS } from '../src/vocabulary/dates/calendar';
import type { Group } from '../src/vocabulary/people/people';
import { dmKey, groupsIn, threadOf } from './chats/chatRecords';
import { append, type StoredMessage } from './chats/threads';
import {
  type CommunityRecord,
  communitiesIn,
  newChannel,
  newCommunity,
} from './communities/communityRecords';
import { addEvent } from './communities/events';
import { addInvite } from './communities/invites';
import { newId } from './ids';
import { type Account, addAccount } from './people/accounts';
import { befriend } from './people/friends';
import { memberCard } from './people/presence';
import { seedTime } from './time/companySeed';
import type { World } from './world';

export const PRACTICE_PASSWORD = 'practice-makes-perfect';

/** Somebody who can sign in at once, without friends or communities. */
export const addResident = (world: World, displayName: string): Account =>
  addAccount(world, {
    displayName,
    email: `${displayName.toLowerCase()}@example.org`,
    password: PRACTICE_PASSWORD,
    verified: true,
  });

/** Fills the server with people, conversations and communities for trying the app; returns the people's sign-ins. */
export function seed(world: World): { email: string; password: string }[] {
  const live = (displayName: string) => addResident(world, displayName);
  const [ada, ben, cleo, emil, noor] = [live('Ada'), live('Ben'), live('Cleo'), live('Emil'), live('Noor')];
  befriend(ada, ben);
  befriend(ada, cleo);
  befriend(emil, noor);
  world.inviteCodes.add('WELCOME');
  const group: Group = {
    id: newId(),
    name: 'Weekend hike',
    ownerId: ada.id,
    members: [ada, ben, cleo].map((account) => memberCard(account)),
  };
  groupsIn(world).set(group.id, group);
  const say = (key: string, from: Account, body: string, minutesAgo: number, fields: Partial<ChatMessage>) =>
    append(
      threadOf(world, key),
      { id: newId(), fromUserId: from.id, body, ...fields },
      world.now() - minutesAgo * MINUTE_MS,
    );
  say(dmKey(ada.id, ben.id), ben, 'Morning! Are we still on for lunch?', 4, { toUserId: ada.id });
  say(`group:${group.id}`, cleo, 'Who brings the map?', 25, { groupId: group.id });
  seedClub(world, [ada, ben, cleo, emil, noor]);
  seedCompany(world, cleo, [ada, ben]);
  return [ada, ben, cleo, emil, noor].map(({ email }) => ({ email, password: PRACTICE_PASSWORD }));
}

function seedClub(world: World, people: readonly [Account, Account, Account, Account, Account]): void {
  const [ada, ben, cleo, emil, noor] = people;
  const club = newCommunity('Lakeside Club', 'social', ada.id, world.now() - 700 * DAY_MS);
  const organiser = {
    id: newId(),
    name: 'Organiser',
    color: '#3ba55d',
    rank: 2,
    permissions: PERM.MANAGE_EVENTS | PERM.MANAGE_CHANNELS | PERM.MANAGE_MESSAGES | PERM.KICK,
  };
  club.roles.push(organiser);
  for (const { id } of people.slice(1))
    club.members.set(id, { roleIds: id === ben.id ? [organiser.id] : [] });
  const [general, lounge] = club.channels as [(typeof club.channels)[0], (typeof club.channels)[0]];
  const counting = newChannel('text', 'counting', 'One number each. No skipping.');
  const planning = newChannel('text', 'planning', 'For organisers');
  planning.overrides = [
    { roleId: club.roles[0]!.id, allow: 0, deny: PERM.VIEW },
    { roleId: organiser.id, allow: PERM.VIEW, deny: 0 },
  ];
  club.channels = [general, counting, planning, lounge];
  general.topic = 'Everything and nothing';
  club.bots.set('bot-barista', { permissions: PERM.VIEW | PERM.POST });
  club.bots.set('bot-croupier', { permissions: PERM.VIEW | PERM.POST });
  communitiesIn(world).set(club.id, club);
  const now = world.now();
  addInvite(club, ada.id, now, { code: 'LAKESIDE' });

  const start = now - 3 * DAY_MS;
  const write = writer(world, club);
  for (let n = 1; n <= 120; n++) {
    write(counting.id, people[n % people.length]!, String(n), start + n * 20 * MINUTE_MS);
  }
  write(planning.id, ben, 'Do we have the boat house on Saturday?', now - 5 * HOUR_MS);
  write(general.id, ada, 'Welcome to the **Lakeside Club**! Type `/` to see what our bots can do.', start);
  const photo = write(general.id, noor, 'The lake was frozen this morning ❄️', now - 6 * HOUR_MS, {
    reactions: [ada, emil].map(({ id }) => ({ emoji: '😍', userId: id })),
  });
  write(general.id, emil, 'Already?! Time for the skates.', now - 5 * HOUR_MS, {
    replyTo: { id: photo.id, fromUserId: noor.id, body: photo.body },
  });
  write(general.id, cleo, '@Ada do you still have my gloves?', now - 2 * HOUR_MS, {
    mentions: [{ userId: ada.id, name: 'Ada' }],
  });
  for (const { id } of people) {
    threadOf(world, `chan:${counting.id}`).reads.set(id, { upTo: start + 115 * 20 * MINUTE_MS, at: now });
    threadOf(world, `chan:${general.id}`).reads.set(id, { upTo: start, at: start });
  }

  const nextHour = Math.ceil(now / HOUR_MS) * HOUR_MS;
  addEvent(club, ben.id, {
    title: 'Open evening',
    description: 'Come by and say hello. The call is open from a quarter of an hour before.',
    startsAt: now + 10 * MINUTE_MS,
    endsAt: now + 2 * HOUR_MS,
    ringing: true,
    attendees: [{ userId: ben.id, rsvp: 'yes' }],
  });
  addEvent(club, ben.id, {
    title: 'Rowing',
    description: 'Bring a towel.',
    startsAt: nextHour,
    endsAt: nextHour + HOUR_MS,
    timezone: 'Europe/Berlin',
    repeat: {
      freq: 'weekly',
      daysOfWeek: 1 << 3,
      startMinute: 18 * 60 + 30,
      durationSec: 5400,
      zone: 'Europe/Berlin',
    },
  });
  addEvent(
    club,
    ada.id,
    {
      title: 'Surprise for Noor',
      description: 'Not a word to her!',
      startsAt: nextHour + 2 * DAY_MS,
      endsAt: nextHour + 2 * DAY_MS + HOUR_MS,
      visibility: 'invitees',
    },
    [ben.id, cleo.id],
  );
}

function seedCompany(world: World, boss: Account, staff: readonly Account[]): void {
  const company = newCommunity('Harbour Works', 'company', boss.id, world.now() - 300 * DAY_MS);
  const lead = {
    id: newId(),
    name: 'Team lead',
    rank: 1,
    permissions: PERM.APPROVE_LEAVE | PERM.APPROVE_SCHEDULE | PERM.MANAGE_EVENTS,
  };
  company.roles.push(lead);
  staff.forEach(({ id }, i) => {
    const position = i
      ? { title: 'Welder', managerId: staff[0]!.id }
      : { title: 'Yard lead', managerId: boss.id };
    company.members.set(id, { roleIds: i ? [] : [lead.id], position: { ...position, department: 'Yard' } });
  });
  communitiesIn(world).set(company.id, company);
  const now = world.now();
  addInvite(company, boss.id, now, { code: 'HARBOUR' });
  const ids = staff.map(({ id }) => id);
  seedTime(company, ids, now);
  writer(world, company)(company.channels[0]!.id, boss, 'The crane is back in service.', now - 4 * HOUR_MS);
}

const writer =
  (world: World, { id: communityId }: CommunityRecord) =>
  (
    channelId: string,
    from: Account,
    body: string,
    at: number,
    fields: Partial<ChatMessage> = {},
  ): StoredMessage =>
    append(
      threadOf(world, `chan:${channelId}`),
      { communityId, channelId, fromUserId: from.id, body, ...fields, id: newId() },
      at,
    );
