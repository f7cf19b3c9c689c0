import { expect, test } from 'vitest';
import { DEFAULT_SERVER_URL, setPageAddress, stunServersOf } from './config';
import {
  accountName,
  allowedMediaUrl,
  httpBase,
  isAccountName,
  isLocalOrPrivateHost,
  serverUrlOf,
  validateServerUrl,
} from './server';

test('the HTTP address follows from the gateway address', () => {
  expect(httpBase('ws://10.0.0.5:8080//')).toBe('http://10.0.0.5:8080');
  expect(httpBase('wss://chat.example/')).toBe('https://chat.example');
});

test('private hosts are recognised by their whole name', () => {
  const local = ['localhost', '::1', '[::1]', '172.16.0.1', '172.31.255.255', '192.168.1.2', '10.1.2.3'];
  const open = ['172.32.0.1', '192.169.0.1', '10.0.0', '10.0.0.1.example', 'a10.0.0.1', 'localhost.example'];
  expect(local.filter((host) => !isLocalOrPrivateHost(host))).toEqual([]);
  expect(open.filter(isLocalOrPrivateHost)).toEqual([]);
});

test('a typed server address is refused with its reason', () => {
  const cases: [string, RegExp | undefined][] = [
    ['  ', /^Enter a server URL/],
    ['chat', /^Enter a valid/],
    ['https://chat.example', /must start with/],
    ['ws://chat.example', /^Plaintext/],
    ['ws://192.168.1.20:8080', undefined],
    ['ws://[::1]:8080', undefined],
    [' wss://chat.example ', undefined],
  ];
  for (const [text, reason] of cases) {
    const told = validateServerUrl(text);
    if (reason) expect(told).toMatch(reason);
    else expect(told, text).toBeUndefined();
  }
});

test.each([
  ['wss:chat.example', 'wss://chat.example'],
  [' WSS:\\\\Chat.example:443/team// ', 'wss://chat.example/team'],
  ['wss://home.example@other.example/?token=x#y', 'wss://other.example'],
  ['ws:/[::1]:8080', 'ws://[::1]:8080'],
  ['wss:', null],
  ['ws:chat.example', null],
])('the address %j stands for %j', (typed, address) => {
  expect(serverUrlOf(typed)).toBe(address);
});

test('media load from the current server alone', () => {
  const allowed = (address: string) => allowedMediaUrl(address, 'wss://chat.example');
  expect(allowed('https://chat.example:443/m/1')).toBe('https://chat.example/m/1');
  expect(allowed('data:image/png;base64,AA==')).toBe('data:image/png;base64,AA==');
  expect(allowed('https://chat.example/"?a\\#")')).toBe('https://chat.example/%22?a%5C#%22)');
  for (const url of [
    'http://chat.example/m/1',
    'https://chat.example.evil/m/1',
    '/m/1',
    'blob:https://chat.example/1',
    'data:image/png;base64,x"),url("https://evil.example/',
    'data:text/html;base64,AA==',
  ])
    expect(allowed(url), url).toBeNull();
  expect(allowedMediaUrl('https://chat.example/m/1', 'not a url')).toBeNull();
});

test('the default server is the one that served the page', () => {
  setPageAddress('file:///index.html');
  expect(DEFAULT_SERVER_URL).toBe('ws://localhost:8080');
  setPageAddress('https://chat.example:8443/app/?x=1');
  expect(DEFAULT_SERVER_URL).toBe('wss://chat.example:8443');
  expect(stunServersOf('stun:a.example:1, stun:b.example:2')).toEqual([
    { urls: 'stun:a.example:1' },
    { urls: 'stun:b.example:2' },
  ]);
});

test('an account is known again after the default server has moved, but on no other server', () => {
  setPageAddress('https://old.example');
  const name = accountName('ann', DEFAULT_SERVER_URL);
  setPageAddress('https://new.example');
  const isAnn = (userId: string, serverUrl: string) => isAccountName(name, userId, serverUrl);
  expect([isAnn('ann', 'wss://new.example/'), isAnn('ann', 'wss://old.example')]).toEqual([true, true]);
  expect([isAnn('ben', 'wss://new.example'), isAnn('ann', 'wss://third.example')]).toEqual([false, false]);
});
