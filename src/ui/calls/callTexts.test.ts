import { expect, test } from 'vitest';
import type { CallState } from '../../calls/controller/types';
import { callBarLabel, statusLine, tileSpokenName } from './callTexts';

const NOW = 10_000_000;
const call = { phase: 'active', connStatus: 'connected', ringReach: null, talkingSince: null } as const;

test.each<[string, Partial<CallState>, string | null]>([
  ['Ringing…', { phase: 'ringing-out', ringReach: 'online' }, 'Ben'],
  ["Ringing Ben's phone…", { phase: 'ringing-out', ringReach: 'push' }, 'Ben'],
  ['Ringing their phone…', { phase: 'ringing-out', ringReach: 'push' }, null],
  ['Connecting…', {}, 'Ben'],
  ['02:05', { talkingSince: NOW - 125_900 }, 'Ben'],
  ['100:00', { talkingSince: NOW - 6_000_000 }, 'Ben'],
  ['00:00', { talkingSince: NOW + 5000 }, 'Ben'],
  ['Reconnecting…', { connStatus: 'disconnected', talkingSince: 1 }, 'Ben'],
  ['Connecting…', { connStatus: 'connecting' }, 'Ben'],
])('the call says "%s"', (text, state, title) => {
  expect(statusLine({ ...call, ...state }, title, NOW)).toBe(text);
});

test.each<[string, Parameters<typeof callBarLabel>]>([
  ['Ringing…', [{ ...call, phase: 'ringing-out', connStatus: 'disconnected' }, 1]],
  ['Reconnecting…', [{ ...call, connStatus: 'disconnected' }, 3]],
  ['Connecting…', [call, 2]],
  ['In call · 2 people', [{ ...call, talkingSince: 1 }, 2]],
  ['In call', [{ ...call, talkingSince: 1 }, 1]],
])('the bar says "%s"', (text, given) => {
  expect(callBarLabel(...given)).toBe(text);
});

test('a screen reader hears who is muted, hidden or reconnecting', () => {
  expect(tileSpokenName({ name: 'Ben', micOff: true, connState: 'failed' })).toBe(
    'Ben, muted, Reconnecting…',
  );
  expect(tileSpokenName({ name: 'Ben', micOff: false, connState: 'connected', videoHidden: true })).toBe(
    'Ben, video hidden',
  );
});
