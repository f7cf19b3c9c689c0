import { expect, test } from 'vitest';
import { type TopScreenInputs, topScreen } from './topScreen';

const ready: TopScreenInputs = { phase: 'signed-in', updateRequired: false, onboarded: true, locked: false };

test.each<[string, Partial<TopScreenInputs>, string]>([
  ['signed in and set up', {}, 'shell'],
  ['the server wants a newer app', { updateRequired: true, onboarded: false }, 'update-required'],
  ['the same, signed out', { updateRequired: true, phase: 'signed-out' }, 'login'],
  ['the stored session is being read', { phase: 'checking' }, 'waiting'],
  ['signed out', { phase: 'signed-out', onboarded: false }, 'login'],
  ['not set up yet', { onboarded: false }, 'onboarding'],
  ['not known whether set up', { onboarded: null }, 'waiting'],
  ['locked and signed out', { locked: true, phase: 'signed-out' }, 'locked'],
  ['locked, and too old', { locked: true, updateRequired: true }, 'locked'],
])('the screen when: %s', (_, state, screen) => {
  expect(topScreen({ ...ready, ...state })).toBe(screen);
});
