import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { cameraThatSees } from '../../platform/doubles/cameraThatSees';
import { log } from '../../platform/log';
import { permissions } from '../../platform/permissions';
import { setCallCameraState } from '../../state/stores/callCamera';
import { callInFront } from '../../state/stores/callInFront';
import { QrScanner } from './QrScanner';

afterEach(() => vi.restoreAllMocks());

test('reports the first code once, but not while busy, and releases the camera', async () => {
  const stream = cameraThatSees('rozerivu-login:42');
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValue(stream);
  const onScanned = vi.fn();
  const scanner = (busy: boolean) => <QrScanner onScanned={onScanned} onCancel={() => {}} busy={busy} />;
  const screen = await render(scanner(true));
  await expect.element(screen.getByText('Cancel')).toBeVisible();
  await new Promise((done) => setTimeout(done, 1000));
  expect(onScanned).not.toHaveBeenCalled();
  await screen.rerender(scanner(false));
  await expect.poll(() => onScanned.mock.calls).toEqual([['rozerivu-login:42']]);
  await new Promise((done) => setTimeout(done, 500));
  expect(onScanned).toHaveBeenCalledTimes(1);
  await screen.unmount();
  expect(stream.getVideoTracks()[0]!.readyState).toBe('ended');
});

test("doesn't use the camera beneath a call, or while the call uses it", async () => {
  const streams: MediaStream[] = [];
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(async () => {
    streams.push(cameraThatSees('rozerivu-login:42'));
    return streams.at(-1)!;
  });
  const states = () => streams.map((stream) => stream.getVideoTracks()[0]!.readyState);
  await render(<QrScanner busy onScanned={() => {}} onCancel={() => {}} />);
  await expect.poll(states).toEqual(['live']);
  callInFront.set(true);
  await expect.poll(states).toEqual(['ended']);
  setCallCameraState({ inCall: true, cameraOn: true });
  callInFront.set(false);
  await expect.element(page.getByText('Your camera is in use by the call')).toBeVisible();
  expect(states()).toEqual(['ended']);
  setCallCameraState({ inCall: true, cameraOn: false });
  await expect.poll(states).toEqual(['ended', 'live']);
});

test.each([
  ['askable', 'Allow camera'],
  ['blocked', /Camera access is off/],
] as const)('says what to do if the camera is %s', async (standing, shown) => {
  vi.spyOn(permissions, 'follow').mockImplementation((_, listener) => {
    listener(standing);
    return () => {};
  });
  const onCancel = vi.fn();
  const screen = await render(<QrScanner onScanned={() => {}} onCancel={onCancel} busy={false} />);
  await expect.element(screen.getByText(shown)).toBeVisible();
  await screen.getByText('Back to sign in').click();
  expect(onCancel).toHaveBeenCalledTimes(1);
});

test.each([
  ['NotFoundError', 'No camera found'],
  ['NotReadableError', 'The camera is in use'],
])('a camera that fails with %s is explained and can be tried again', async (name, title) => {
  vi.spyOn(log, 'warn').mockImplementation(() => {});
  const open = vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockRejectedValue(new DOMException('', name));
  const screen = await render(<QrScanner onScanned={() => {}} onCancel={() => {}} busy={false} />);
  await expect.element(screen.getByText(title)).toBeVisible();
  open.mockResolvedValue(cameraThatSees('nothing'));
  await screen.getByRole('button', { name: 'Try again' }).click();
  await expect.element(screen.getByText('Scan the code on your desktop')).toBeVisible();
});
