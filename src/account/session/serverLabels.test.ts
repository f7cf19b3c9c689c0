import { expect, test } from 'vitest';
import { DEFAULT_SERVER_URL } from '../../vocabulary/config';
import {
  isDefaultServer,
  scannedServerChange,
  serverEndpointIsNonAscii,
  serverEndpointLabel,
  serverHostLabel,
} from './serverLabels';

const LONG_HOST = `${'a'.repeat(50)}.${'b'.repeat(13)}`;

test.each([
  ['wss://chat.example/path', 'chat.example', 'wss://chat.example/path'],
  [' ws://192.168.1.2:80 ', 'ws://192.168.1.2', 'ws://192.168.1.2:80'],
  [`wss://${LONG_HOST}`, `…${LONG_HOST.slice(-59)}`, `…${LONG_HOST.slice(-31)}`],
  ['wss://abcd.example.x/1234567890123456789', 'abcd.example.x', 'wss://abcd.example.x/1234567890…'],
  ['wss://good.example@evil.example', 'evil.example', 'wss://evil.example/'],
  ['not än address', 'not än address (non-English characters)', 'not än address'],
])('%j is labelled %j and %j', (address, host, endpoint) => {
  expect([serverHostLabel(address), serverEndpointLabel(address)]).toEqual([host, endpoint]);
});

test('an address with non-English letters is recognised', () => {
  expect([serverEndpointIsNonAscii('wss://еxample.org'), serverEndpointIsNonAscii(' wss://a ')]).toEqual([
    true,
    false,
  ]);
});

test('the default server is known by its address and path', () => {
  expect([`${DEFAULT_SERVER_URL}/`, `${DEFAULT_SERVER_URL}/other`, ''].map(isDefaultServer)).toEqual([
    true,
    false,
    false,
  ]);
});

test.each([
  ['wss://a.example/x', 'wss://A.example:443/y', false],
  ['wss://a.example', 'wss://a.example:444', true],
  ['wss://a.example', 'ws://a.example', true],
  ['nowhere', 'nowhere', true],
])('a code scanned while on %j for %j: another server %j', (current, scanned, changes) => {
  expect(scannedServerChange(current, scanned) !== undefined).toBe(changes);
});
