import { expect, test, vi } from 'vitest';
import { createFakeAppState } from '../../platform/doubles/appState';
import { createFakeClock } from '../../platform/doubles/clock';
import { callCamera, setCallCameraState } from './callCamera';
import { createNoticeBoard, NOTICE_MS } from './transientNotice';

test('a newer ordinary notice has its full time', async () => {
  const clock = createFakeClock(7);
  const board = createNoticeBoard(clock);
  board.showNotice('one');
  await clock.advance(4000);
  board.showNotice('two');
  await clock.advance(4999);
  expect(board.get()).toEqual({ notice: 'two', raisedAt: 4007 });
  await clock.advance(1);
  expect(board.get()).toEqual({ notice: null, raisedAt: 4007 });
});

test('priority notices gather and keep ordinary ones away', async () => {
  const clock = createFakeClock();
  const board = createNoticeBoard(clock);
  board.showNotice('one', { priority: true });
  await clock.advance(15_000);
  board.showNotice('two', { priority: true });
  board.showNotice('ordinary');
  await clock.advance(19_999);
  expect(board.get().notice).toBe('one\ntwo');
  board.showNotice('two', { priority: true });
  expect(board.get().notice).toBe('two');
  await clock.advance(20_000);
  expect(board.get().notice).toBe(null);
  board.showNotice('ordinary');
  expect(board.get().notice).toBe('ordinary');
  board.dispose();
  expect(clock.pending).toBe(0);
});

test('a notice that came while the person looked elsewhere has its time once they are back', async () => {
  const clock = createFakeClock();
  const appState = createFakeAppState('background');
  const board = createNoticeBoard(clock, NOTICE_MS, appState);
  board.showNotice('Missed call from Ben');
  await clock.advance(60_000);
  appState.become('active');
  await clock.advance(4999);
  expect(board.get().notice).toBe('Missed call from Ben');
  appState.become('background');
  await clock.advance(1);
  expect(board.get().notice).toBe(null);
});

test('the call camera keeps its record while nothing changes', () => {
  const heard = vi.fn();
  const off = callCamera.subscribe(heard);
  const before = callCamera.get();
  setCallCameraState({ inCall: false, cameraOn: false });
  expect(callCamera.get()).toBe(before);
  setCallCameraState({ inCall: true, cameraOn: false });
  expect(heard).toHaveBeenCalledTimes(1);
  off();
});
