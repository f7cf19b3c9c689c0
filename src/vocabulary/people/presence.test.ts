import { describe, expect, it } from 'vitest';
import {
  BUSY_PAUSED_HINT,
  busyPausedHint,
  clearsInHint,
  normaliseCustomStatus,
  presetFromExpiry,
  rosterSubLabel,
  sameCustomStatus,
  typingKeyFor,
  typingPrincipal,
} from './presence';

const NOW = new Date(2025, 4, 14, 12).getTime();
const MIN = 60_000;
const HOUR = 60 * MIN;
const DAY = 24 * HOUR;

describe('a custom status is cleaned before it is sent', () => {
  it.each([
    [{ text: '  hi\u200B  ' }, { text: 'hi', expiresAt: null }],
    [{ emoji: '', text: '   ' }, undefined],
    [
      { emoji: '🌴', text: '' },
      { emoji: '🌴', text: '', expiresAt: null },
    ],
    [{ text: `${'a'.repeat(63)}🌴` }, { text: 'a'.repeat(63), expiresAt: null }],
    [{ text: ' 👩\u200d💻\u200b coding' }, { text: '👩\u200d💻 coding', expiresAt: null }],
    [{ text: '\u200d' }, undefined],
    [
      { text: 'x', expiresAt: NOW + 500 * DAY },
      { text: 'x', expiresAt: NOW + 400 * DAY },
    ],
    [
      { text: 'x', expiresAt: NOW + 0.9 },
      { text: 'x', expiresAt: null },
    ],
    [
      { text: 'x', expiresAt: Number.NaN },
      { text: 'x', expiresAt: null },
    ],
  ])('%j', (raw, clean) => {
    expect(normaliseCustomStatus(raw, NOW)).toEqual(clean);
  });

  it('and compared by all its fields', () => {
    const status = { text: 'x', expiresAt: 5 };
    expect(sameCustomStatus(null, undefined)).toBe(true);
    expect(sameCustomStatus(status, null)).toBe(false);
    expect(sameCustomStatus(status, { ...status })).toBe(true);
    expect(sameCustomStatus(status, { ...status, expiresAt: 6 })).toBe(false);
  });
});

it.each([
  [0, '', '30m'],
  [30_000, 'Clears in under a minute', '30m'],
  [MIN, 'Clears in 1 minute', '30m'],
  [45 * MIN, 'Clears in 45 minutes', '30m'],
  [59 * MIN + 40_000, 'Clears in about 1 hour', '1h'],
  [150 * MIN, 'Clears in about 3 hours', '1h'],
  [23 * HOUR + 40 * MIN, 'Clears in about 1 day', '1d'],
  [36 * HOUR, 'Clears in about 2 days', '1d'],
])('with %i ms left: %s', (left, hint, preset) => {
  expect(clearsInHint(NOW + left, NOW)).toBe(hint);
  expect(presetFromExpiry(NOW + left, NOW)).toBe(preset);
});

it('the line under a name prefers an active status, except for someone offline', () => {
  const status = { emoji: '☕', text: '', expiresAt: null };
  const lastSeen = NOW - 5 * MIN;
  expect(rosterSubLabel('away', lastSeen, status, false, NOW)).toBe('☕');
  expect(rosterSubLabel('away', lastSeen, { ...status, expiresAt: NOW }, false, NOW)).toBe('Away');
  expect(rosterSubLabel('offline', lastSeen, status, false, NOW)).toBe('Last seen 5m ago');
  expect(rosterSubLabel('offline', null, status, false, NOW)).toBe('Offline');
  expect(rosterSubLabel('online', null, null, true, NOW)).toBe('Online on phone');
});

it('names bots and people who type apart', () => {
  const name = (key: string) =>
    typingPrincipal(
      key,
      (id) => (id === 'x' ? 'Ann' : undefined),
      (id) => (id === 'x' ? 'Pixel' : undefined),
    );
  expect([typingKeyFor('x'), typingKeyFor('x', 'bot'), 'bot:y'].map(name)).toEqual([
    'Ann',
    'Pixel (bot)',
    'Someone',
  ]);
});

it('says until when notifications are paused', () => {
  expect(busyPausedHint(NOW, NOW)).toBe(BUSY_PAUSED_HINT);
  expect(busyPausedHint(NOW + HOUR, NOW)).toContain('Busy until 13:00, so');
});
