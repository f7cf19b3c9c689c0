import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { callInFront } from '../../../state/stores/callInFront';
import { VideoPlayer } from './VideoPlayer';

test('a video that fills the screen gives it back to a call', async () => {
  await userEvent.click(document.body);
  const onLeft = vi.fn();
  await render(
    <VideoPlayer takesScreen url="data:," label="Ice" from={0} onLeft={onLeft} onError={() => {}} />,
  );
  await expect.poll(() => document.fullscreenElement?.tagName).toBe('VIDEO');
  callInFront.set(true);
  await expect.poll(() => document.fullscreenElement).toBeNull();
  await expect.poll(() => onLeft.mock.calls.length).toBe(1);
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
