import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { friendIds, openCommunities, welcome } from '../bench/traffic';
import { App } from '../src/app/App';
import { startTestPhone, type TestFrame } from '../src/phone/doubles/phone';
import {
  openEvents,
  openProfile,
  openThread,
  type Step,
  selectTab,
  setSearch,
} from '../src/phone/navigation/navigationState';
import { systemClock } from '../src/platform/clock';
import { pick, seededDice } from '../src/platform/doubles/dice';
import { log } from '../src/platform/log';
import { lazyCode } from '../src/state/lazyCode';
import { spoil } from './spoil';

const ROUNDS = 60;
const FRAMES_A_ROUND = 10;

test('every screen can still be drawn after spoiled frames', async () => {
  const failed: string[] = [];
  vi.spyOn(log, 'warn').mockImplementation(() => {});
  vi.spyOn(log, 'error').mockImplementation((message) => void failed.push(message));
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { phone, session, signIn, deliver } = await startTestPhone({ hosts: { clock: systemClock } });
  phone.onboarding.complete();
  await signIn({ chatSendNonce: true, search: true });

  const now = Date.now();
  const lists = welcome() as readonly TestFrame[];
  const rosters = openCommunities() as readonly TestFrame[];
  const list = (type: string) => lists.find((frame) => frame.type === type)!;
  const [group] = list('group-list').groups as readonly { id: string }[];
  const [club] = list('community-list').communities as readonly { id: string; channels: { id: string }[] }[];
  const [userId = ''] = friendIds;
  const [groupId, communityId, channelId] = [group!.id, club!.id, club!.channels[0]!.id];
  const message = {
    id: 'm',
    ts: now,
    fromUserId: userId,
    toUserId: 'me',
    body: 'Look at **this**: https://a.example',
    editedAt: now,
    pinnedAt: now,
    deliveredAt: now,
    fullLen: 9000,
    dice: { kind: 'd6', value: 3 },
    reactions: [{ emoji: '👍', userId }],
    mentions: [{ userId: 'me', name: 'Me' }],
    replyTo: { id: 'x', fromUserId: userId, body: 'Before' },
    forwardedFrom: { authorName: 'Ann', sourceKind: 'dm' },
    attachments: [
      { mediaId: 'p', kind: 'image', mime: 'image/png', name: 'p.png', bytes: 5, sha256: '', w: 4, h: 3 },
    ],
  };
  const event = {
    id: 'e',
    communityId,
    title: 'Party',
    description: 'Ours',
    startsAt: now + 1e6,
    endsAt: now + 2e6,
    timezone: 'Asia/Tokyo',
    startDay: '2026-01-05',
    endDay: '2026-01-06',
    allDay: true,
    attendees: [{ userId, rsvp: 'yes' }],
  };
  const samples: readonly TestFrame[] = [
    ...lists.filter(({ type }) => type !== 'auth-ok'),
    ...rosters.slice(0, 1),
    { type: 'dm', message },
    { type: 'group-message', message: { ...message, groupId } },
    { type: 'channel-message', message: { ...message, communityId, channelId } },
    { type: 'dm-history', withUserId: userId, messages: [message], readUpTo: now, readAt: now },
    { type: 'community-events', communityId, events: [event] },
    { type: 'presence', userId, status: 'offline', lastSeen: now, mobile: true, customStatus: null },
    {
      type: 'profile-data',
      profile: { userId, username: 'A#1', displayName: 'A', createdAt: now, bio: 'Hi' },
    },
    { type: 'dm-pins', withUserId: userId, messages: [message] },
  ];
  deliver(...samples);
  await render(<App session={session} phone={lazyCode(async () => phone)} />);

  const places: readonly Step[] = [
    ...(['home', 'messages', 'friends', 'you'] as const).map(selectTab),
    setSearch(true),
    openThread({ kind: 'dm', userId }),
    openThread({ kind: 'group', groupId }),
    openThread({ kind: 'channel', communityId, channelId }),
    openEvents({ communityId, focusEventId: 'e' }),
    openProfile({ userId, displayName: 'A' }),
  ];
  const roll = seededDice(1);
  for (let round = 0; round < ROUNDS; round++) {
    phone.navigation.go(places[round % places.length]!);
    for (let left = FRAMES_A_ROUND; left > 0; left--) deliver(spoil(pick(roll, samples), roll));
    await new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
    expect(failed, `round ${round}`).toEqual([]);
    // Restores what spoiled frames have removed.
    if (round % places.length === 0) deliver(...samples);
  }
  vi.restoreAllMocks();
});
