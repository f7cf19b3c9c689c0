import { expect, test } from 'vitest';
import { type OtaSafeInputs, otaSafe } from './otaSafe';
import { type TopScreenInputs, topScreen } from './topScreen';

const ready: TopScreenInputs = {
  phase: 'signed-in',
  updateRequired: false,
  onboarded: true,
  inCall: false,
  ringing: false,
  probeOpen: false,
  locked: false,
};

test.each<[string, Partial<TopScreenInputs>, string]>([
  ['signed in and set up', {}, 'call-host'],
  [
    'the server wants a newer app, whoever is signed in',
    { updateRequired: true, phase: 'checking' },
    'update-required',
  ],
  ['a running call comes before that', { updateRequired: true, inCall: true }, 'call-host'],
  ['the stored session is being read', { phase: 'checking', probeOpen: true }, 'waiting'],
  ['signed out', { phase: 'signed-out', onboarded: false }, 'login'],
  ['the probe covers a ring', { probeOpen: true, ringing: true }, 'probe'],
  ['a ring before the onboarding', { ringing: true, onboarded: false }, 'incoming-call'],
  ['a call during the onboarding', { inCall: true, onboarded: false }, 'call-host'],
  ['not set up yet', { onboarded: false }, 'onboarding'],
  ['not known whether set up', { onboarded: null }, 'waiting'],
  ['locked and signed out', { locked: true, phase: 'signed-out' }, 'locked'],
  ['locked, and too old', { locked: true, updateRequired: true }, 'locked'],
  ['a ring on the locked phone', { locked: true, ringing: true }, 'incoming-call'],
  ['a call on the locked phone', { locked: true, inCall: true }, 'call-host'],
])('%s', (_, state, screen) => {
  expect(topScreen({ ...ready, ...state })).toBe(screen);
});

test('a new start waits for everything that it would interrupt', () => {
  const idle: OtaSafeInputs = {
    ...ready,
    ringerRings: false,
    ringerPressed: false,
    placeOpen: false,
    linkPending: false,
  };
  const safe = (state: Partial<OtaSafeInputs>) => otaSafe({ ...idle, ...state });
  expect([safe({}), safe({ onboarded: null }), safe({ phase: 'signed-out', linkPending: true })]).toEqual([
    true,
    true,
    true,
  ]);
  const holds: readonly Partial<OtaSafeInputs>[] = [
    { inCall: true },
    { ringing: true },
    { ringerRings: true },
    { ringerPressed: true },
    { locked: true },
    { probeOpen: true },
    { placeOpen: true },
    { linkPending: true },
    { onboarded: false },
  ];
  expect(holds.filter(safe)).toEqual([]);
});
