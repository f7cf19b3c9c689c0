import { expect, test } from 'vitest';
import { isConnectionAllowed } from './allowedConnections';
import { parseUrl } from './url';

const HOME = 'http://192.168.1.5:8080';

test.each([
  ['wss://chat.example', HOME, true],
  ['ws://localhost:9000', 'https://chat.example', true],
  ['ws://192.168.1.5:8080', HOME, true],
  ['ws://192.168.1.5:9000', HOME, false],
  ['ws://192.168.1.5:8080', 'https://192.168.1.5:8080', false],
])('%s from %s: %s', (address, page, allowed) => {
  expect(isConnectionAllowed(parseUrl(address)!, parseUrl(page)!)).toBe(allowed);
});
