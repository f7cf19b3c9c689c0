import { expect, test } from 'vitest';
import { DAY_MS, HOUR_MS, MINUTE_MS } from '../../../vocabulary/dates/calendar';
import { shortDate } from '../../../vocabulary/dates/timeLabels';
import type { DeviceSession } from '../../../vocabulary/people/people';
import {
  devicesSummary,
  sessionActivityLabel,
  sessionMediaKeysLabel,
  sessionSignedInLabel,
  sortSessions,
} from './deviceTexts';

const NOW = new Date(2026, 4, 20, 12).getTime();
const device = (id: string, more: Partial<DeviceSession> = {}): DeviceSession => ({
  id,
  label: id,
  platform: 'android',
  current: false,
  online: false,
  lastUsed: NOW,
  createdAt: NOW,
  ...more,
});

test('this device comes first, then those in use, then the latest used', () => {
  const sessions = [
    device('old', { lastUsed: 1 }),
    device('lately', { lastUsed: 9 }),
    device('open', { online: true, lastUsed: 2 }),
    device('this', { current: true, lastUsed: 0 }),
  ];
  expect(sortSessions(sessions).map(({ id }) => id)).toEqual(['this', 'open', 'lately', 'old']);
  expect([null, [], sessions.slice(1, 2), sessions].map(devicesSummary)).toEqual([
    'Where you’re signed in, and signing out',
    'Only this phone',
    'Only this phone',
    '4 signed in',
  ]);
});

test('who signed in last night didn’t do so today', () => {
  const signedIn = (ago: number) => sessionSignedInLabel(NOW - ago, NOW);
  expect([-5, 11 * HOUR_MS, 13 * HOUR_MS, 2 * DAY_MS].map(signedIn)).toEqual([
    'Signed in today',
    'Signed in today',
    'Signed in yesterday',
    `Signed in on ${shortDate(NOW - 2 * DAY_MS)}`,
  ]);
  const old = device('old', { lastUsed: NOW - 5 * MINUTE_MS, mediaKeysAt: NOW - 3 * DAY_MS });
  expect(sessionActivityLabel(old, NOW)).toBe('Active 5m ago');
  expect(sessionActivityLabel({ ...old, online: true }, NOW)).toBe('Active now');
  expect(sessionMediaKeysLabel(old, NOW)).toBe(`Can open your pictures since ${shortDate(NOW - 3 * DAY_MS)}`);
  expect(sessionMediaKeysLabel(device('new'), NOW)).toBeNull();
});
