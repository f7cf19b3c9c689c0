// @ts-nocheck

import { useState } from 'react';
import { View } from 'react-native';
import { test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { useGatewayValue } from '../../account/useMobileGateway';
import { ActionsSheet } from '../conversation/ActionsSheet';
import { Composer } from '../conversation/Composer';
import { copyNotice } from '../conversation/messageCopy';
import { SelectionBar } from '../conversation/SelectionBar';
import { threadPieces } from '../conversation/threadPieces';
import { CommunityRail } from '../lists/CommunityRail';
import { CallLogRow } from '../message/CallLogRow';
import { ChannelListScreen } from './ChannelListScreen';
import { ChannelScreen } from './ChannelScreen';
import { DmScreen } from './DmScreen';
import { openPhone } from './doubles/phone';
import { EventsSheet } from './EventsSheet';
import { GroupScreen } from './GroupScreen';

Object.assign(threadPieces, { Composer, SelectionBar, ActionsSheet, CallLogRow, copyNotice });

const min = 60e3,
  day = 864e5,
  now = Date.now();
const pause = (ms) => new Promise((r) => setTimeout(r, ms));
const shot = async (name) => {
  await pause(500);
  await page.screenshot({ path: `/work/main/shots/room-${name}.png` });
};
const noor = {
  userId: 'noor',
  displayName: 'Noor Haddad',
  username: 'Noor Haddad#0412',
  avatarAccent: 'ocean',
  status: 'online',
  lastSeen: null,
  mobile: true,
  customStatus: { emoji: '⛵️', text: 'On the water until Sunday', expiresAt: null },
};
const M = (id, from, ago, body, more = {}) => ({
  id,
  ts: now - ago,
  fromUserId: from,
  toUserId: from === 'me' ? 'noor' : 'me',
  body,
  ...more,
});
const msgs = [
  M('1', 'noor', day + 50 * min, 'Morning! Did you book the *boat* for Saturday?'),
  M('2', 'me', day + 44 * min, 'Not yet. Shall I call them at lunch?', {
    reactions: [{ emoji: '👍', userId: 'noor' }],
  }),
  M('3', 'noor', day + 40 * min, 'Yes **please**, and ask about the small one too.'),
  M(
    '4',
    'noor',
    90 * min,
    'Here is what we still need:\n\n1. Life vests for six\n2. Lunch, no nuts\n3. Sun cream',
  ),
  M('5', 'me', 80 * min, 'I have the vests', {
    replyTo: { id: '4', fromUserId: 'noor', body: 'Here is what we still need: 1. Life vests for six' },
  }),
  M('6', 'noor', 70 * min, '🎉'),
  M('7', 'me', 20 * min, 'Boat is booked, **Saturday at nine**. See https://harbour.example/boats'),
  M('8', 'me', 19 * min, 'Can you bring the big cool box?'),
];
const Dm = ({ dm, ...more }) => {
  const friend = useGatewayValue(dm, (g) => g.friends[0]);
  const live = useGatewayValue(dm, (g) => g.presenceLive);
  return friend ? (
    <DmScreen
      friend={friend}
      selfUserId="me"
      dm={dm}
      onBack={() => {}}
      onCall={() => {}}
      onOpenProfile={() => {}}
      onForward={() => {}}
      callBusy={false}
      presenceLive={live}
      secret={{ started: false }}
      {...more}
    />
  ) : null;
};
const history = (messages) => ({
  type: 'dm-history',
  withUserId: 'noor',
  messages,
  hasMore: false,
  hasMoreNewer: false,
  readUpTo: msgs[6].ts,
  readAt: now - 10 * min,
});
test.skip('dm', async () => {
  const phone = await openPhone((g) => <Dm dm={g} />);
  phone.deliver({ type: 'friend-list', friends: [noor], incoming: [], outgoing: [] });
  await pause(50);
  phone.deliver(history(msgs));
  await shot('dm');
  phone.deliver(
    { type: 'callback-requests', requests: [{ fromUserId: 'noor', at: now - 4 * min }], fresh: [] },
    {
      type: 'call-event',
      withUserId: 'noor',
      event: {
        id: 'c',
        ts: now - 5 * min,
        callerId: 'noor',
        calleeId: 'me',
        kind: 'voice',
        outcome: 'missed',
        durationSec: 0,
      },
    },
    { type: 'dm-typing', fromUserId: 'noor', isTyping: true },
  );
  await userEvent.click(page.getByRole('textbox').first());
  await userEvent.keyboard('Sounds good');
  await shot('dm-callback');
  phone.deliver(
    { type: 'callback-requests', requests: [], fresh: [] },
    {
      type: 'ai-permissions',
      permissions: [
        {
          fromUserId: 'noor',
          state: 'pending',
          requestedAt: 5,
          held: 2,
          dropsAt: now + 5 * day,
          quiet: false,
        },
      ],
    },
  );
  await shot('dm-ai');
  phone.deliver(
    { type: 'ai-permissions', permissions: [] },
    {
      type: 'ai-drafts',
      drafts: [
        {
          id: 'd',
          target: { kind: 'dm', userId: 'noor' },
          tokenName: 'Desk helper',
          body: 'I can bring the cool box, and I have asked Ivo for the second one as well.',
        },
      ],
    },
  );
  await shot('dm-draft');
  phone.deliver({ type: 'ai-drafts', drafts: [] });
  await page.getByTestId('thread-more').click();
  await shot('dm-menu');
  await page.getByTestId('thread-mute').click();
  await shot('dm-mute');
  await page.getByText('For 1 hour').click();
  phone.deliver(history([]));
  await shot('dm-muted');
});

const gm = (userId, displayName, avatarAccent, more = {}) => ({
  userId,
  displayName,
  discriminator: '0412',
  avatarAccent,
  status: 'online',
  lastSeen: null,
  customStatus: null,
  roleIds: [],
  ...more,
});
const members = [
  gm('me', 'Me', 'slate'),
  gm('noor', 'Noor Haddad', 'ocean'),
  gm('ivo', 'Ivo', 'mint'),
  gm('max', 'Maximiliane Freifrau von Hohenstein', 'rose'),
  gm('tom', 'Tomás 🌵', 'gold'),
];
const G = (id, from, ago, body, more = {}) => ({
  id,
  ts: now - ago,
  fromUserId: from,
  groupId: 'g',
  communityId: 'c',
  channelId: 'ch',
  body,
  ...more,
});
const talk = [
  G('1', 'noor', day + 20 * min, 'Morning! Did anybody book the *boat* for Saturday?'),
  G('2', 'ivo', day + 10 * min, 'I could ask my cousin, he knows the harbour people.'),
  G('3', 'me', 300 * min, 'Done: Saturday at nine', {
    reactions: [
      { emoji: '🎉', userId: 'noor' },
      { emoji: '🎉', userId: 'ivo' },
    ],
  }),
  G('4', 'max', 290 * min, 'How many are we? I count six: Noor, Ivo, Tomás, you, me and my brother'),
  G('5', 'tom', 200 * min, 'buy this now'),
  G('6', 'poll', 100 * min, 'When do we leave?\n- 08:00 (3 votes)\n- 09:30 (1 vote)', {
    fromKind: 'bot',
    interaction: {
      userId: 'noor',
      command: 'poll',
      options: [{ name: 'question', value: 'When do we leave?' }],
    },
  }),
  G('7', 'gone', 90 * min, 'I was removed', { fromKind: 'bot' }),
  G('8', 'noor', 50 * min, '@Me can you bring the big cool box?', {
    mentions: [{ userId: 'me', name: 'Me' }],
  }),
  G('9', 'me', 40 * min, 'Sure'),
];
const Grp = ({ sync, ...more }) => {
  const group = useGatewayValue(sync, (g) => g.groups.get('g'));
  return group ? (
    <GroupScreen
      group={group}
      selfUserId="me"
      groups={sync}
      onBack={() => {}}
      onJoinCall={() => {}}
      onOpenProfile={() => {}}
      callBusy={false}
      {...more}
    />
  ) : null;
};
test.skip('group', async () => {
  const phone = await openPhone((g) => <Grp sync={g} />);
  phone.deliver(
    {
      type: 'friend-list',
      friends: [noor],
      incoming: [],
      outgoing: [],
      blocked: [{ ...noor, userId: 'tom' }],
    },
    { type: 'group-list', groups: [{ id: 'g', name: '', ownerId: 'noor', members, aiPosts: true }] },
  );
  await pause(50);
  phone.deliver(
    {
      type: 'group-history',
      groupId: 'g',
      messages: talk.filter((m) => !m.fromKind),
      hasMore: false,
      reads: [
        { userId: 'noor', upToTs: now },
        { userId: 'ivo', upToTs: now },
      ],
    },
    { type: 'group-typing', groupId: 'g', fromUserId: 'ivo', isTyping: true },
  );
  await shot('group');
  await page.getByText('Stay', { exact: true }).click();
  await shot('group-stay');
});
const perms = { community: 0xffffff, channels: {} };
const community = {
  id: 'c',
  name: 'Harbour Sailing Club',
  kind: 'social',
  ownerId: 'noor',
  roles: [],
  myPerms: perms,
  channelRetentionDays: 90,
  channels: [{ id: 'ch', name: 'saturday-trips', kind: 'text', position: 1 }],
  bots: [
    {
      botId: 'poll',
      name: 'Pollster',
      permissions: 3,
      online: true,
      commandChannelIds: ['ch'],
      commands: [
        {
          name: 'poll',
          description: 'Ask everybody a question',
          options: [{ name: 'question', description: 'What to ask', type: 'string', required: true }],
        },
        { name: 'weather', description: 'The forecast for the harbour' },
      ],
    },
  ],
};
const Chan = ({ sync }) => {
  const c = useGatewayValue(sync, (g) => g.communities.get('c'));
  return c ? (
    <ChannelScreen
      community={c}
      channel={c.channels[0]}
      selfUserId="me"
      sync={sync}
      onBack={() => {}}
      onOpenProfile={() => {}}
    />
  ) : null;
};
test.skip('channel', async () => {
  const phone = await openPhone((g) => <Chan sync={g} />);
  phone.deliver({ type: 'community-list', communities: [community] });
  await pause(50);
  phone.deliver(
    { type: 'community-roster', communityId: 'c', members },
    {
      type: 'channel-history',
      communityId: 'c',
      channelId: 'ch',
      messages: talk,
      hasMore: false,
      reads: [
        { userId: 'noor', upToTs: now },
        { userId: 'ivo', upToTs: now },
      ],
    },
  );
  await shot('channel');
  await userEvent.click(page.getByRole('textbox').first());
  await userEvent.keyboard('/');
  await shot('channel-slash');
  phone.deliver({
    type: 'community-upsert',
    community: { ...community, myPerms: { community: 1, channels: {} } },
  });
  await shot('channel-readonly');
});

const H = 3600e3;
const at = (days, h) => {
  const d = new Date(now + days * day);
  d.setHours(h, 0, 0, 0);
  return d.getTime();
};
const ev = (id, startsAt, len, title, more = {}) => ({
  id,
  communityId: 'co',
  title,
  description: '',
  startsAt,
  endsAt: startsAt + len,
  attendees: [],
  ...more,
});
const weekly = {
  freq: 'weekly',
  daysOfWeek: 4,
  startMinute: 600,
  durationSec: 3600,
  zone: 'Europe/Amsterdam',
};
const dayOf = (n) => new Date(now + n * day).toISOString().slice(0, 10);
const evs = [
  ev('a', now - 20 * min, H, 'Stand-up of the harbour team', {
    live: true,
    ringing: true,
    timezone: 'Europe/Amsterdam',
    attendees: ['a', 'b', 'c', 'd', 'e', 'f', 'g', 'me'].map((userId) => ({ userId, rsvp: 'yes' })),
    description: 'What did we do, what is next, who needs help. Fifteen minutes, cameras optional.',
  }),
  ...[1, 8, 15, 22].map((d, i) =>
    ev('s' + i, at(d, 10), H, 'Safety training', {
      recurrence: 'weekly',
      seriesId: 's',
      repeat: weekly,
      attendees: [{ userId: 'me', rsvp: 'maybe' }],
    }),
  ),
  ev('d', at(3, 0), day, 'Open harbour days', {
    allDay: true,
    startDay: dayOf(3),
    endDay: dayOf(4),
    visibility: 'invitees',
  }),
];
const company = {
  id: 'co',
  name: 'Harbour Works Ltd',
  kind: 'company',
  ownerId: 'noor',
  roles: [],
  myPerms: perms,
  channels: [
    { id: 't1', name: 'general', kind: 'text', position: 1 },
    { id: 't2', name: 'saturday-trips', kind: 'text', position: 2 },
    { id: 't3', name: 'board', kind: 'text', position: 3, private: true, unread: 3 },
    { id: 't4', name: 'a-very-long-channel-name-that-does-not-fit', kind: 'text', position: 4 },
    { id: 'v1', name: 'Coffee corner', kind: 'voice', position: 5 },
    { id: 'v2', name: 'Meeting room', kind: 'voice', position: 6 },
    { id: 'v3', name: 'Boss', kind: 'voice', position: 7 },
  ],
};
const Home = ({ sync, focus, conn }) => {
  const c = useGatewayValue(sync, (g) => g.communities.get('co'));
  const communityEvents = useGatewayValue(sync, (g) => g.events.communityEvents);
  const [open, setOpen] = useState(false);
  useGatewayValue(sync, (g) => g.communityRosters);
  useGatewayValue(sync, (g) => g.voiceStates);
  if (!c) return null;
  return (
    <View style={{ flex: 1, flexDirection: 'row' }}>
      <CommunityRail
        communities={[...sync.communities.values()]}
        selectedId="co"
        channelUnread={sync.channelUnread}
        channelMentionUnread={sync.channelMentionUnread}
        onSelect={() => {}}
        onAdd={() => {}}
      />
      <ChannelListScreen
        community={c}
        channelUnread={sync.channelUnread}
        channelMentionUnread={sync.channelMentionUnread}
        voiceStates={sync.voiceStates}
        perms={sync.communityPerms.get('co') ?? null}
        connectedVoiceChannelId="v2"
        callBusy={conn}
        requestRoster={sync.requestRoster}
        rosters={sync.communityRosters}
        onOpenChannel={() => {}}
        onJoinVoice={() => {}}
        events={communityEvents.get('co')}
        requestEvents={sync.events.requestCommunityEvents}
        onOpenEvents={() => setOpen(true)}
        onOpenMyTime={() => {}}
        onOpenApprovals={() => {}}
        approvals={{ items: [1, 2] }}
      />
      {open && (
        <EventsSheet
          community={c}
          events={communityEvents.get('co')}
          selfId="me"
          focusEventId={focus ?? null}
          requestEvents={sync.events.requestCommunityEvents}
          onRsvp={sync.events.rsvpCommunityEvent}
          perms={sync.communityPerms.get('co') ?? null}
          activeEventCall={null}
          callBusy={false}
          joiningEvents={sync.events.joiningEvents}
          onJoin={sync.events.joinCommunityEvent}
          onClose={() => setOpen(false)}
        />
      )}
    </View>
  );
};
test('home', async () => {
  const phone = await openPhone((g) => <Home sync={g} />);
  const chs = company.channels.map((c) =>
    c.id === 't1' ? { ...c, unread: 120, mentionUnread: 2 } : c.id === 't2' ? { ...c, unread: 7 } : c,
  );
  phone.deliver({
    type: 'community-list',
    communities: [
      { ...company, channels: chs, myPerms: { community: 0xffffff, channels: { v3: 1 } } },
      { ...community, channels: [] },
    ],
  });
  phone.deliver(
    { type: 'community-roster', communityId: 'co', members },
    { type: 'voice-state', channelId: 'v1', participantIds: ['noor', 'ivo', 'max', 'x'] },
    { type: 'voice-state', channelId: 'v2', participantIds: ['me'] },
    { type: 'community-events', communityId: 'co', events: evs },
  );
  await shot('home');
  await page.getByText('Coffee corner').click();
  await shot('home-voice');
  await page.getByTestId('join-voice-cancel').click();
  await page.getByTestId('thread-mute').click();
  await shot('home-mute');
  await userEvent.keyboard('{Escape}');
  await phone.redraw((g) => <Home sync={g} focus="s2" />);
  await page.getByTestId('channel-list-events').click();
  await shot('events-focus');
  await page.getByText('Show only the next one').click();
  await shot('events');
  phone.deliver({ type: 'community-events', communityId: 'co', events: [] });
  await shot('events-none');
});
