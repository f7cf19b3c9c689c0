import { expect, test, vi } from 'vitest';
import { createFakeAppState } from '../../platform/doubles/appState';
import { createFakeClock } from '../../platform/doubles/clock';
import { createListeners } from '../../platform/listeners';
import type { Keyguard } from '../../platform/native/keyguard';
import { createKeyguardBridge } from '../../state/stores/keyguardBridge';
import { createKeyguardGate } from './keyguardGate';

function setUp(phone: { locked: boolean; ringing?: boolean; canFloat?: boolean } | null) {
  const clock = createFakeClock();
  const appState = createFakeAppState();
  const changed = createListeners<boolean>();
  const done: string[] = [];
  const keyguard: Keyguard | null = phone && {
    isLocked: () => phone.locked,
    onChange: changed.add,
    moveToBack: (clear) => done.push(`to back, clear ${clear}`),
    ...(phone.canFloat !== false && {
      setShowWhenLocked: (show: boolean) => void done.push(show ? 'float' : 'sink'),
    }),
  };
  const isRinging = () => phone?.ringing ?? false;
  const gate = createKeyguardGate({ keyguard: createKeyguardBridge(keyguard), appState, clock, isRinging });
  const stop = gate.start();
  /** Returns what was done since it was last asked. */
  const since = () => done.splice(0);
  return { clock, appState, changed, gate, stop, since };
}

test('after a call on a locked phone the lock screen comes back, once the app is in front', async () => {
  const { clock, appState, gate, stop, since } = setUp({ locked: true });
  await clock.advance(300);
  gate.setBusy(true);
  await clock.advance(10_000);
  expect(since()).toEqual(['float']);
  appState.become('background');
  gate.setBusy(false);
  await clock.advance(10_000);
  since();
  appState.become('active');
  await clock.advance(599);
  expect(since()).toEqual([]);
  await clock.advance(1);
  expect(since()).toEqual(['sink']);
  stop();
  expect(clock.pending).toBe(0);
});

test('a phone that cannot put the app behind the lock screen moves it to the back, but not while its ringer rings', async () => {
  const phone = { locked: true, ringing: true, canFloat: false };
  const { clock, appState, since } = setUp(phone);
  await clock.advance(600);
  expect(since()).toEqual([]);
  phone.ringing = false;
  appState.become('background');
  appState.become('active');
  await clock.advance(600);
  expect(since()).toEqual(['to back, clear true']);
});

test('an unlocking is noticed, even when the phone reports it too early', async () => {
  const phone = { locked: true };
  const { clock, changed, gate, since } = setUp(phone);
  gate.setBusy(true);
  await clock.advance(10_000);
  const told = vi.fn();
  gate.locked.subscribe(told);
  changed.call(false);
  expect(gate.locked.get()).toBe(true);
  phone.locked = false;
  await clock.advance(250);
  expect([gate.locked.get(), told.mock.calls.length, clock.pending]).toEqual([false, 1, 0]);
  since();
  gate.setBusy(false);
  expect(since()).toEqual(['sink']);
});

test('without a keyguard the phone is never locked', async () => {
  const { clock, gate } = setUp(null);
  gate.setBusy(true);
  gate.setBusy(false);
  await clock.advance(10_000);
  expect(gate.locked.get()).toBe(false);
});
