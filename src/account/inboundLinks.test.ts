import { expect, test, vi } from 'vitest';
import { createListeners } from '../platform/listeners';
import { createInboundLinks } from './inboundLinks';

function setUp(initialUrl: string | null) {
  let server = 'wss://own.example/';
  const urls = createListeners<string>();
  const forgetInitialUrl = vi.fn();
  const device = {
    initialUrl: () => initialUrl,
    forgetInitialUrl,
    onUrl: urls.add,
    openUrl: async () => {},
    canOpenAppSettings: false,
    openAppSettings: async () => {},
  };
  const inbound = createInboundLinks(device, () => server);
  inbound.start();
  const pending = () => [inbound.get().pendingInviteCode, inbound.get().pendingFriendHandle];
  const signInAt = (address: string) => {
    server = address;
    inbound.arrive();
  };
  return { inbound, pending, open: urls.call, forgetInitialUrl, signInAt };
}

test('an invite and a friend link wait apart, until each is done with or the person signs out', () => {
  const { inbound, pending, open, forgetInitialUrl } = setUp('rozerivu://invite/ab12');
  open('ROZERIVU://FRIEND/Ann%231234');
  open('https://elsewhere.example/invite/zz99');
  expect(pending()).toEqual(['AB12', 'Ann#1234']);
  inbound.clearPendingInvite();
  expect([...pending(), inbound.isWaiting()]).toEqual([null, 'Ann#1234', true]);
  expect(forgetInitialUrl).toHaveBeenCalled();
  const elsewhere = ['https://ownxexample/invite/ab12', 'mailto:ann@own.example'];
  expect(elsewhere.map(inbound.openInvite)).toEqual([false, false]);
  expect(inbound.openInvite('https://own.example/invite/cd34')).toBe(true);
  expect(pending()).toEqual(['CD34', 'Ann#1234']);
  inbound.leave();
  expect([...pending(), inbound.isWaiting()]).toEqual([null, null, false]);
});

test('a link outlives a session that ended by itself, for the same person', () => {
  const { inbound, pending, open } = setUp('rozerivu://invite/ab12');
  open('rozerivu://friend/Ann%231234');
  inbound.setAside();
  inbound.leave();
  expect(pending()).toEqual(['AB12', 'Ann#1234']);
  // The next person has followed a link of their own.
  open('rozerivu://invite/cd34');
  inbound.forgetSetAside();
  expect(pending()).toEqual(['CD34', null]);
});

test('an invite opens only on the server that it leads to', () => {
  const { pending, signInAt } = setUp('https://own.example/invite/ab12');
  signInAt('wss://own.example');
  expect(pending()).toEqual(['AB12', null]);
  signInAt('wss://elsewhere.example');
  expect(pending()).toEqual([null, null]);
});

test('without a link in the address, none stays in the page’s history', () => {
  expect(setUp('https://own.example/').forgetInitialUrl).toHaveBeenCalled();
  expect(setUp('https://own.example/invite/ab12').forgetInitialUrl).not.toHaveBeenCalled();
});
