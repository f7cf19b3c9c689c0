// Damaged copies of sound bytes, the same in every run: what a reader must survive.
import { concat } from '../bytes';

/** A small generator of repeatable chance (mulberry32). */
export function chance(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let word = Math.imul(state ^ (state >>> 15), 1 | state);
    word = (word + Math.imul(word ^ (word >>> 7), 61 | word)) ^ word;
    return ((word ^ (word >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** Every truncation, a byte too many, and `count` copies with one to three bytes changed. */
export function* damaged(sound: Uint8Array, count: number, seed = 1): Generator<Uint8Array<ArrayBuffer>> {
  for (let length = 0; length < sound.length; length++) yield sound.slice(0, length);
  yield concat(sound, Uint8Array.of(0));
  const next = chance(seed);
  for (let i = 0; i < count; i++) {
    const copy = new Uint8Array(sound);
    for (let hits = 1 + Math.floor(next() * 3); hits > 0; hits--) {
      copy[Math.floor(next() * copy.length)] = Math.floor(next() * 256);
    }
    yield copy;
  }
}
