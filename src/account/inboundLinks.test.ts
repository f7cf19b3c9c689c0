import { expect, test, vi } from 'vitest';
import { createListeners } from '../platform/listeners';
import { openInviteUrl, setInviteBase } from '../state/stores/inviteLinks';
import { createInboundLinks } from './inboundLinks';

function setUp(initialUrl: string | null) {
  const urls = createListeners<string>();
  const forgetInitialUrl = vi.fn();
  const inbound = createInboundLinks({
    initialUrl: () => initialUrl,
    forgetInitialUrl,
    onUrl: urls.add,
    openUrl: async () => {},
    canOpenAppSettings: false,
    openAppSettings: async () => {},
  });
  setInviteBase('wss://own.example');
  inbound.start();
  const pending = () => Object.values(inbound.get());
  return { inbound, pending, open: urls.call, forgetInitialUrl };
}

test('each kind of link waits for itself until it is done with, or until the person signs out', () => {
  const { inbound, pending, open, forgetInitialUrl } = setUp('rozerivu://invite/ab12');
  open('ROZERIVU://FRIEND/Ann%231234');
  open('https://elsewhere.example/invite/zz99');
  expect(pending()).toEqual(['AB12', 'Ann#1234']);
  inbound.clearPendingInvite();
  expect([...pending(), inbound.isWaiting()]).toEqual([null, 'Ann#1234', true]);
  expect(forgetInitialUrl).toHaveBeenCalled();
  openInviteUrl('https://own.example/invite/cd34');
  expect(pending()).toEqual(['CD34', 'Ann#1234']);
  inbound.forget();
  expect([...pending(), inbound.isWaiting()]).toEqual([null, null, false]);
});
