import { expect, test } from 'vitest';
import { isGoneFromWindow } from './loadedWindow';

test('a message is gone if the loaded messages cover its time, but don’t include it', () => {
  const at = (ts: number) => ({ id: `${ts}`, ts, fromUserId: 'ann', body: '' });
  const messages = [at(10), at(20), at(30)];
  const open = { messages, hasMore: true, hasMoreNewer: true };
  const whole = { messages, hasMore: false, hasMoreNewer: false };
  expect(isGoneFromWindow(at(15), open)).toBe(true);
  expect(isGoneFromWindow(at(20), open)).toBe(false);
  expect([5, 35].map((ts) => isGoneFromWindow(at(ts), open))).toEqual([false, false]);
  expect([5, 35].map((ts) => isGoneFromWindow(at(ts), whole))).toEqual([true, true]);
  expect(isGoneFromWindow(at(5), { ...whole, messages: [] })).toBe(false);
});
