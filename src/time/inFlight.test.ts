import { beforeEach, expect, test, vi } from 'vitest';
import { SEND_ONCE_ONLINE } from '../vocabulary/chat/pendingRows';
import { askedLeave } from './doubles/requests';
import { createTimeDesk, type TimeDesk } from './doubles/timeDesk';
import { createInFlight, type InFlight, NO_ANSWER } from './inFlight';
import { createTimePresses } from './requestPresses';

let desk: TimeDesk;
let flight: InFlight;
const onLanded = vi.fn();
const hold = (state: string) =>
  desk.take('leave-requests', { scope: 'mine', requests: [askedLeave({ state }), askedLeave({ id: 'l2' })] });
const press = () =>
  flight.press({ ...createTimePresses(desk.gateway, 'c').cancelLeave('l1', true), onLanded });
const asked = () => desk.sent().map(({ type, requestId }) => [type, requestId]);

beforeEach(() => {
  onLanded.mockClear();
  desk = createTimeDesk();
  flight = createInFlight(desk.gateway, desk.clock);
  hold('approved');
});

test('a press ends when its change shows up, or when exactly its record is refused', () => {
  press();
  expect(asked()).toEqual([['leave-request-cancel', 'l1']]);
  desk.refuse('leave-request-cancel', 'Not yours.', 'l2');
  hold('approved');
  expect(flight.get().busy).toBe(true);
  desk.refuse('leave-request-cancel', 'Too late.', 'l1');
  expect(flight.get()).toEqual({ busy: false, error: 'Too late.', done: 0 });
  press();
  hold('cancelled');
  expect(flight.get()).toEqual({ busy: false, error: null, done: 1 });
  expect([onLanded.mock.calls.length, desk.clock.pending, desk.told()]).toEqual([1, 0, []]);
});

test('a sick report that was withdrawn elsewhere has ended', () => {
  const list = (reports: object[]) => desk.take('sick-reports', { scope: 'mine', reports });
  list([{ id: 's1', userId: 'me', fromDay: '2026-03-02' }]);
  flight.press(createTimePresses(desk.gateway, 'c').endSickness('s1', '2026-03-04'));
  list([]);
  expect(flight.get()).toEqual({ busy: false, error: null, done: 1 });
});

test('a press without an answer shows an error, and a late answer still counts', async () => {
  press();
  await desk.clock.advance(10_000);
  expect(flight.get()).toEqual({ busy: false, error: NO_ANSWER, done: 0 });
  hold('cancelled');
  expect(flight.get()).toEqual({ busy: false, error: null, done: 1 });
  press();
  await desk.clock.advance(10_000);
  desk.refuse('leave-request-cancel', 'Too late.', 'l1');
  expect([flight.get().error, desk.told()]).toEqual(['Too late.', []]);
});

test('without a connection nothing is sent, and the person hears why', () => {
  desk.set({ authed: false });
  press();
  expect([asked(), flight.get().busy, desk.told()]).toEqual([[], false, [SEND_ONCE_ONLINE]]);
});

test.each([
  ['lands', () => hold('cancelled'), []],
  ['is refused', () => desk.refuse('leave-request-cancel', 'Too late.', 'l1'), ['Too late.']],
  ['is lost', () => {}, [NO_ANSWER]],
])('a press that %s after its screen was left is told only if it failed', async (_, answer, told) => {
  const hide = flight.show();
  press();
  hide();
  answer();
  await desk.clock.advance(10_000);
  expect([desk.told(), onLanded.mock.calls.length, desk.clock.pending]).toEqual([told, 0, 0]);
});
