import { expect, test } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { createFakeNotifications } from '../../platform/doubles/notifications';
import { createTapHandlers, createTapStore } from './tapStore';

const REQUEST = 'time:c:r';

test.each<[string, [tag: string, button: string | undefined, at: number][], object | null]>([
  ['a plain tap', [['dm:ann', undefined, 0]], { tag: 'dm:ann' }],
  ['a button where nothing is to decide', [['mytime:c:d', 'approve', 0]], { tag: 'mytime:c:d' }],
  ['a general notification', [['msg-generic', undefined, 0]], null],
  ['a button', [[REQUEST, 'approve', 0]], { tag: REQUEST, intent: 'approve' }],
  [
    'a plain tap reported after a button',
    [
      [REQUEST, 'approve', 0],
      [REQUEST, 'default', 4999],
    ],
    { tag: REQUEST, intent: 'approve' },
  ],
  [
    'a plain tap long after a button',
    [
      [REQUEST, 'approve', 0],
      [REQUEST, 'default', 5000],
    ],
    { tag: REQUEST },
  ],
  [
    'another choice soon after',
    [
      [REQUEST, 'decline', 0],
      [REQUEST, 'approve', 100],
    ],
    { tag: REQUEST, intent: 'approve' },
  ],
])('what is remembered of %s', (_, taps, pending) => {
  const store = createTapStore(createFakeClock());
  for (const tap of taps) store.rememberNotificationTap(...tap);
  expect([store.takeNotificationTapWithIntent(), store.takeNotificationTap()]).toEqual([pending, null]);
});

test('a press is remembered once, whoever reports it, and its notification goes', async () => {
  const system = createFakeNotifications();
  const store = createTapStore(createFakeClock());
  const taps: (object | null)[] = [];
  store.onNotificationTap(() => taps.push(store.takeNotificationTapWithIntent()));
  const show = (id: string) => system.display({ id, channelId: 'time-v1', title: '', body: '' });
  const handlers = createTapHandlers(system, store);
  await show(REQUEST);
  system.launch = { id: REQUEST, pressActionId: 'approve' };
  handlers.registerNotificationTapHandlers();
  system.press(REQUEST, 'approve');
  const leave = handlers.subscribeForegroundTaps();
  system.press('dm:ann');
  leave();
  system.press('dm:ben');
  expect(taps).toEqual([{ tag: REQUEST, intent: 'approve' }, { tag: 'dm:ann' }, { tag: 'dm:ben' }]);
  await Promise.resolve();
  expect(system.shown.size).toBe(0);
});
