import { expect, test, vi } from 'vitest';
import { callAudio } from './callAudio';

test('a melody plays until it is stopped, once at a time, and holds nothing afterwards', async () => {
  const opened: AudioContext[] = [];
  vi.stubGlobal(
    'AudioContext',
    class extends AudioContext {
      constructor() {
        super();
        opened.push(this);
      }
    },
  );
  callAudio.startRinging();
  callAudio.startRinging();
  callAudio.startRingback();
  expect(opened.map(({ state }) => state === 'closed')).toEqual([false, false]);
  callAudio.stopRinging();
  callAudio.stopRingback();
  callAudio.stopRinging();
  await vi.waitFor(() => expect(opened.map(({ state }) => state)).toEqual(['closed', 'closed']));
  vi.unstubAllGlobals();
});
