import { expect, test } from 'vitest';
import { faultOfSettings } from './checkedSettings';

test.each([
  [{}, undefined],
  [{ VITE_SERVER_URL: '', VITE_STUN_SERVERS: '' }, undefined],
  [
    { VITE_SERVER_URL: 'wss://chat.example.org', VITE_STUN_SERVERS: 'stun:a.example:1, stun:b.example' },
    undefined,
  ],
  [{ VITE_SERVER_URL: 'https://chat.example.org' }, /VITE_SERVER_URL .* start with ws:/],
  [{ VITE_STUN_SERVERS: 'stun:a.example b.example:3478' }, /VITE_STUN_SERVERS has b\.example:3478/],
])('the settings %j are refused with %s', (env, fault) => {
  if (fault) expect(faultOfSettings(env)).toMatch(fault);
  else expect(faultOfSettings(env)).toBeUndefined();
});
