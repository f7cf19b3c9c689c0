import { expect, test } from 'vitest';
import type { Belated } from '../../gateway/chats/belatedAlerts';
import type { TimeNotice } from '../../time/records';
import type { ChatMessage } from '../../vocabulary/chat/messages';
import { createMessageAlerts, type MessageAlertCallbacks } from './messageAlerts';

interface Situation {
  background?: boolean;
  banners?: boolean;
  muted?: string;
  /** The tag of the conversation on the screen. */
  open?: string;
}

/** The notices and notifications that a piece of news causes. */
function heard(news: (alerts: MessageAlertCallbacks) => void, situation: Situation = {}): unknown[] {
  const { background = false, banners = true, muted, open = null } = situation;
  const told: unknown[] = [];
  const notify = (...notification: unknown[]) => told.push(notification);
  const alerts = createMessageAlerts({
    now: () => Date.UTC(2026, 2, 16, 12),
    isForeground: () => !background,
    isMuted: (key) => key === muted,
    openTag: () => open,
    selfUserId: () => 'me',
    bannersEnabled: () => banners,
    showNotice: (text) => told.push(text),
    notifyOfMessage: (tag, { title, body }) => notify(tag, title, body),
    replaceMessage: (gone, news) => notify(gone, news?.body),
    notifyOfEvent: notify,
    notifyOfTime: notify,
  });
  news(alerts);
  return told;
}

const group = { id: 'g', name: ' ', members: [{ userId: 'ben', displayName: 'Ben' }] };
const picture = { id: 'a' } as never;

const direct =
  (mentionsMe = false, belated?: Belated, more?: Partial<ChatMessage>) =>
  (alerts: MessageAlertCallbacks) =>
    alerts.onDirectMessage(
      { id: 'm', ts: 1, fromUserId: 'ann', body: ' hi ', ...more },
      'Ann',
      mentionsMe,
      belated,
    );
const replyTo = { id: 'mine', fromUserId: 'me' };
const mentions = [{ userId: 'me', name: 'Me' }];
const secret = (alerts: MessageAlertCallbacks) => alerts.onSecretMessage('ann', 'Ann', 1);
const ai = (alerts: MessageAlertCallbacks) => alerts.onAiRequest('ann', 'Ann', 1, 1);
const inGroup = (kind?: string) => (alerts: MessageAlertCallbacks) =>
  alerts.onGroupMessage(
    { id: 'm', ts: 1, body: '', attachments: [picture], ...(kind && { kind }) },
    group,
    'Ben',
    false,
  );

test.each<[string, (alerts: MessageAlertCallbacks) => void, string, string[]]>([
  ['ann', direct(), 'New message from Ann', ['dm:ann', 'Ann', 'hi']],
  ['ann', direct(true, undefined, { replyTo }), 'Ann replied to you', ['dm:ann', 'Ann', 'hi']],
  ['ann', direct(true, undefined, { replyTo, mentions }), 'Ann mentioned you', ['dm:ann', 'Ann', 'hi']],
  ['ann', secret, 'Ann · Secret message', ['sdm:ann', 'Ann', 'Secret message']],
  [
    'ann',
    ai,
    'Ann wants to use AI to message you — a message is waiting',
    ['dm:ann', 'Ann', 'wants to use AI to message you — a message is waiting'],
  ],
  ['g', inGroup(), 'Ben in Ben', ['group:g', 'Ben', 'Ben: 📷 Attachment']],
  ['g', inGroup('call'), 'Ben started a group call in Ben', ['group:g', 'Ben', 'Ben started a group call']],
])('news of %s, %o', (id, news, notice, notification) => {
  expect(heard(news)).toEqual([notice]);
  const open = notification[0];
  expect(heard(news, { open })).toEqual([]);
  expect(heard(news, { background: true, open })).toEqual([notification]);
  for (const background of [false, true]) expect(heard(news, { background, muted: id })).toEqual([]);
  expect(heard(news, { background: true, banners: false })).toEqual([]);
});

test('belated messages cause notifications but no notices, and a notification goes with its message', () => {
  const [missed, next] = [direct(false, {}), direct(false, { insteadOf: 'gone' })];
  expect([heard(missed), heard(missed, { background: true })]).toEqual([[], [['dm:ann', 'Ann', 'hi']]]);
  expect(heard(next, { background: true })).toEqual([['gone', 'hi']]);
  for (const situation of [{ background: true, muted: 'ann' }, { background: true, banners: false }, {}]) {
    expect(heard(next, situation)).toEqual([['gone', undefined]]);
  }
});

test('a channel notifies of mentions alone', () => {
  const news =
    (channelId: string, mentionsMe = false) =>
    (alerts: MessageAlertCallbacks) =>
      alerts.onChannelMessage(
        { id: 'm', ts: 1, channelId, body: 'Look' },
        { id: 'c', name: 'Acme', channels: [{ id: 'ch', name: 'general' } as never] },
        'Ann',
        mentionsMe,
      );
  const mention = news('ch', true);
  expect(heard(mention, { background: true })).toEqual([['channel:c:ch', '#general · Acme', 'Ann: Look']]);
  for (const quiet of [{ banners: false }, { muted: 'ch' }]) {
    expect(heard(mention, { background: true, ...quiet })).toEqual([]);
  }
  expect([heard(news('ch')), heard(news('new'))]).toEqual([['Ann in #general'], ['Ann in Acme']]);
  for (const situation of [{ open: 'channel:c:ch' }, { muted: 'ch' }, { background: true }]) {
    expect(heard(news('ch'), situation)).toEqual([]);
  }
});

test('events ring by their own switch and the mute of their community', () => {
  const event = { id: 'e', communityId: 'c', title: 'Standup' };
  const fire =
    (kind: string, ringing = true, endHour = 13) =>
    (alerts: MessageAlertCallbacks) =>
      alerts.onEventFire(kind, { ...event, ringing, endsAt: Date.UTC(2026, 2, 16, endHour) });
  expect([heard(fire('start')), heard(fire('soon'))]).toEqual([
    ['Standup is starting now'],
    ['Standup starts soon'],
  ]);
  const away = { background: true, banners: false };
  expect(heard(fire('start'), away)).toEqual([['event:c:e', 'Standup', 'Starting now']]);
  expect([
    heard(fire('soon'), away),
    heard(fire('start', false), away),
    heard(fire('start', true, 11), away),
    heard(fire('start'), { muted: 'c' }),
  ]).toEqual([[], [], [], []]);
});

test('time notices ignore mutes and preferences, and leave out days that have passed', () => {
  const notice =
    (toDay: string, kind = 'request') =>
    (alerts: MessageAlertCallbacks) =>
      alerts.onTimeNotice(
        {
          communityId: 'c',
          kind,
          item: { id: 'r', kind: 'leave', userId: 'ben', fromDay: toDay, toDay },
        } as TimeNotice,
        { subjectName: 'Ben' },
      );
  const away = { background: true, banners: false, muted: 'c' };
  expect(heard(notice('2026-03-15'), away)).toEqual([['time:c:r', 'Time off request', 'Ben', true]]);
  expect(heard(notice('2026-03-16'))).toEqual([expect.stringMatching(/^Time off request — Ben · .*16/)]);
  expect(heard(notice('2026-03-16', 'of-a-newer-server'))).toEqual([]);
});
