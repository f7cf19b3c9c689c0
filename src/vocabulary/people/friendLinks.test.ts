import { expect, it } from 'vitest';
import { friendLinkOf, handleFromFriendLink } from './friendLinks';

it('writes a handle into a link', () => {
  expect(friendLinkOf(' Zoé T#1234 ')).toBe('rozerivu://friend/Zo%C3%A9%20T%231234');
  expect(friendLinkOf('\ud83c#1234')).toBeUndefined();
});

it.each([
  ['ROZERIVU://FRIEND/Tibo%231234', 'Tibo#1234'],
  [' rozerivu://friend/Tibo%20%23%201234 ', 'Tibo#1234'],
  ['rozerivu://friend/Tibo#1234', 'Tibo#1234'],
  ['rozerivu://friend/%E0%A4', undefined],
  ['rozerivu://friend/Tibo%2', undefined],
  ['rozerivu://friend/Tibo%23123', undefined],
  ['rozerivu://invite/ABC', undefined],
  [`rozerivu://friend/${'a'.repeat(60)}%231234`, undefined],
])('reads %s as %s', (link, handle) => {
  expect(handleFromFriendLink(link)).toBe(handle);
});
