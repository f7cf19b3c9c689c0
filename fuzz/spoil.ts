// Turns valid data into what a careless or hostile sender might send.
import { pick, type Roll } from '../src/platform/doubles/dice';

const ODD_NUMBERS = [0, -1, 0.5, 9e15, -9e15, 1e300, 2 ** 31, 2 ** 53, 8.64e15];

const ODD_TEXTS = [
  '',
  ' ',
  '\u0000',
  '\u202e',
  '\ud800',
  'é́́́́́',
  '👩‍👩‍👧‍👦',
  '٣',
  '__proto__',
  'constructor',
  'javascript:alert(1)',
  'data:text/html,<script>alert(1)</script>',
  'https://home.example@elsewhere.example/',
  '//elsewhere.example',
  'file:///etc/passwd',
  'intent://x#Intent;scheme=tel;end',
  '2026-02-31',
  'Mars/Olympus',
  '%',
  '%E0%A4%A',
  '"',
  "'",
  '\\',
  '\n',
  '\t',
];

const MARKUP = [
  '*',
  '_',
  '**',
  '__',
  '~~',
  '||',
  '`',
  '```',
  '> ',
  '- ',
  '1. ',
  '#',
  '[',
  '](',
  ')',
  '<',
  '>',
];
const MORE_MARKUP = [
  '|',
  '|-',
  '[^1]',
  '![',
  'www.',
  'http://',
  '@',
  '&amp;',
  '\\',
  ':',
  '    ',
  '\n\n',
  '  \n',
];
const PIECES = [...ODD_TEXTS, ...MARKUP, ...MORE_MARKUP];

/** In characters. No message is longer, and hardly any frame. */
const MAX_LENGTH = 50_000;

function spoilText(text: string, roll: Roll): string {
  const at = roll(text.length + 1);
  const end = at + roll(Math.min(text.length - at, 40) + 1);
  const piece = pick(roll, PIECES);
  switch (roll(6)) {
    case 0:
      return text.slice(0, at) + text.slice(end);
    case 1:
      return text.slice(0, at) + piece + text.slice(end);
    case 2:
      return text.slice(0, at) + piece.repeat(1 + roll(2000)).slice(0, MAX_LENGTH) + text.slice(at);
    case 3: {
      // Slow parsing shows best on a text that repeats itself.
      const part = text.slice(at, end) + piece;
      return part.repeat(Math.ceil((1 + roll(MAX_LENGTH)) / Math.max(part.length, 1))).slice(0, MAX_LENGTH);
    }
    case 4:
      return text.slice(at) + text.slice(0, at);
    default:
      return piece + text + pick(roll, PIECES);
  }
}

function placesIn(value: object, found: [Record<string, unknown>, string][] = []) {
  for (const [key, inner] of Object.entries(value)) {
    if (key !== 'type') found.push([value as Record<string, unknown>, key]);
    if (inner && typeof inner === 'object') placesIn(inner, found);
  }
  return found;
}

/** Removes or replaces one field, however deep. */
function spoilField(record: object, roll: Roll): void {
  const places = placesIn(record);
  if (places.length === 0) return;
  const [holder, key] = pick(roll, places);
  const held = holder[key];
  const junk: readonly (() => unknown)[] = [
    () => undefined,
    () => null,
    () => [],
    () => ({}),
    () => true,
    () => [null],
    () => [held],
    () => ({ inner: held }),
    () => pick(roll, ODD_NUMBERS),
    () => pick(roll, ODD_TEXTS),
    () => (typeof held === 'string' ? spoilText(held, roll) : structuredClone(pick(roll, places)[0])),
    () => (Array.isArray(held) ? Array.from({ length: roll(300) }, () => held[0]) : held),
  ];
  holder[key] = pick(roll, junk)();
}

export function spoil<T>(sound: T, roll: Roll): T {
  if (typeof sound === 'string') {
    let text: string = sound;
    for (let left = 1 + roll(4); left > 0; left--) text = spoilText(text, roll);
    return text as T;
  }
  const record = structuredClone(sound);
  for (let left = 1 + roll(3); left > 0; left--) spoilField(record as object, roll);
  return record;
}
