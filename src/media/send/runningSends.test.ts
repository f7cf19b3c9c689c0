import { expect, test, vi } from 'vitest';
import { RunningSends } from './runningSends';

const preview = { items: [], caption: 'Look', startedAt: 0 };

test('a conversation sends one message with media at a time, and shows each whole percent', () => {
  const sends = new RunningSends();
  const send = sends.begin('ann', preview)!;
  expect(sends.begin('ann', preview)).toBeNull();

  const listener = vi.fn();
  sends.byKey.subscribe(listener);
  for (const fraction of [0.004, 0.009, 0.01, 0.019, 7]) send.report(fraction);
  expect(listener).toHaveBeenCalledTimes(2);
  expect(sends.byKey.get().get('ann')?.progress).toBe(1);

  sends.stop('ann');
  expect(send.signal.aborted).toBe(true);
  expect(sends.byKey.get().get('ann')?.stopping).toBe(true);
  send.end();
  expect([sends.byKey.get().size, sends.isBusy()]).toEqual([0, false]);
});

test('a change of account ends everything, and late results don’t touch the next account’s sends', () => {
  const sends = new RunningSends();
  const old = sends.begin('ann', preview)!;
  const avatar = sends.track();
  const picks = sends.prepare('ann', []);
  sends.endAll();
  expect([old, avatar, picks].map(({ signal }) => signal.aborted)).toEqual([true, true, true]);
  expect([sends.isBusy(), sends.preparing.get().size]).toEqual([false, 0]);

  const next = sends.begin('ann', preview)!;
  const nextPicks = sends.prepare('ann', []);
  picks.end();
  expect(sends.preparing.get().size).toBe(1);
  nextPicks.end();
  old.report(0.5);
  old.end();
  avatar.end();
  expect(next.signal.aborted).toBe(false);
  expect(sends.byKey.get().get('ann')?.progress).toBe(0);
});
