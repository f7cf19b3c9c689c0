import { expect, test } from 'vitest';
import { faultOfSettings } from './checkedSettings';

const vapidKey = `B${'x'.repeat(86)}`;
const project = { apiKey: 'a', appId: '1:2:web:3f', messagingSenderId: '2', projectId: 'chat', vapidKey };

test.each([
  [{}, undefined],
  [{ VITE_SERVER_URL: '', VITE_STUN_SERVERS: '' }, undefined],
  [
    { VITE_SERVER_URL: 'wss://chat.example.org', VITE_STUN_SERVERS: 'stun:a.example:1, stun:b.example' },
    undefined,
  ],
  [{ VITE_SERVER_URL: 'https://chat.example.org' }, /VITE_SERVER_URL .* start with ws:/],
  [{ VITE_STUN_SERVERS: 'stun:a.example b.example:3478' }, /VITE_STUN_SERVERS has b\.example:3478/],
  [{ VITE_PUSH_PROJECT: JSON.stringify(project) }, undefined],
  [{ VITE_PUSH_PROJECT: `{ apiKey: 'a', vapidKey: '${vapidKey}' }` }, /VITE_PUSH_PROJECT must be JSON/],
  [{ VITE_PUSH_PROJECT: JSON.stringify({ ...project, vapidKey: undefined }) }, /lacks vapidKey/],
  [{ VITE_PUSH_PROJECT: JSON.stringify({ ...project, vapidKey: 'x'.repeat(43) }) }, /the public key/],
])('the settings %j are refused with %s', (env, fault) => {
  if (fault) expect(faultOfSettings(env)).toMatch(fault);
  else expect(faultOfSettings(env)).toBeUndefined();
});
