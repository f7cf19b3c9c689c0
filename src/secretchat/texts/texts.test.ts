import { expect, test } from 'vitest';
import { secretContactText, secretWaitingText } from './contacts';
import { secretConfirmText, secretHostErrorText, secretRefusalText } from './dialogs';
import { secretHistoryText } from './history';
import { secretPaneText } from './pane';
import { secretPendingResetBanner } from './resets';
import { secretThreadText } from './thread';

const phone = { label: 'Tablet', platform: 'android' } as const;
const desk = { label: 'Desk', platform: 'desktop' } as const;
const HOUR = 3_600_000;

test('a question names the device that it is about, and shows numbers where they can be compared', () => {
  const approve = { kind: 'approve', ...desk, fingerprint: ['11', '22'], own: ['33'] } as const;
  const scanned = secretConfirmText({ ...approve, via: 'scan' });
  expect(scanned).toMatchObject({ message: 'Add "Desk" (computer) to your secret chats?', ok: 'Add' });
  expect(scanned?.numbers?.detail).toContain('\n\n11  22\n\n');
  const typed = secretConfirmText({ ...approve, own: [], via: 'code' });
  expect(typed).toMatchObject({ ok: 'Approve' });
  expect(typed?.detail).not.toContain('own numbers');

  const restore = { kind: 'restore', ...phone, stale: false, oldClaims: ['Desk'] } as const;
  expect(secretConfirmText({ ...restore, others: [] })).not.toHaveProperty('checkbox');
  expect(secretConfirmText({ ...restore, others: [desk] })?.detail).toBe(
    'Your other devices: Desk (computer). Next you choose whether to remove them.',
  );
  // This app calls itself "android" on a computer, too.
  const browser = { label: 'Firefox on Linux', platform: 'android' } as const;
  const paired = secretConfirmText({ ...approve, ...browser, via: 'pair' });
  expect(paired?.detail).toContain('if that computer is');
  expect(paired?.numbers?.detail).not.toContain('own numbers');
  const leave = { kind: 'leave', lastDevice: true } as const;
  expect(secretConfirmText(leave)?.detail).toContain('can only be started fresh');
  expect(secretConfirmText({ ...leave, recoveryKey: true })?.detail).toContain('only your recovery key');
  const accept = { kind: 'accept', contactId: 'ben', safety: ['1'] } as const;
  expect(secretConfirmText({ ...accept, linked: false })).toMatchObject({
    message: 'Accept this contact’s new safety number?',
    detail: expect.stringContaining('Their old identity did not vouch'),
  });
});

test('an error says what to do about it, and never that the keys are lost when they are not', () => {
  const cases = [
    ['displaced: keystore', 'set its key aside'],
    ['KeyStore closed', 'Unlock the phone'],
    ["not this account's approval QR", 'isn’t a valid approval code'],
    ['a change is pending', 'Nothing was lost'],
    ['secret chats unavailable', 'aren’t available right now'],
    ['Displaced', 'can’t open their keys'],
  ] as const;
  for (const [message, text] of cases) expect(secretHostErrorText(message)).toContain(text);
  expect(secretRefusalText('constructor')).toBe('That didn’t work. Try again.');
});

test('a state that the app does not know still gets a text', () => {
  expect(secretContactText({ state: 'refused' })?.detail).toBe(
    'Only friends can see each other’s safety numbers.',
  );
  expect(secretContactText({ state: 'tampered', forked: true })).not.toHaveProperty('action');
  expect(secretWaitingText({ platform: 'android', label: '' }).body).toMatch(/^A new phone wants/);
  const thread = secretThreadText;
  expect(thread.row('bad-sig')).toMatch(/^Signature check failed/);
  expect(thread.block('not-certified', 'Ben')).toBe(
    'Set up secret chats on this phone first (You › Account & security › Secret chats).',
  );
  expect(thread.limits.body).toHaveLength(6);
  expect(secretHistoryText.alert('peer-devices-differ')).toEqual({
    text: 'Something about your secret chats needs a look.',
    ok: 'OK',
  });
});

test('a countdown counts whole hours, and days from the second on', () => {
  const now = Date.now();
  expect(secretPendingResetBanner(now + 47 * HOUR, now).message).toContain('Takes effect in 47 hours.');
  expect(secretPendingResetBanner(now + 71 * HOUR, now).message).toContain('Takes effect in 2 days.');
  expect(secretPendingResetBanner(now - 1, now).message).toContain('Takes effect now.');
  const { result, reset } = secretPaneText;
  expect(result.startFresh(now + 72 * HOUR - 1000)).toBe(
    'Requested. Takes effect in 3 days unless one of your devices stops it.',
  );
  expect(result.startFresh()).toMatch(/^Started fresh/);
  expect(reset.hint(false, true)).toMatch(/^Nothing to start fresh/);
});
