import { expect, test } from 'vitest';
import { parseUrl } from './url';

test('addresses are read by the standard', () => {
  expect(parseUrl('WSS://Chat.Example:443/gate?x=1')).toMatchObject({
    protocol: 'wss:',
    hostname: 'chat.example',
    host: 'chat.example',
    pathname: '/gate',
  });
  expect(parseUrl('http://[::1]:8080')).toMatchObject({
    hostname: '[::1]',
    host: '[::1]:8080',
    pathname: '/',
  });
  for (const text of ['', 'chat.example', '/invite/x', 'https://', 'http://a b/', 'http://a:99999/']) {
    expect(parseUrl(text), text).toBeNull();
  }
});
