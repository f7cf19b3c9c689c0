import { afterEach, beforeEach, expect, test } from 'vitest';
import { MAX_PEERS_PER_ROOM } from '../../src/vocabulary/limits';
import { groupsIn } from '../chats/chatRecords';
import { communitiesIn } from '../communities/communityRecords';
import { openSession } from '../people/sessions';
import { type Practice, startPractice } from '../practiceDevice';

let practice: Practice;
beforeEach(async () => {
  practice = await startPractice();
});
afterEach(() => practice.end());

async function enter(name: string, fields: object = {}) {
  const device = await practice.connect();
  device.send('join', { room: 'attic', name, clientId: name, ...fields });
  const { self, peers } = await device.next('peers');
  return { id: self as string, peers, ...device };
}

test('a device that enters a room learns who is there, and everybody can be reached', async () => {
  const session = openSession(practice.world, practice.userId('ben'));
  const ada = await enter('ada', { protocol: 4 });
  await enter('elsewhere', { room: 'cellar' });
  const ben = await enter('ben', { sessionId: session.id });
  expect(ben.peers).toEqual([{ id: ada.id, name: 'ada', clientId: 'ada', protocol: 4 }]);
  expect((await ada.next('peer-joined')).peer).toMatchObject({ id: ben.id, userId: practice.userId('ben') });
  const cleo = await enter('cleo');

  ben.send('offer', { to: ada.id, sdp: 'text' });
  expect(await ada.next('offer')).toMatchObject({ from: ben.id, sdp: 'text' });
  ben.send('state', { micOn: true });
  expect(await ada.next('state')).toMatchObject({ from: ben.id, micOn: true });
  expect((await cleo.settle()).map(({ type }) => type)).toEqual(['state', 'pong']);
  expect((await ben.settle()).map(({ type }) => type)).toEqual(['peer-joined', 'pong']);
});

test('a peer that hangs up is gone, a disconnected one may come back, and nobody is listed twice', async () => {
  const [ada, ben, cleo] = [await enter('ada'), await enter('ben'), await enter('cleo')];
  cleo.close();
  expect(await ada.next('peer-left')).toMatchObject({ id: cleo.id });

  ben.breakLine();
  expect(await ada.next('peer-reconnecting')).toMatchObject({ id: ben.id });
  const back = await enter('ben');
  expect(back.peers).toHaveLength(1);
  expect((await ada.next('peer-joined')).peer).toMatchObject({ id: back.id });
  // The server hasn't noticed yet that Ben's old connection is dead.
  const again = await enter('ben');
  await ada.next('peer-reconnecting', ({ id }) => id === back.id);
  expect((await ada.next('peer-joined')).peer).toMatchObject({ id: again.id });

  again.breakLine();
  await ada.next('peer-reconnecting');
  practice.pass(60_000);
  expect(await ada.next('peer-left')).toMatchObject({ id: again.id });
});

test('a device that hung up on a dead connection, and comes again, is there only once', async () => {
  const sessionId = openSession(practice.world, practice.userId('ben')).id;
  const ada = await enter('ada');
  const before = await enter('ben', { sessionId });
  expect((await enter('ben once more', { sessionId })).peers).toHaveLength(1);
  expect(await ada.next('peer-left')).toMatchObject({ id: before.id });
});

test('whoever claims to be somebody else’s device pushes nobody out', async () => {
  const { world, userId } = practice;
  // She joined before she knew her session.
  await enter('ada');
  const ada = await enter('ada', { sessionId: openSession(world, userId('ada')).id });
  expect(ada.peers).toEqual([]);
  for (const sessionId of [openSession(world, userId('ben')).id, undefined]) {
    await enter('ben', { clientId: 'ada', sessionId });
    expect((await ada.settle()).map(({ type }) => type)).toEqual(['peer-joined', 'pong']);
  }
});

test('a join that arrives late, from a connection that was given up, has the device come again', async () => {
  const givenUp = await practice.connect();
  const ben = await enter('ben');
  givenUp.send('join', { room: 'attic', name: 'ben', clientId: 'ben' });
  // Otherwise Ben's phone would go on waiting in a room that no longer counts it.
  await ben.closed;
});

test('only the people of a call can enter its room, and whoever loses that right is removed', async () => {
  const { world, userId } = practice;
  const club = [...communitiesIn(world).values()].find(({ name }) => name === 'Lakeside Club')!;
  const lounge = club.channels.find(({ name }) => name === 'Lounge')!.id;
  const [group] = groupsIn(world).keys();
  const ada = await practice.join('ada');
  ada.send('call-invite', { toUserId: userId('ben'), roomId: 'direct' });
  await ada.next('call-invite-reach');
  club.members.delete(userId('noor'));

  const ben = openSession(world, userId('ben')).id;
  const noor = openSession(world, userId('noor')).id;
  for (const room of ['direct', group!, lounge]) {
    const inside = await enter('ada', { room, sessionId: ada.sessionId });
    expect((await enter('ben', { room, sessionId: ben })).peers).toHaveLength(1);
    for (const sessionId of [noor, undefined]) {
      const stranger = await practice.connect();
      stranger.send('join', { room, name: 'ben', clientId: 'stranger', sessionId });
      expect(await stranger.next('rejected')).toMatchObject({ reason: 'not-allowed' });
    }
    expect((await inside.settle()).map(({ type }) => type)).toEqual(['peer-joined', 'pong']);
  }

  const inside = await enter('ada', { room: lounge, sessionId: ada.sessionId });
  ada.send('community-ban', { communityId: club.id, userId: userId('ben') });
  await inside.next('peer-left');
});

test('a full room and a device that was signed out are refused', async () => {
  for (let i = 0; i < MAX_PEERS_PER_ROOM; i++) await enter(`guest ${i}`);
  const late = await practice.connect();
  late.send('join', { room: 'attic', clientId: 'late' });
  expect(await late.next('rejected')).toMatchObject({ reason: 'full' });
  late.send('join', { room: 'cellar', clientId: 'late', sessionId: 'gone' });
  expect(await late.next('rejected')).toMatchObject({ reason: 'session-revoked' });
});
