import { expect, test, vi } from 'vitest';
import { orientationLock } from './orientation';

test('the page doesn’t go on to fill the screen when the person has left the picture before it did', async () => {
  const filled = vi.spyOn(document, 'fullscreenElement', 'get').mockReturnValue(null);
  vi.spyOn(document.documentElement, 'requestFullscreen').mockImplementation(async () => {
    await new Promise(requestAnimationFrame);
    filled.mockReturnValue(document.documentElement);
  });
  const leave = vi.spyOn(document, 'exitFullscreen').mockResolvedValue();
  Object.assign(screen.orientation, { lock: async () => {} });
  void orientationLock.lock('landscape');
  orientationLock.unlock();
  await expect.poll(() => leave.mock.calls.length).toBe(1);
});
