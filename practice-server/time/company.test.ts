import { afterEach, beforeEach, expect, test } from 'vitest';
import { timeFrames } from '../../src/time/frames';
import { parseDayBlocks } from '../../src/time/hours/blockReaders';
import { workLocationFrames } from '../../src/time/places/workLocationFrames';
import { DAY_MS, shiftDay } from '../../src/vocabulary/dates/calendar';
import { type CommunityRecord, communitiesIn } from '../communities/communityRecords';
import { type Practice, startPractice } from '../practiceDevice';
import { timeOf } from './companyTime';

const frames = { ...timeFrames, ...workLocationFrames };

const today = '2026-11-04';
/** No holiday, and nobody is away. */
const monday = '2026-11-23';

let practice: Practice;
let company: CommunityRecord;
let people: Record<'ben' | 'ada' | 'cleo', Awaited<ReturnType<Practice['join']>>>;
beforeEach(async () => {
  practice = await startPractice({ startsAt: Date.parse(`${today}T10:00:00Z`) });
  company = [...communitiesIn(practice.world).values()].find((c) => c.kind === 'company')!;
  const [ben, ada, cleo] = [
    await practice.join('ben'),
    await practice.join('ada'),
    await practice.join('cleo'),
  ];
  people = { ben, ada, cleo };
});
afterEach(() => practice.end());

const here = (fields: object = {}) => ({ communityId: company.id, ...fields });
const scoped = (scope: string) => (frame: { scope: string }) => frame.scope === scope;
const ask = (fields: object = {}) =>
  people.ben.send(
    'leave-request',
    here({ typeId: 'holiday', fromDay: monday, toDay: shiftDay(monday, 1), ...fields }),
  );
const mine = async () => (await people.ben.next('leave-requests', scoped('mine'))).requests[0];
const refusal = async (name: keyof typeof people) => {
  const { error, ref } = await people[name].next('community-error');
  return [error, ref];
};
const balance = async () => {
  const leaveYear = monday.slice(0, 4);
  people.ben.send('leave-balance-req', here({ userId: people.ben.id, leaveYear }));
  return (await people.ben.next('leave-balance', (f) => f.leaveYear === leaveYear)).remainingMinutes;
};

test('leave is asked for, decided once, taken from the balance and given back', async () => {
  const { ben, ada, cleo } = people;
  const before = await balance();
  ask();
  const request = await mine();
  expect(request).toMatchObject({ state: 'pending', minutes: 960, requestedBy: ben.id });
  expect(request.deciderIds.sort()).toEqual([ada.id, cleo.id].sort());
  const { requests } = await ada.next('leave-requests', scoped('pending'));
  expect(requests[0].balanceAfter[0].remainingMinutes).toBe(before - 960);
  expect((await ada.next('time-notice')).item).toMatchObject({
    id: request.id,
    kind: 'leave',
    userId: ben.id,
  });

  const decision = here({ requestId: request.id, approve: true });
  ada.send('leave-request-decide', decision);
  expect(await ben.next('time-notice')).toMatchObject({
    kind: 'decided',
    outcome: 'approved',
    byUserId: ada.id,
  });
  expect((await cleo.next('team-absence-update')).spans).toEqual([
    { fromDay: monday, toDay: shiftDay(monday, 1) },
  ]);
  cleo.send('leave-request-decide', { ...decision, approve: false });
  expect(await refusal('cleo')).toEqual([
    'This request has already been approved and cannot be declined.',
    request.id,
  ]);
  expect(await balance()).toBe(before - 960);

  ask({ toDay: monday });
  expect(await refusal('ben')).toEqual([`You already have approved leave on ${monday}.`, undefined]);
  ben.send('leave-request-cancel', here({ requestId: request.id }));
  expect((await refusal('ben'))[1]).toBe(request.id);
  const cancel = () => ben.send('leave-request-cancel', here({ requestId: request.id, approved: true }));
  cancel();
  expect((await ada.next('time-notice')).kind).toBe('cancelled');
  cancel();
  expect((await refusal('ben'))[0]).toBe('This request has been cancelled and cannot be cancelled.');
  expect(await balance()).toBe(before);
});

test('nobody decides on their own leave, nor on that of their seniors', async () => {
  people.ada.send('leave-request', here({ typeId: 'holiday', fromDay: monday, toDay: monday }));
  const { requests } = await people.ada.next('leave-requests', scoped('mine'));
  expect(requests[0].deciderIds).toEqual([people.cleo.id]);
  for (const name of ['ada', 'ben'] as const) {
    people[name].send('leave-request-decide', here({ requestId: requests[0].id, approve: true }));
    expect((await refusal(name))[0]).toBe("You don't have the right to do that.");
  }
});

test('the leave of the owner, whom nobody stands above, is granted at once', async () => {
  const { ben, cleo } = people;
  cleo.send('leave-request', here({ typeId: 'holiday', fromDay: monday, toDay: monday }));
  const { requests } = await cleo.next('leave-requests', scoped('mine'));
  expect(requests[0]).toMatchObject({ state: 'approved', decidedBy: cleo.id });
  expect((await ben.next('team-absence-update')).userId).toBe(cleo.id);
  cleo.send('leave-request-cancel', here({ requestId: requests[0].id, approved: true }));
  await cleo.next('leave-requests', ({ requests: [own] }) => own.state === 'cancelled');
  expect((await cleo.settle()).map(({ type }) => type)).not.toContain('time-notice');
});

test('leave of a year that is over also changes what was carried out of it', async () => {
  const { ben, ada } = people;
  const leaveYear = '2027';
  ask({ fromDay: '2026-12-31', toDay: '2026-12-31' });
  const { id } = await mine();
  practice.pass(Date.parse('2027-01-05') - Date.parse(today));
  await ben.settle();
  const left = async () => {
    ben.send('leave-balance-req', here({ userId: ben.id, leaveYear }));
    return (await ben.next('leave-balance')).remainingMinutes;
  };
  const before = await left();
  ada.send('leave-request-decide', here({ requestId: id, approve: true }));
  await mine();
  expect(await left()).toBe(before - 480);
});

test('approvers are reminded of a waiting request, which goes to the owner while all others are away', async () => {
  const { ada, cleo } = people;
  ask();
  await ada.next('time-notice');
  practice.pass(7 * DAY_MS);
  expect(await ada.next('time-notice')).toMatchObject({ kind: 'nudge', ageDays: 7 });
  ada.send('sick-report', here({ fromDay: shiftDay(today, 7) }));
  await ada.next('sick-reports');
  ask({ fromDay: shiftDay(monday, 2), toDay: shiftDay(monday, 2) });
  expect((await cleo.next('time-notice', ({ kind }) => kind === 'escalated')).item.userId).toBe(
    people.ben.id,
  );
});

test('hours are moved by an approval, unless they changed meanwhile', async () => {
  const { ben, ada } = people;
  const tuesday = shiftDay(monday, 1);
  const blocks = (start: number, minutes: number) => [{ startMinute: start, minutes }];
  const changes = [
    { dayKey: tuesday, blocks: blocks(540, 540) },
    { dayKey: monday, blocks: blocks(540, 420) },
  ];
  ben.send('schedule-deviation-set', here({ userId: ben.id, changes }));
  expect(await refusal('ben')).toEqual(['That change needs an approval. Ask for it.', ben.id]);
  ben.send('schedule-change-request', here({ changes: changes.slice(1) }));
  expect((await refusal('ben'))[0]).toMatch('This leaves 1h unplaced.');
  for (let i = 0; i < 2; i++) ben.send('schedule-change-request', here({ changes }));
  const pending = await ada.next(
    'schedule-requests',
    (f) => f.scope === 'pending' && f.requests.length === 2,
  );
  const [second, first] = pending.requests;
  ada.send('schedule-change-decide', here({ requestId: first.id, approve: true }));
  await ben.next('time-notice');
  ben.send('schedule-deviation-list-req', here({ userId: ben.id, fromDay: monday, toDay: tuesday }));
  const { deviations } = await ben.next('schedule-deviations');
  expect([deviations.length, parseDayBlocks(deviations[0].blocks)]).toEqual([2, blocks(540, 420)]);
  ada.send('schedule-change-decide', here({ requestId: second.id, approve: true }));
  expect(await refusal('ada')).toEqual([expect.stringMatching('have changed since they asked'), second.id]);
});

test('a waiting leave request is priced again when an approval moves hours', async () => {
  const { ben, ada } = people;
  const changes = [
    { dayKey: monday, blocks: [{ startMinute: 540, minutes: 420 }] },
    { dayKey: shiftDay(monday, 1), blocks: [{ startMinute: 540, minutes: 540 }] },
  ];
  ask({ toDay: monday });
  expect((await mine()).minutes).toBe(480);
  ben.send('schedule-change-request', here({ changes }));
  const { requests } = await ada.next('schedule-requests', ({ requests: [first] }) => first !== undefined);
  ada.send('schedule-change-decide', here({ requestId: requests[0].id, approve: true }));
  const isNew = ({ requests: [request] }: { requests: { minutes: number }[] }) => request?.minutes === 420;
  const [seen] = (await ada.next('leave-requests', isNew)).requests;
  expect((await ben.next('leave-requests', isNew)).requests[0].state).toBe('pending');
  expect(seen.balanceAfter[0].remainingMinutes).toBe((await balance()) - 420);
});

test('hours aren’t moved onto a day that has become leave, or its hours would be lost', async () => {
  const { ben, ada } = people;
  const changes = [
    { dayKey: monday, blocks: [{ startMinute: 540, minutes: 420 }] },
    { dayKey: shiftDay(monday, 1), blocks: [{ startMinute: 540, minutes: 540 }] },
  ];
  ben.send('schedule-change-request', here({ changes }));
  const { requests } = await ada.next('schedule-requests', scoped('pending'));
  ask({ fromDay: shiftDay(monday, 1) });
  ada.send('leave-request-decide', here({ requestId: (await mine()).id, approve: true }));
  await ben.next('time-notice');
  const decide = (approve: boolean) =>
    ada.send('schedule-change-decide', here({ requestId: requests[0].id, approve }));
  decide(true);
  expect((await refusal('ada'))[0]).toMatch(`${shiftDay(monday, 1)} is covered by approved leave.`);
  decide(false);
  expect((await ben.next('time-notice')).outcome).toBe('declined');
});

test('somebody who is flexible moves hours within a day at once', async () => {
  const { ada } = people;
  const changes = [{ dayKey: monday, blocks: [{ startMinute: 480, minutes: 480 }] }];
  ada.send('schedule-deviation-set', here({ userId: ada.id, changes }));
  expect((await ada.next('schedule-deviations')).deviations).toHaveLength(1);
  ada.send('schedule-deviation-set', here({ userId: ada.id, changes: [{ dayKey: monday, blocks: null }] }));
  expect((await ada.next('schedule-deviations')).deviations).toEqual([]);
});

test('sickness on a day of leave gives its hours back', async () => {
  const { ben, ada } = people;
  ask({ toDay: monday });
  ada.send('leave-request-decide', here({ requestId: (await mine()).id, approve: true }));
  await ben.next('time-notice');
  const days = Math.round((Date.parse(monday) - Date.parse(today)) / DAY_MS);
  practice.pass(days * DAY_MS);
  const during = await balance();
  ben.send('sick-report', here({ fromDay: monday }));
  const { reports } = await ben.next('sick-reports');
  await ada.next('time-notice', (notice) => notice.kind === 'absence');
  expect(await balance()).toBe(during + 480);
  ben.send('sick-report', here({ fromDay: monday }));
  expect((await refusal('ben'))[0]).toMatch('There is already an open sick report');
  // Back on the first day: it was never a sickness.
  ben.send('sick-recovered', here({ reportId: reports[0].id, recoveredDay: monday }));
  await ben.next('sick-reports');
  expect(await balance()).toBe(during);
});

test('leave that is undone keeps what sickness had given back', async () => {
  const { ben, ada, cleo } = people;
  ask();
  const requestId = (await mine()).id;
  ada.send('leave-request-decide', here({ requestId, approve: true }));
  await ben.next('time-notice');
  practice.pass(Math.round((Date.parse(monday) - Date.parse(today)) / DAY_MS) * DAY_MS);
  ben.send('sick-report', here({ fromDay: monday }));
  await ben.next('sick-reports');
  cleo.send('leave-request-reverse', here({ requestId }));
  const isUndone = ({ requests }: { requests: { state: string }[] }) => requests[0]?.state === 'reversed';
  const { requests } = await ben.next('leave-requests', isUndone);
  expect(requests[0].sickRefunded).toEqual([{ dayKey: monday, minutes: 480 }]);
});

test('everybody sees where a colleague works, and the writer gets a confirmation', async () => {
  const { ben, cleo } = people;
  company.companyPolicy = { workLimit: { maxRemoteDays: 1, officeWeekdays: [], block: true } };
  const home = { part: 'day', location: { kind: 'home' } };
  const mark = (fields: object) =>
    ben.send('work-location-set', here({ ...home, nonce: 'n1', fromDay: monday, toDay: monday, ...fields }));
  mark({});
  const update = await cleo.next('work-location-update');
  expect(update).toMatchObject({
    userId: ben.id,
    appliedNonce: 'n1',
    spans: [{ fromDay: monday, toDay: monday, ...home }],
  });
  mark({ toDay: shiftDay(monday, 1) });
  expect(await refusal('ben')).toEqual([expect.stringMatching('2 remote days'), 'n1']);
  mark({ fromDay: shiftDay(today, -9), toDay: today });
  expect((await refusal('ben'))[0]).toMatch('last week');
  cleo.send('work-patterns-req', here());
  expect((await cleo.next('work-patterns')).members[0].userId).toBe(cleo.id);
});

test('nobody can read where people work once the company has switched that off', async () => {
  const { ben, cleo } = people;
  const mark = async (part: string, location: object | null) => {
    ben.send('work-location-set', here({ part, location, nonce: 'n', fromDay: monday, toDay: monday }));
    return (await cleo.next('work-location-update')).spans;
  };
  expect(await mark('day', { kind: 'home' })).toHaveLength(1);
  company.companyPolicy = { workLocationsOff: true };
  // The afternoon stays marked.
  expect(await mark('am', null)).toEqual([]);
  for (const type of ['work-locations-req', 'work-patterns-req']) {
    cleo.send(type, here({ fromDay: monday, toDay: monday }));
  }
  expect((await cleo.settle()).filter(({ type }) => /^work-/.test(type))).toEqual([]);
});

test('the app reads all that the company says, and drops nothing of it', async () => {
  const { ada } = people;
  const [fromDay, toDay] = [today, shiftDay(today, 40)];
  ask({ span: { startMinute: 540, endMinute: 600 }, toDay: monday });
  await ada.next('time-notice');
  const asked: [type: string, fields: object, answer: keyof typeof frames][] = [
    ['leave-types-req', {}, 'leave-types'],
    ['leave-balance-req', { userId: ada.id, leaveYear: monday.slice(0, 4) }, 'leave-balance'],
    ['leave-request-list-req', { scope: 'pending' }, 'leave-requests'],
    ['member-schedule-list-req', { userId: ada.id }, 'member-schedules'],
    ['schedule-deviation-list-req', { userId: ada.id, fromDay, toDay }, 'schedule-deviations'],
    ['schedule-request-list-req', { scope: 'mine' }, 'schedule-requests'],
    ['working-rules-req', {}, 'working-rules'],
    ['holiday-calendars-req', {}, 'holiday-calendars'],
    ['sick-reports-req', { scope: 'open' }, 'sick-reports'],
    ['team-absences-req', { fromDay, toDay }, 'team-absences'],
    ['work-locations-req', { fromDay, toDay }, 'work-locations'],
    ['work-patterns-req', {}, 'work-patterns'],
  ];
  for (const [type, fields, answer] of asked) {
    ada.send(type, here(fields));
    const frame = await ada.next(answer);
    expect(frames[answer](frame), answer).toEqual(frame);
  }
});

test('a social community has no working time', async () => {
  const club = [...communitiesIn(practice.world).values()].find((c) => c.kind === 'social')!;
  people.ben.send('leave-request', { communityId: club.id });
  expect((await refusal('ben'))[0]).toBe("You don't have the right to do that.");
  expect([timeOf(club).leaveRequests, people.ben.features.leaveSpans]).toEqual([[], true]);
});
