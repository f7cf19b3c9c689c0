// Damaged copies of sound bytes, the same in every run: what a reader must survive.
import { concat } from '../bytes';

/** A seeded random number generator (mulberry32). */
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

/** Values that careless code fails on. */
const ODD = [null, true, 0, -1, 1.5, 2 ** 60, '', 'A', '=', '\ud800', '__proto__', [], {}, [null], [[]]];

/** Copies of a JSON value, each with one part, at any depth, missing or replaced. */
export function* bent<T>(sound: T, count: number, seed = 1): Generator<T> {
  const next = chance(seed);
  const pick = <V>(list: readonly V[]): V => list[Math.floor(next() * list.length)]!;
  for (let i = 0; i < count; i++) {
    const copy = JSON.parse(JSON.stringify({ sound }));
    let parent = copy;
    let key = 'sound';
    while (typeof parent[key] === 'object' && parent[key] && Object.keys(parent[key]).length > 0) {
      if (parent !== copy && next() < 0.2) break;
      parent = parent[key];
      key = pick(Object.keys(parent));
    }
    if (next() < 0.1) delete parent[key];
    else parent[key] = pick(ODD);
    yield copy.sound;
  }
}

/** Copies of a text with characters of other texts in it, cut short or doubled. */
export function* garbled(sound: string, count: number, seed = 1): Generator<string> {
  const next = chance(seed);
  const strange = [...'AB9-_=+/ "{}[]:,\0é\ud800😀'];
  yield* ['', `${sound}=`, `${sound}A`, ` ${sound}`, sound + sound, 'A'.repeat(300_000)];
  for (let i = 0; i < count; i++) {
    const at = Math.floor(next() * sound.length);
    const char = strange[Math.floor(next() * strange.length)]!;
    yield next() < 0.2 ? sound.slice(0, at) : sound.slice(0, at) + char + sound.slice(at + 1);
  }
}
