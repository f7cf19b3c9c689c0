import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createVoiceEngine } from './voiceEngine';

/** A second of a quiet tone, as plain samples. */
function tone(): Blob {
  const samples = 8000;
  const view = new DataView(new ArrayBuffer(44 + samples));
  const write = (at: number, text: string) =>
    Array.from(text, (char, i) => view.setUint8(at + i, char.charCodeAt(0)));
  write(0, 'RIFF');
  view.setUint32(4, 36 + samples, true);
  write(8, 'WAVEfmt ');
  view.setUint32(16, 16, true);
  view.setUint16(20, 1, true);
  view.setUint16(22, 1, true);
  view.setUint32(24, samples, true);
  view.setUint32(28, samples, true);
  view.setUint16(32, 1, true);
  view.setUint16(34, 8, true);
  write(36, 'data');
  view.setUint32(40, samples, true);
  for (let i = 0; i < samples; i++) view.setUint8(44 + i, 128 + 4 * Math.sin(i / 3));
  return new Blob([view.buffer], { type: 'audio/wav' });
}

test('a sound plays from the wanted position to its end, and a file that is no sound is reported', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Without a tap the browser lets nothing be heard.
  await userEvent.click(document.body);
  const engine = createVoiceEngine();
  const heard = { time: vi.fn(), ended: vi.fn(), error: vi.fn() };
  engine.setListener(heard);
  await engine.play(tone(), 0.7, 2);
  engine.pause();
  await engine.resume();
  await vi.waitFor(() => expect(heard.ended).toHaveBeenCalled());
  const [position, duration] = heard.time.mock.lastCall!;
  expect([duration, position >= 0.7]).toEqual([1, true]);
  await expect(engine.play(new Blob(['noise']), 0, 1)).rejects.toThrow();
  await vi.waitFor(() => expect(heard.error).toHaveBeenCalled());
  engine.stop();
});
