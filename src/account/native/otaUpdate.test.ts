import { beforeEach, expect, test, vi } from 'vitest';
import { createFakeAppState } from '../../platform/doubles/appState';
import { createFakeClock } from '../../platform/doubles/clock';
import { createListeners } from '../../platform/listeners';
import { log } from '../../platform/log';
import type { OverTheAir } from '../../platform/native/ota';
import { type OtaUpdateOptions, OtaUpdater } from './otaUpdate';

beforeEach(() => {
  vi.spyOn(log, 'warn').mockImplementation(() => {});
});

function setUp({ signed = true, found = true } = {}) {
  const clock = createFakeClock();
  const appState = createFakeAppState();
  const changed = createListeners<void>();
  let pending = false;
  const ota = {
    enabled: true,
    signed,
    embedded: true,
    updateId: null,
    createdAt: null,
    runtimeVersion: '1',
    pending: () => pending,
    onPendingChange: changed.add,
    check: vi.fn(async () => found),
    async fetch() {
      pending = true;
      changed.call();
    },
    reload: vi.fn(async () => {}),
  } satisfies OverTheAir;
  const updater = new OtaUpdater({ ota, appState, clock });
  const options = { safeToApply: true, applyWhileOpen: true, decide: vi.fn(() => 'reload' as const) };
  const configure = (patch: Partial<OtaUpdateOptions> = {}) => updater.configure({ ...options, ...patch });
  const stop = updater.start();
  return { clock, appState, ota, configure, stop };
}

test('an update takes effect at once when nothing would be lost', async () => {
  const { clock, ota, configure } = setUp();
  configure();
  await clock.advance(1);
  expect(ota.reload).toHaveBeenCalledOnce();
  await clock.advance(60_000);
  expect(ota.reload).toHaveBeenCalledOnce();
});

test('an update waits for work in progress, for a safe screen, and for the person’s leave', async () => {
  const { clock, ota, configure, stop } = setUp();
  configure({ applyWhileOpen: false });
  await clock.advance(10_000);
  let decision: 'wait' | 'reload' = 'wait';
  const decide = vi.fn(() => decision);
  configure({ decide });
  await clock.advance(10_000);
  expect(decide).toHaveBeenCalledTimes(3);
  configure({ decide, safeToApply: false });
  decision = 'reload';
  await clock.advance(10_000);
  expect(ota.reload).not.toHaveBeenCalled();
  configure({ decide });
  await clock.advance(0);
  expect(ota.reload).toHaveBeenCalledOnce();
  stop();
  expect(clock.pending).toBe(0);
});

test('coming back to the app gives the person a moment first, and tries a failed reload again', async () => {
  const { clock, appState, ota, configure } = setUp();
  ota.reload.mockRejectedValue(new Error('broken'));
  configure();
  await clock.advance(10_000);
  expect(ota.reload).toHaveBeenCalledTimes(1);
  appState.become('background');
  appState.become('active');
  await clock.advance(1999);
  expect(ota.reload).toHaveBeenCalledTimes(1);
  await clock.advance(1);
  expect(ota.reload).toHaveBeenCalledTimes(2);
});

test('the app looks for updates at the start and on coming back, once a minute at most', async () => {
  const { clock, appState, ota } = setUp({ found: false });
  await clock.advance(59_999);
  appState.become('active');
  expect(ota.check).toHaveBeenCalledTimes(1);
  await clock.advance(1);
  appState.become('active');
  expect(ota.check).toHaveBeenCalledTimes(2);
});

test('a build that can’t check signatures takes no updates', async () => {
  const { clock, appState, ota, configure } = setUp({ signed: false });
  configure();
  appState.become('active');
  await clock.advance(60_000);
  expect(ota.check).not.toHaveBeenCalled();
});
