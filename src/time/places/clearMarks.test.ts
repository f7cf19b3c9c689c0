import { beforeEach, expect, test } from 'vitest';
import type { Frame } from '../../gateway/contracts';
import { createFakeClock } from '../../platform/doubles/clock';
import { shiftDay } from '../../vocabulary/dates/calendar';
import { type ClearMarks, createClearMarks } from './clearMarks';
import { createWorkLocationSync } from './workLocationSync';

const clock = createFakeClock(Date.UTC(2026, 2, 2, 9));
const today = '2026-03-02';
let claims: Map<string, (error: string) => void>;
let sent: Frame[];
let sync: ReturnType<typeof createWorkLocationSync>;
let marks: ClearMarks;
beforeEach(() => {
  claims = new Map();
  sent = [];
  sync = createWorkLocationSync({ send: (frame) => sent.push(frame) > 0 });
  marks = createClearMarks(
    {
      get workPlaces() {
        return sync.api;
      },
      subscribe: sync.subscribe,
      communities: {
        claimError(type, ref, handler) {
          claims.set(`${type}|${ref}`, handler);
          return () => claims.delete(`${type}|${ref}`);
        },
        tellError() {},
      },
    },
    clock,
  );
});

/** Answers like a server that accepts exactly the days from a week ago to the horizon. */
function answer(horizon: number): void {
  const frame = sent.at(-1)!;
  const { type, fromDay, toDay, nonce } = frame as Frame & Record<'fromDay' | 'toDay' | 'nonce', string>;
  const refuse = claims.get(`${type}|${nonce}`)!;
  if (type === 'work-pattern-set') {
    sync.handle({
      type: 'work-pattern-update',
      communityId: 'c',
      userId: 'me',
      days: [],
      appliedNonce: nonce,
    });
  } else if (fromDay < shiftDay(today, -7)) refuse('You can only mark days from last week on.');
  else if (toDay > shiftDay(today, horizon)) refuse('That is further ahead than your company plans.');
  else {
    const update = { communityId: 'c', userId: 'me', fromDay, toDay, spans: [], appliedNonce: nonce };
    sync.handle({ type: 'work-location-update', ...update });
  }
}

test.each([7, 30, 60, 82, 83, 90, 180, 267])(
  'all marks are cleared in a company that plans %i days ahead',
  (horizon) => {
    marks.begin({ id: 'c', scheduleHorizonDays: horizon }, true);
    for (let i = 0; i < 20 && marks.get().busy; i++) answer(horizon);
    expect(marks.get()).toEqual({ communityId: 'c', busy: false, cleared: true, error: null });
    expect(sent.at(-1)?.type).toBe('work-pattern-set');
  },
);

test('clearing that stops midway says how far it got, and the next account sees nothing of it', async () => {
  marks.begin({ id: 'c' });
  marks.begin({ id: 'other' });
  answer(90);
  answer(90);
  await clock.advance(10_000);
  expect(marks.get().error).toMatch(
    /check before trying again\. Part of your marks are cleared \(1 of 2 stretches\)/,
  );
  marks.begin({ id: 'c' });
  claims.values().next().value!('Not now.');
  expect(marks.get()).toMatchObject({ busy: false, error: 'Not now.' });
  marks.reset();
  expect(marks.get()).toEqual({ communityId: null, busy: false, cleared: false, error: null });
});
