import { beforeEach, expect, test } from 'vitest';
import { createFakeClock } from '../platform/doubles/clock';
import { createNonceWrite, NO_ANSWER, type NonceWrite } from './nonceWrite';

const clock = createFakeClock();
const claims = new Map<string, (error: string) => void>();
const failures: string[] = [];
let write: NonceWrite;
let drawn = 0;
beforeEach(() => {
  claims.clear();
  failures.length = 0;
  drawn = 0;
  write = createNonceWrite({
    gateway: {
      communities: {
        claimError(type, ref, handler) {
          claims.set(`${type}|${ref}`, handler);
          return () => claims.delete(`${type}|${ref}`);
        },
      },
    },
    clock,
    newNonce: () => `n${++drawn}`,
    onFailure: (error) => failures.push(error),
  });
});
const start = () => write.start('work-location-set', () => {});

test('a write ends once: confirmed, refused or unanswered', async () => {
  start();
  expect([write.confirm(undefined), write.confirm(['n0']), write.get().busy]).toEqual([false, false, true]);
  expect(write.confirm(['n0', 'n1'])).toBe(true);
  await clock.advance(20_000);
  expect([write.get(), claims.size]).toEqual([{ busy: false, error: null, done: 1 }, 0]);
  start();
  claims.get('work-location-set|n2')!('No.');
  expect(write.get()).toEqual({ busy: false, error: 'No.', done: 1 });
  start();
  await clock.advance(10_000);
  expect([write.get().error, write.confirm(['n3'])]).toEqual([NO_ANSWER, false]);
  expect(failures).toEqual(['No.', NO_ANSWER]);
});

test('a newer write gives up the one before', async () => {
  start();
  await clock.advance(6000);
  start();
  await clock.advance(6000);
  expect([write.get().busy, [...claims.keys()], write.confirm(['n1'])]).toEqual([
    true,
    ['work-location-set|n2'],
    false,
  ]);
  write.dispose();
  expect([write.get().busy, claims.size, failures]).toEqual([false, 0, []]);
});
