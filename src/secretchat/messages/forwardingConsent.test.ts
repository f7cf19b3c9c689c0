import { expect, test } from 'vitest';
import { ForwardingConsent } from './forwardingConsent';
import type { MessageCore } from './messageCore';
import { EMPTY_THREAD, type SecretThread } from './messageState';

function start() {
  let thread: SecretThread = EMPTY_THREAD;
  const core = {
    thread: () => thread,
    setThread: (_peerId: string, fields: Partial<SecretThread>) => {
      thread = { ...thread, ...fields };
    },
  };
  const consent = new ForwardingConsent(core as unknown as MessageCore);
  const note = (mine: boolean, allow: boolean, at: number, fields = {}) =>
    consent.note('ben', mine, { allow, at, sentAt: at, uuid: `${at}`, warned: false, ...fields });
  return { consent, note, thread: () => thread };
}

test('the newest consent to forwarding counts, but no old yes undoes a later no', () => {
  const { note, thread } = start();
  note(false, true, 10);
  expect(thread().peerAllowsOut).toBe(true);
  note(false, false, 20);
  note(false, true, 5);
  note(false, true, 30, { sentAt: 15 });
  note(false, true, 40, { warned: true });
  expect(thread().peerAllowsOut).toBe(false);
  note(false, true, 50);
  expect(thread().peerAllowsOut).toBe(true);
});

test('until a change of the consent has landed, no older message undoes it; one that never lands is taken back', () => {
  const { consent, note, thread } = start();
  consent.begin('ben', 'change', true);
  note(true, false, 10);
  expect(thread().myAllowsOut).toBe(true);
  note(true, true, 20, { uuid: 'change' });
  expect(thread().myAllowsOut).toBe(true);
  consent.begin('ben', 'other', false);
  note(true, true, 30);
  consent.undo('ben', 'other');
  expect(thread().myAllowsOut).toBe(true);
});
