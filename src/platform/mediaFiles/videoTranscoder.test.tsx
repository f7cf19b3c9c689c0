import { expect, test, vi } from 'vitest';
import { openCamera } from '../capture/camera';
import { videos } from './videos';
import { shrinkVideo } from './videoTranscoder';

test('a video is made smaller, and plays on', async () => {
  const camera = await openCamera('back');
  const onTime = vi.fn();
  const recording = await camera.record({ sound: true, maxBytes: 64_000_000, onProgress: onTime });
  await expect.poll(() => onTime.mock.lastCall?.[0] ?? 0).toBeGreaterThan(1500);
  recording.stop();
  const video = await recording.video;
  camera.close();

  const small = await shrinkVideo!({ video, bitsPerSecond: 100_000, size: { w: 320, h: 180 } });
  expect(small.size).toBeLessThan(video.size);
  const facts = await videos.look(small);
  expect(facts).toMatchObject({ w: 320, h: 180 });
  expect(facts.durationMs).toBeGreaterThan(1000);

  await expect(shrinkVideo!({ video: new Blob(['hello']), bitsPerSecond: 100_000 })).rejects.toThrow();
});
