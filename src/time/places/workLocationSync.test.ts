import { beforeEach, expect, test } from 'vitest';
import { firstUncoveredDays } from './heldDays';
import type { WorkLocation } from './workDays';
import { createWorkLocationSync } from './workLocationSync';

let sync: ReturnType<typeof createWorkLocationSync>;
beforeEach(() => {
  sync = createWorkLocationSync({ send: () => true });
});

const home: WorkLocation = { kind: 'home' };
const march = (from: number, to: number) => ({
  fromDay: `2026-03-${String(from).padStart(2, '0')}`,
  toDay: `2026-03-${String(to).padStart(2, '0')}`,
});
const span = (from: number, to: number, location: object = home) => ({
  ...march(from, to),
  part: 'day',
  location,
});

/** Delivers a frame as the server sends it, so that its reader checks it first. */
function hear(type: string, fields: object = {}) {
  const frame = sync.frames[type]!({ type, communityId: 'c', ...fields });
  if (frame) sync.handle(frame as never);
}
const answer = (days: object, ...spans: unknown[]) =>
  hear('work-locations', {
    ...days,
    members: [{ userId: 'ann', spans }],
    offices: [{ id: 'hq', name: 'HQ' }],
  });
const held = () => sync.api.workLocations.get('c');

test('answers add up, and the first one after a break replaces all', () => {
  answer(march(1, 10), span(1, 10));
  answer(march(20, 30), span(20, 30), { ...span(22, 22), location: { kind: 'moon' } }, 'x');
  expect(held()?.ranges).toEqual([march(1, 10), march(20, 30)]);
  expect(firstUncoveredDays(held()!.ranges, march(1, 30))).toEqual(march(11, 19));
  expect(firstUncoveredDays(held()!.ranges, march(1, 30), march(25, 28))).toBeNull();
  answer(march(11, 19), span(11, 19));
  expect([held()?.ranges, held()?.byUser.get('ann')]).toEqual([[march(1, 30)], [span(1, 30)]]);
  sync.handle({ type: 'auth-ok' });
  expect([held()?.stale, held()?.byUser.size]).toEqual([true, 1]);
  answer(march(15, 20));
  expect(held()).toEqual({ ranges: [march(15, 20)], byUser: new Map(), stale: false });
});

test('an update changes only days that are held, and confirms its write in any case', () => {
  const update = (days: object, appliedNonce: string, ...spans: object[]) =>
    hear('work-location-update', { userId: 'ann', ...days, spans, appliedNonce });
  update(march(1, 2), 'n0', span(1, 2));
  expect(held()).toBeUndefined();
  answer(march(1, 28));
  update(march(25, 31), 'n1', span(25, 31));
  expect(held()?.byUser.get('ann')).toEqual([span(25, 28)]);
  for (let i = 2; i <= 16; i++) update(march(29, 30), `n${i}`);
  expect(sync.api.workLocationApplied.get('c')).toEqual(Array.from({ length: 16 }, (_, i) => `n${i + 1}`));
});

test('an office that is gone reads as any office', () => {
  const hq = { kind: 'office', officeId: 'hq' };
  const any = { kind: 'office' };
  answer(march(1, 9), { ...span(2, 2, hq), part: 'am' }, { ...span(2, 2, any), part: 'pm' });
  hear('work-patterns', { members: [{ userId: 'ann', days: [{ weekday: 1, part: 'day', location: hq }] }] });
  hear('work-offices', { offices: [] });
  expect(held()?.byUser.get('ann')).toEqual([span(2, 2, any)]);
  expect(sync.api.workPatterns.get('c')?.byUser.get('ann')).toEqual([
    { weekday: 1, part: 'day', location: any },
  ]);
});

test('a member who leaves takes their marks along, and a company that switches the feature off hides them', () => {
  answer(march(1, 9), span(1, 9));
  hear('work-pattern-update', { userId: 'ann', days: [], appliedNonce: 'n' });
  sync.handle({ type: 'community-member-delta', communityId: 'c', removedIds: ['ann'] });
  expect(held()?.byUser.size).toBe(0);
  sync.handle({ type: 'community-upsert', community: { id: 'c', workLocationsOff: true } });
  expect([held(), sync.api.workOffices.get('c')?.length]).toEqual([undefined, 1]);
  sync.handle({ type: 'community-list', communities: [] });
  expect([sync.api.workOffices.size, sync.api.workPatternApplied.size]).toEqual([0, 0]);
});
