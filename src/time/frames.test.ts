import { expect, test } from 'vitest';
import { hours, workweek } from './doubles/hours';
import { askedHours, askedLeave } from './doubles/requests';
import { timeFrames } from './frames';

const read = (type: keyof typeof timeFrames, fields: object) =>
  timeFrames[type]({ type, communityId: 'c', userId: 'ann', ...fields }) as
    | Record<string, unknown>
    | undefined;

test('an unreadable request stays in its list without a state, and the others are kept', () => {
  const sound = askedLeave();
  const { days: _, ...withoutDays } = sound;
  const odd = [withoutDays, { ...sound, fromDay: 'soon' }, { ...sound, createdAt: 'x' }];
  const unreadable = { id: 'l1', userId: 'ann', state: '', fromDay: '', days: [] };
  const { requests } = read('leave-requests', { requests: [...odd, sound, { id: 1 }, null] })!;
  expect(requests).toEqual([...odd.map(() => expect.objectContaining(unreadable)), sound]);
  expect(read('leave-requests', { requests: [{ ...sound, decidedAt: 9e15 }] })!.requests).toEqual([sound]);
});

test('hours are read from values or JSON text and sorted; a schedule with unreadable ones has none', () => {
  const text = { startMinute: 780, minutes: 240 };
  const [morning] = hours('9-12');
  const request = askedHours({
    changes: [{ dayKey: '2026-03-05', from: [], to: JSON.stringify([text, morning]) as never }],
  });
  const { requests } = read('schedule-requests', { requests: [request, { ...request, changes: 7 }] })!;
  expect(requests).toMatchObject([{ changes: [{ to: [morning, text] }] }, { changes: [], state: 'pending' }]);
  const version = workweek();
  const { schedules } = read('member-schedules', {
    schedules: [version, { ...version, blocks: [[]], mode: 'x', zone: 'Nowhere' }],
  })!;
  expect(schedules).toEqual([version, { ...version, blocks: [] }]);
});
