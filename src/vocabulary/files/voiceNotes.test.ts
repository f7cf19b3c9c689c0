import { expect, test } from 'vitest';
import {
  dbToLevel,
  decodeWaveform,
  knownPlaybackRate,
  nextPlaybackRate,
  resampleWaveform,
  waveformFromLevels,
} from './voiceNotes';

test('a waveform keeps the loudest of many levels, and fills in between few', () => {
  expect(resampleWaveform([0.1, 0.9, 0.3, 0.2], 2)).toEqual([0.9, 0.3]);
  expect(resampleWaveform([0, 1], 3)).toEqual([0, 0.5, 1]);
  expect([resampleWaveform([], 4), resampleWaveform([0.4], 2)]).toEqual([[], [0.4, 0.4]]);
});

test('a waveform is drawn as loud as it can be, unless it is silence', () => {
  expect(waveformFromLevels([0.5, 0.25, Number.NaN], 3)).toBe('_gA');
  expect(waveformFromLevels([0.016, 0], 2)).toBe('BA');
  expect(waveformFromLevels([])).toBeUndefined();
  const levels = decodeWaveform(`A_${'g'.repeat(14)}`)!;
  expect([levels[0], levels[1], levels.length]).toEqual([0.06, 1, 16]);
  for (const odd of ['A'.repeat(15), 'A'.repeat(129), `${'A'.repeat(15)}+`, 7]) {
    expect(decodeWaveform(odd)).toBeNull();
  }
});

test('levels and speeds stay in their bounds', () => {
  expect([dbToLevel(-20), dbToLevel(6), dbToLevel(Number.NEGATIVE_INFINITY)]).toEqual([0.1, 1, 0]);
  expect([1, 1.5, 2, 3].map(nextPlaybackRate)).toEqual([1.5, 2, 1, 1]);
  expect([1.5, 1.25].map(knownPlaybackRate)).toEqual([1.5, 1]);
});
