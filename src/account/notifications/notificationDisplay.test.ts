import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { createFakeNotifications } from '../../platform/doubles/notifications';
import {
  createNotificationDisplay,
  isDuplicateTimeNotice,
  type TimeNoticeRecords,
} from './notificationDisplay';

function setUp() {
  const clock = createFakeClock();
  const system = createFakeNotifications();
  return { clock, system, display: createNotificationDisplay(system, clock) };
}

test('a burst of messages shows one notification with the newest text, and none if it is read in time', async () => {
  const { clock, system, display } = setUp();
  for (const body of ['one', 'two', 'a < b & c']) {
    display.scheduleMessageNotification('dm:ann', { title: 'Ann', body });
    await clock.advance(1400);
  }
  display.scheduleMessageNotification('dm:ben', { title: 'Ben', body: 'hi' });
  expect(system.told).toEqual([]);
  await clock.advance(100);
  await display.cancelMessageNotification('dm:ben');
  await clock.advance(5000);
  expect(system.told).toMatchObject([
    { id: 'dm:ann', channelId: 'messages-v2', title: 'Ann', body: 'a &lt; b &amp; c' },
  ]);
});

test('a notification goes with its message, or shows what else is unread without another sound', async () => {
  const { clock, system, display } = setUp();
  const news = (messageId: string) => ({ title: 'Ann', body: messageId, messageId });
  const say = (id: string) => display.scheduleMessageNotification('dm:ann', news(id));
  const told = async () => {
    await clock.advance(1500);
    return system.told.splice(0).map(({ body, silent = false }) => [body, silent]);
  };
  say('one');
  say('two');
  display.replaceMessageNotification('two', news('one'));
  expect(await told()).toEqual([['one', false]]);
  say('three');
  display.replaceMessageNotification('three', news('one'));
  expect(await told()).toEqual([]);
  say('four');
  await told();
  display.replaceMessageNotification('one');
  display.replaceMessageNotification('four', news('one'));
  expect(await told()).toEqual([['one', true]]);
  display.replaceMessageNotification('one');
  await told();
  expect(system.shown.size).toBe(0);
  // A notification that was swiped away isn't replaced.
  say('five');
  await told();
  await system.cancel('dm:ann');
  display.replaceMessageNotification('five', news('one'));
  expect(await told()).toEqual([]);
});

test('a deletion of which a stopped page hears late removes only what still shows that message', async () => {
  const { clock, system, display: page } = setUp();
  const worker = createNotificationDisplay(system.inWorker(), clock);
  const news = (body: string) => ({ title: 'Ann', body, messageId: body });
  const seenAfter = async (pushed: readonly string[], heard: readonly string[], left?: string) => {
    for (const text of pushed) await worker.displayMessageNotification('dm:ann', 'Ann', text);
    await clock.advance(60_000);
    system.told.length = 0;
    for (const text of heard) {
      page.scheduleMessageNotification('dm:ann', { ...news(text), sentAt: clock.now() - 60_000 });
      if (text === 'at tree') page.replaceMessageNotification(text, left ? news(left) : undefined);
    }
    await clock.advance(1500);
    return [system.shown.get('dm:ann')?.body, system.told.filter(({ silent }) => !silent).length];
  };
  expect(await seenAfter(['at tree'], ['at tree'])).toEqual([undefined, 0]);
  expect(await seenAfter(['at tree', 'at three'], ['at tree'])).toEqual(['at three', 0]);
  expect(await seenAfter(['at tree', 'at three'], ['at tree', 'at three'])).toEqual(['at three', 0]);
  expect(await seenAfter(['at tree'], ['at tree'], 'at three')).toEqual(['at three', 0]);
});

test('push messages that come after a burst, or after an edit, bring back nothing older', async () => {
  const { clock, system, display: page } = setUp();
  const worker = createNotificationDisplay(system.inWorker(), clock);
  const news = (body: string) => ({ title: 'Ann', body, messageId: 'last' });
  for (const body of ['Hi', 'Lunhc?']) page.scheduleMessageNotification('dm:ann', news(body));
  page.replaceMessageNotification('last', news('Lunch?'));
  await clock.advance(1500);
  await vi.waitFor(() => expect(system.told).toHaveLength(1));
  for (const body of ['Hi', 'Lunhc?']) await worker.displayMessageNotification('dm:ann', 'Ann', body);
  expect(system.told).toMatchObject([{ body: 'Lunch?' }]);
});

test('the newest text shows, also if an older one of the same burst said the same', async () => {
  const { clock, system, display } = setUp();
  const say = (body: string) => display.scheduleMessageNotification('dm:ann', { title: 'Ann', body });
  say('ok');
  say('wait');
  await clock.advance(6000);
  say('ok');
  await clock.advance(1500);
  expect(system.told.map(({ body }) => body)).toEqual(['wait', 'ok']);
});

test.each([
  ['minutes apart', 180_000, true],
  ['right', 0, false],
])(
  'a late push message makes a sound only if the clocks let the page take its message for told: %s',
  async (_, apart, sounds) => {
    const { clock, system, display: page } = setUp();
    const worker = createNotificationDisplay(system.inWorker(), clock);
    const push = (body: string) => worker.displayMessageNotification('dm:ann', 'Ann', body);
    const news = (body: string) => ({ title: 'Ann', body, messageId: 'last', sentAt: clock.now() - apart });
    const told = () => system.told.splice(0).filter(({ silent }) => !silent);
    await push('Hi');
    await clock.advance(3000);
    told();
    page.scheduleMessageNotification('dm:ann', news('Call me'));
    await clock.advance(6000);
    await push('Call me');
    expect(told().map(({ body }) => body)).toEqual(sounds ? ['Call me'] : []);

    // Words that were corrected, or followed by others at once, don't come back.
    page.scheduleMessageNotification('dm:ann', news('Today'));
    page.scheduleMessageNotification('dm:ann', news('You & me'));
    await clock.advance(1500);
    page.replaceMessageNotification('last', news('You & I'));
    await clock.advance(6000);
    for (const text of ['Today', 'You & me']) await push(text);
    expect(system.shown.get('dm:ann')?.body).toBe('You &amp; I');
  },
);

test('a call of which the service worker has told gets the caller’s name without another sound, and can still be declined', async () => {
  const { system, display } = setUp();
  const decline = { url: 'https://chat.example.org/call/decline', body: {} };
  const told = { id: 'ringing', channelId: 'calls-v1', title: 'Incoming call', body: '', callTag: 'a' };
  await system.display({ ...told, decline });
  await display.displayRinging('Ann', 'is calling…', 'a');
  await display.displayRinging('Ben', 'is calling…', 'b');
  expect(system.told.slice(1)).toMatchObject([
    { title: 'Ann', silent: true, decline },
    { title: 'Ben', silent: false, decline: undefined },
  ]);
});

test('a call whose end a stopped page hears right after it makes no sound', async () => {
  const { system, display } = setUp();
  void display.displayRinging('Ann', 'is calling…', 'a');
  await display.cancelRinging();
  expect(system.told).toEqual([]);
});

test('an edited message is told in its new words, with no other sound', async () => {
  const { clock, system, display } = setUp();
  const news = (body: string) => ({ title: 'Ann', body, messageId: 'one' });
  display.scheduleMessageNotification('dm:ann', news('teh'));
  for (const body of ['the', 'The']) {
    display.replaceMessageNotification('one', news(body));
    await clock.advance(1500);
  }
  expect(system.told.map(({ body, silent = false }) => [body, silent])).toEqual([
    ['the', false],
    ['The', true],
  ]);
});

test('the same message is told again once it was swiped away, or after half a minute', async () => {
  const { clock, system, display } = setUp();
  const say = async (body = 'hi') => {
    await display.displayMessageNotification('dm:ann', 'Ann', body);
    return system.told.length;
  };
  expect(await say()).toBe(1);
  await clock.advance(10_000);
  expect(await say()).toBe(1);
  expect(await say('ho')).toBe(2);
  await system.cancel('dm:ann');
  expect(await say('ho')).toBe(3);
  await clock.advance(30_000);
  expect(await say('ho')).toBe(4);
  system.broken = true;
  expect(await say('refused')).toBe(4);
  system.broken = false;
  expect(await say('refused')).toBe(5);
});

test('messages that come at once make one sound for each conversation', async () => {
  const { clock, system, display } = setUp();
  const say = (tag: string, body: string) => display.displayMessageNotification(tag, 'Title', body);
  for (const body of ['one', 'two']) for (const tag of ['dm:ann', 'dm:ben']) await say(tag, body);
  await clock.advance(5000);
  await say('dm:ann', 'three');
  expect(system.told.map(({ silent }) => silent)).toEqual([false, false, true, true, false]);
});

type Display = ReturnType<typeof setUp>['display'];
test.each<[string, (by: Display, title: string) => Promise<unknown>]>([
  ['event', (by, title) => by.displayEventNotification('event:c:e', title, 'Starting now')],
  ['time notice', (by, title) => by.displayTimeNotification('time:c:r', title, '')],
])('a %s is told once, and the next one also by the page alone', async (_, tell) => {
  const { clock, system, display: page } = setUp();
  const worker = createNotificationDisplay(system.inWorker(), clock);
  await tell(worker, 'first');
  await system.cancel([...system.shown.keys()][0]!);
  await clock.advance(20_000);
  await tell(page, 'first');
  expect(system.told).toHaveLength(1);
  await clock.advance(60_000);
  await tell(page, 'second');
  expect(system.told).toHaveLength(2);
});

test('an event that starts is told once, even when it was swiped away', async () => {
  const { clock, system, display } = setUp();
  const start = async (title = 'Standup') => {
    await display.displayEventNotification('event:c:e', title, 'Starting now');
    return system.told.length;
  };
  expect(await start()).toBe(1);
  await system.cancel('event:c:e');
  await clock.advance(479_000);
  expect(await start()).toBe(1);
  await clock.advance(1000);
  expect(await start()).toBe(2);
  expect(await start('Standup, later')).toBe(3);
});

test('a time notice is a duplicate by its title, for ten minutes', () => {
  const records: TimeNoticeRecords = new Map();
  const duplicate = (title: string, at: number) => isDuplicateTimeNotice(records, 'time:c:r', title, at);
  expect([duplicate('a', 0), duplicate('a', 600_000), duplicate('a', 600_001)]).toEqual([false, true, false]);
  expect(duplicate('b', 600_002)).toBe(false);
});

test('a time notice whose body the server words differently is told once', async () => {
  const { clock, system, display: page } = setUp();
  const worker = createNotificationDisplay(system.inWorker(), clock);
  const tell = async (by: Display, title: string) => {
    await by.displayTimeNotification('time:c:r', title, by === page ? 'Mon 4 Jan' : 'Mon, Jan 4');
    await clock.advance(8000);
  };
  for (const by of [page, worker]) await tell(by, 'Approved');
  for (const by of [worker, page]) await tell(by, 'Undone');
  expect(system.told).toMatchObject([
    { title: 'Approved', body: 'Mon 4 Jan', silent: false },
    { title: 'Undone', body: 'Mon, Jan 4', silent: false },
  ]);
});

test('messages are cleared by themselves, and everything but calls with the account', async () => {
  const { clock, system, display } = setUp();
  system.shown.set('old', { id: 'old', channelId: 'messages', title: '', body: '' });
  await display.displayMessageNotification('dm:ann', 'Ann', 'hi');
  await display.displayGenericMessageNotification();
  await display.displaySecretNudge('New device', 'Look');
  await display.displayEventNotification('event:c:e', 'Standup', 'Starting now');
  await display.displayTimeNotification('time:c:r', 'Request', 'דנה · 5 – 9', true);
  await display.displayTimeNotification('mytime:c:2026-03-31', 'Expiry', '');
  await display.displayGenericTimeNotification();
  expect(system.shown.get('time:c:r')?.body).toBe('\u200e\u2068דנה\u2069 · 5 – 9');
  expect(system.shown.get('time:c:r')?.actions?.map((one) => one.pressActionId)).toEqual([
    'decline',
    'approve',
  ]);
  await display.cancelMessageNotifications();
  expect([...system.shown.keys()]).toEqual(['event:c:e', 'time:c:r', 'mytime:c:2026-03-31', 'time-generic']);
  await system.display({ id: 'call', channelId: 'calls', title: '', body: '' });
  display.scheduleMessageNotification('dm:ann', { title: 'Ann', body: 'late' });
  await display.clearNotifications();
  await clock.advance(5000);
  expect([...system.shown.keys()]).toEqual(['call']);
});
