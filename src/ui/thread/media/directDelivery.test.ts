import { expect, test } from 'vitest';
import type { DirectView } from '../../../media/types';
import { directMessageLine } from './directDelivery';

const view = (delivered: Readonly<Record<string, boolean>>, more: Partial<DirectView> = {}): DirectView => ({
  progress: null,
  delivery: Object.entries(delivered).map(([userId, done]) => ({ userId, delivered: done })),
  ...more,
});
const unknown: DirectView = { progress: null };

test.each<[string, readonly DirectView[], string | undefined]>([
  ['nothing known', [unknown], undefined],
  ['on its way', [view({ ann: false })], 'Waiting for ann — keep Rozerivu open until it’s delivered'],
  [
    'one of two across',
    [view({ ann: true }), view({ ann: false })],
    'Waiting for ann — keep Rozerivu open until it’s delivered',
  ],
  [
    'one not heard of yet',
    [view({ ann: true }), unknown],
    'Waiting for ann — keep Rozerivu open until it’s delivered',
  ],
  ['all across', [view({ ann: true }), view({ ann: true })], 'Delivered'],
  [
    'broken off',
    [view({ ann: true }, { sendPausedAt: 0.9 }), view({ ann: false }, { sendPausedAt: 0.4 })],
    'Waiting for ann — paused at 40%, keep Rozerivu open until it’s delivered',
  ],
  [
    'the second being sent',
    [view({ ann: true }), view({ ann: false }, { serving: 0.4, servingEta: 20 })],
    'Sending 40% · 20 s left — keep Rozerivu open until it’s delivered',
  ],
])('a message to one person with %s', (_, views, line) => {
  const around = { nameOf: (id: string) => id, isGroup: false, holdsBytesHere: true };
  expect(directMessageLine(views, around)).toBe(line);
});

test('a message to a group counts those who have all of it', () => {
  const group = { nameOf: () => '', isGroup: true, holdsBytesHere: true };
  const views = [view({ ann: true, ben: true, cleo: false }), view({ ann: true, ben: false, cleo: false })];
  expect(directMessageLine(views, group)).toBe('Delivered to 1 of 3 — keep Rozerivu open');
  expect(directMessageLine(views, { ...group, holdsBytesHere: false })).toBe('Delivered to 1 of 3');
});
