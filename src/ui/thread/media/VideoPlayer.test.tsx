import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { callInFront } from '../../../state/stores/callInFront';
import { VideoPlayer } from './VideoPlayer';

test('a full-screen video makes room for a call', async () => {
  await userEvent.click(document.body);
  const onLeft = vi.fn();
  await render(
    <VideoPlayer takesScreen url="data:," label="Ice" from={0} onLeft={onLeft} onError={() => {}} />,
  );
  await expect.poll(() => document.fullscreenElement?.tagName).toBe('VIDEO');
  callInFront.set(true);
  await expect.poll(() => document.fullscreenElement).toBeNull();
  // On a busy machine, the browser may tell of both changes after the last one.
  await expect.poll(() => onLeft.mock.calls.length).toBeGreaterThan(0);
  callInFront.set(false);
});

test.each([
  ['beneath a call', true],
  ['with nothing over the app', false],
])('a video that has arrived %s waits to be played: %s', async (_, waits) => {
  callInFront.set(waits);
  const { container } = await render(
    <VideoPlayer url="data:," label="Ice" from={0} onLeft={() => {}} onError={() => {}} />,
  );
  expect(container.querySelector('video')?.paused).toBe(waits);
  callInFront.set(false);
});

test('a video of which only the sound can be played counts as one that can’t be played', async () => {
  const header = Uint32Array.of(
    ...[0x46464952, 44, 0x45564157, 0x20746d66, 16, 0x10001, 8000, 8000, 0x80001, 0x61746164, 8, 0, 0],
  );
  const url = URL.createObjectURL(new Blob([header], { type: 'audio/wav' }));
  const onError = vi.fn();
  await render(<VideoPlayer url={url} label="Ice" from={0} onLeft={() => {}} onError={onError} />);
  await expect.poll(() => onError.mock.calls.length).toBe(1);
});
