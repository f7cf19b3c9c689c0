// Whole phones call one another over a server.
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { communitiesIn } from '../../practice-server/communities/communityRecords';
import { openSession } from '../../practice-server/people/sessions';
import { type Practice, startPractice } from '../../practice-server/practiceDevice';
import { type CallDevices, createCallDevices } from '../calls/doubles/callDevice';
import { createFakeClock, type FakeClock } from '../platform/doubles/clock';
import { openNodeSocket } from '../platform/doubles/nodeSocket';
import { PERM } from '../vocabulary/community/permissions';
import { createDisk, type Disk, startTestPhone } from './doubles/phone';

let practice: Practice;
let clock: FakeClock;
let running: { readonly end: () => void; readonly devices: CallDevices }[];

beforeEach(async () => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  practice = await startPractice();
  clock = createFakeClock();
  running = [];
});
afterEach(async () => {
  for (const { end } of running) end();
  await clock.advance(0);
  expect(running.flatMap(({ devices }) => devices.held)).toEqual([]);
  await practice.end();
  vi.restoreAllMocks();
});

type Caller = Awaited<ReturnType<typeof signIn>>;

async function signIn(name: string, disk?: Disk) {
  const { token } = openSession(practice.world, practice.userId(name));
  const kept = disk ?? createDisk(token, practice.server.url);
  const devices = createCallDevices();
  const hosts = { ...devices.hosts, openSocket: openNodeSocket };
  const { phone, stop } = await startTestPhone({ disk: kept, clock, hosts });
  const { gateway } = phone;
  await until(() =>
    expect([
      gateway.people.friends.length,
      gateway.groups.all.size,
      gateway.communities.all.size,
    ]).not.toContain(0),
  );
  const id = practice.userId(name);
  const caller = {
    phone,
    devices,
    disk: kept,
    id,
    get call() {
      return phone.calls.call.get();
    },
    get rings() {
      return phone.calls.ringing.get()?.from.userId;
    },
    friend: (other: string) =>
      phone.gateway.people.friends.find(({ userId }) => userId === practice.userId(other))!,
    /** The outcomes of the calls with a person. */
    history: (other: string) =>
      (phone.gateway.calls.callEvents.get(practice.userId(other)) ?? []).map(({ outcome }) => outcome),
    end: stop,
  };
  running.push(caller);
  return caller;
}

const until = (check: () => void) => vi.waitFor(check, { interval: 5 });

async function rings(from: Caller, to: Caller, name: string) {
  from.call.startCall(from.friend(name));
  await until(() => expect(to.rings).toBe(from.id));
}

async function talk(ada: Caller, ben: Caller) {
  await rings(ada, ben, 'ben');
  ben.call.acceptIncoming();
  await until(() => expect([ada.call.phase, ben.call.participants.size]).toEqual(['active', 1]));
}

describe('one person calls another', () => {
  test.each<[string, string[], (ada: Caller, ben: Caller) => unknown]>([
    ['who declines', ['declined'], (_, ben) => ben.call.declineIncoming()],
    ['who doesn’t answer', ['missed'], () => clock.advance(60_000)],
    ['and thinks better of it', ['missed'], (ada) => ada.call.leave()],
    [
      'and gives up as the other accepts',
      ['missed'],
      async (ada, ben) => {
        ben.call.acceptIncoming();
        ada.call.leave();
        await until(() => expect(ada.history('ben')).toHaveLength(1));
        ben.call.leave();
      },
    ],
    [
      'and they talk for a while',
      ['answered'],
      async (ada, ben) => {
        ben.call.acceptIncoming();
        await until(() => expect(ada.call.phase).toBe('active'));
        await clock.advance(30_000);
        ben.call.leave();
        await until(() => expect(ada.call.participants.size).toBe(0));
        await clock.advance(60_000);
      },
    ],
  ])('%s: %s', async (_, expected, ending) => {
    const [ada, ben] = [await signIn('ada'), await signIn('ben')];
    await rings(ada, ben, 'ben');
    await ending(ada, ben);
    await until(() => expect([ada.history('ben'), ben.history('ada')]).toEqual([expected, expected]));
    expect([ada.call.phase, ben.call.phase, ben.rings]).toEqual(['idle', 'idle', undefined]);
  });

  test('who calls back at this very moment: both are in one call, and neither has missed one', async () => {
    const [ada, ben] = [await signIn('ada'), await signIn('ben')];
    ada.call.startCall(ada.friend('ben'));
    ben.call.startCall(ben.friend('ada'));
    await until(() => expect([ada.call.participants.size, ben.call.participants.size]).toEqual([1, 1]));
    expect([ada.call.phase, ben.call.phase]).toEqual(['active', 'active']);
    await clock.advance(20_000);
    ada.call.leave();
    ben.call.leave();
    const answered = ['answered'];
    await until(() => expect([ada.history('ben'), ben.history('ada')]).toEqual([answered, answered]));
  });

  test('who blocks the other meanwhile', async () => {
    const [ada, ben] = [await signIn('ada'), await signIn('ben')];
    await talk(ada, ben);
    ada.phone.gateway.people.blockUser(ben.id);
    await until(() =>
      expect([ada.call.phase, ada.devices.held, ben.call.participants.size]).toEqual(['idle', [], 0]),
    );
  });

  test('who is in a call already', async () => {
    const [ada, ben, cleo] = [await signIn('ada'), await signIn('ben'), await signIn('cleo')];
    await talk(ada, ben);
    cleo.call.startCall(cleo.friend('ada'));
    await until(() => expect([cleo.history('ada'), ada.history('cleo')]).toEqual([['missed'], ['missed']]));
    expect([cleo.call.phase, ada.call.phase, ada.call.participants.size]).toEqual(['idle', 'active', 1]);
  });
});

test('a call goes on when a phone restarts or hands it to a tablet, and counts as one call', async () => {
  const [ada, ben] = [await signIn('ada'), await signIn('ben')];
  await talk(ada, ben);
  const { talkingSince } = ben.call;
  ben.end();
  await clock.advance(30_000);
  await until(() => expect(ada.call.participants.size).toBe(0));
  const again = await signIn('ben', ben.disk);
  const running = () => again.phone.gateway.calls.dmCalls.get(ada.id);
  await until(() => expect(running()?.participantIds).toEqual([ada.id]));
  again.call.joinDmCall(again.friend('ada'), running()!.roomId);
  await until(() => expect([ada.call.participants.size, again.call.participants.size]).toEqual([1, 1]));
  expect(again.call.talkingSince).toBe(talkingSince);

  const tablet = await signIn('ben');
  await until(() => expect(tablet.phone.gateway.calls.dmCalls.has(ada.id)).toBe(true));
  tablet.call.joinDmCall(tablet.friend('ada'), running()!.roomId);
  await until(() => expect(ada.call.participants.size).toBe(2));
  again.call.leave();
  ada.call.leave();
  tablet.call.leave();
  await clock.advance(0);
  tablet.phone.gateway.chat({ kind: 'dm', id: ada.id }).history.request();
  await until(() => expect(tablet.history('ada')).toEqual(['answered']));
  await until(() => expect(ada.history('ben')).toEqual(['answered']));
});

describe('a call with many', () => {
  const club = ({ phone }: Caller) =>
    [...phone.gateway.communities.all.values()].find(({ name }) => name === 'Lakeside Club')!;
  const lounge = (who: Caller) => club(who).channels.find(({ kind }) => kind === 'voice')!;
  const hike = ({ phone }: Caller) => [...phone.gateway.groups.all.values()][0]!;
  const inLounge = (who: Caller) => who.call.joinVoiceChannel(club(who), lounge(who));
  const inEvent = async (who: Caller) => {
    const { events } = who.phone.gateway;
    const { id } = club(who);
    events.requestCommunityEvents(id);
    const listed = () => who.phone.gateway.events.communityEvents.get(id);
    await until(() => expect(listed()).toBeDefined());
    void events.joinCommunityEvent(id, listed()![0]!.id);
  };
  const breakLines = async (ben: Caller, ...others: Caller[]) => {
    const gateways = [ben, ...others].map(({ phone }) => phone.gateway);
    const lines = () => [...gateways.map(({ authed }) => authed), ben.call.connStatus === 'connected'];
    // A socket that is still being opened would not be dropped.
    await until(() => expect(lines()).not.toContain(false));
    practice.server.dropSockets();
    await until(() => expect(lines()).not.toContain(true));
    await clock.advance(2000);
    await until(() => expect(lines()).not.toContain(false));
  };
  const ban = (ada: Caller, ben: Caller) =>
    ada.phone.gateway.communities.banCommunityMember(club(ada).id, ben.id);

  test.each<[string, (ben: Caller) => unknown, (ada: Caller, ben: Caller) => unknown, string | null]>([
    [
      'whose channel is deleted',
      inLounge,
      (ada) => ada.phone.gateway.communities.deleteChannel(club(ada).id, lounge(ada).id),
      'This channel is gone.',
    ],
    ['in a channel of a community that bans them', inLounge, ban, "You're no longer in Lakeside Club."],
    ['in the event of a community that bans them', inEvent, ban, "You're no longer in Lakeside Club."],
    [
      'of a group that they leave',
      (ben) => ben.call.joinGroupCall(hike(ben)),
      (_, ben) => ben.phone.gateway.groups.leaveGroup(hike(ben).id),
      null,
    ],
  ])('goes on after a disconnect, but ends for a person in the call %s', async (_, join, cause, notice) => {
    const [ada, ben] = [await signIn('ada'), await signIn('ben')];
    await join(ben);
    await until(() => expect(ben.call.connStatus).toBe('connected'));

    await breakLines(ben, ada);
    // The answer comes after everything that the server sends to a reconnected device.
    ben.phone.gateway.communities.requestRoster(club(ben).id);
    await until(() => expect(ben.phone.gateway.communities.rosters.has(club(ben).id)).toBe(true));
    expect(ben.call.phase).toBe('active');

    await cause(ada, ben);
    await until(() => expect([ben.call.phase, ben.devices.held]).toEqual(['idle', []]));
    expect(ben.phone.notices.get().notice).toBe(notice);
  });

  test('ends for a person who is not let in, but not for one who was let in before a disconnect', async () => {
    const ben = await signIn('ben');
    const { roles } = communitiesIn(practice.world).get(club(ben).id)!;
    inLounge(ben);
    await until(() =>
      expect(ben.phone.gateway.communities.voiceStates.get(lounge(ben).id)).toEqual([ben.id]),
    );
    // A running call may still be joined, but during the disconnect nobody is in it.
    roles[0] = { ...roles[0]!, permissions: PERM.VIEW | PERM.JOIN_CALL };
    const refusal = "You don't have the right to do that.";
    const refused = () => expect(ben.phone.notices.get().notice).toBe(refusal);
    await breakLines(ben);
    await until(refused);
    expect(ben.call.phase).toBe('active');
    ben.call.leave();
    ben.phone.notices.clear();
    inLounge(ben);
    await until(() => expect([ben.call.phase, ben.devices.held]).toEqual(['idle', []]));
    refused();
  });
});

test('signing out during a call ends it for good, and the server hears of it in time', async () => {
  const [ada, ben] = [await signIn('ada'), await signIn('ben')];
  await talk(ada, ben);
  await ada.phone.signOut();
  expect(ada.devices.held).toEqual([]);
  await until(() => expect(ben.call.participants.size).toBe(0));
  // Ben's own phone never reports how the call went.
  practice.server.dropSockets();
  ben.end();
  const again = await signIn('ben');
  await until(() => {
    again.phone.gateway.chat({ kind: 'dm', id: ada.id }).history.request();
    expect(again.history('ada')).toEqual(['answered']);
  });
});
