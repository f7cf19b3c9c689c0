import { expect, it } from 'vitest';
import { type CallEvent, callRowView, fmtCallDuration, newestCallEventId } from './callRows';

it('writes durations', () => {
  expect([0, 60, 185, 3599, 3600, 3725].map(fmtCallDuration)).toEqual([
    '0s',
    '1m',
    '3m 5s',
    '59m 59s',
    '1h 0m',
    '1h 2m',
  ]);
});

it('describes a call as each of its two people sees it', () => {
  const show = (more: Partial<CallEvent>) => {
    const event = { callerId: 'ann', outcome: 'answered', kind: 'video', durationSec: 0, ...more } as const;
    return ['ann', 'bob'].map((viewer) => {
      const view = callRowView(event, viewer);
      const marks = [view.danger && 'danger', view.askable && 'askable'].filter(Boolean);
      return [view.icon, view.label, view.detail, ...marks];
    });
  };
  expect(show({})).toEqual([
    ['outgoing', 'Outgoing video call', null],
    ['incoming', 'Incoming video call', null],
  ]);
  expect(show({ kind: 'voice', durationSec: 45 })[1]).toEqual(['incoming', 'Incoming call', '45s']);
  expect(show({ outcome: 'missed' })).toEqual([
    ['outgoing', 'No answer', null, 'askable'],
    ['missed', 'Missed call', null, 'danger'],
  ]);
  expect(show({ outcome: 'declined' })).toEqual([
    ['declined', 'Call declined', null, 'askable'],
    ['declined', 'You declined', null],
  ]);
});

it('of several calls at the same time, the first counts as the newest', () => {
  const events = [
    { id: 'a', ts: 1 },
    { id: 'b', ts: 2 },
    { id: 'c', ts: 2 },
  ];
  expect([newestCallEventId(events), newestCallEventId([])]).toEqual(['b', null]);
});
