import { expect, onTestFinished, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { RosterPin } from '../../../e2e/roster/rosterTypes';
import { NO_MESSAGES } from '../../../secretchat/messages/messageState';
import type { Friend } from '../../../vocabulary/people/people';
import { CERTIFIED, createSecretIdentity, Shown } from '../doubles/identity';
import type { SecretMessages } from '../types';
import { SecretContact } from './SecretContact';

const button = (name: string) => page.getByRole('button', { name });
const messages = { state: NO_MESSAGES } as SecretMessages;
const friend = { userId: 'ann', displayName: 'Ann' } as Friend;
const contacts = (state: 'ok' | 'changed' | 'tampered', pin: Partial<RosterPin>) => ({
  contacts: new Map([['ann', { state, pin: pin as RosterPin }]]),
});

async function show(...given: Parameters<typeof createSecretIdentity>) {
  const secrets = createSecretIdentity(...given);
  const onOpen = vi.fn();
  await render(
    <Shown of={secrets}>
      {(secret) => <SecretContact friend={friend} secret={secret} messages={messages} onOpen={onOpen} />}
    </Shown>,
  );
  return { ...secrets, onOpen };
}

test('comparing numbers closes the sheet, and then verifies the friend', async () => {
  const { asked, set } = await show(
    { vault: CERTIFIED, ...contacts('ok', {}) },
    { 'contacts.safetyQr': 'their code' },
  );
  await button('Verify in person…').click();
  await expect.element(page.getByRole('img', { name: 'Your code for them' })).toBeVisible();
  await button('Compare numbers instead…').click();
  await expect.element(page.getByText('Verify Ann in person')).not.toBeInTheDocument();
  expect(asked).toEqual([
    ['contacts.fetch', 'ann'],
    ['contacts.safetyQr', 'ann'],
    ['contacts.setVerified', 'ann', true],
  ]);
  set(contacts('ok', { verified: true }));
  await button('Unverify').click();
  expect(asked.at(-1)).toEqual(['contacts.setVerified', 'ann', false]);
  set(contacts('tampered', { forked: true }));
  await expect.element(page.getByText(/can’t be trusted again from here/)).toBeVisible();
});

test('nothing below the safety number moves when it is known, also on a narrow phone', async () => {
  await page.viewport(328, 800);
  onTestFinished(() => page.viewport(414, 896));
  const { set } = await show({ vault: CERTIFIED });
  const checking = page.getByText('Checking…');
  await expect.element(checking).toBeVisible();
  const whole = checking.element().closest('body > div')!;
  const height = whole.clientHeight;
  set(contacts('ok', {}));
  await expect.element(button('Verify in person…')).toBeVisible();
  expect(whole.clientHeight).toBe(height);
  set({ contacts: new Map([['ann', { state: 'none', pin: null }]]) });
  await expect.element(page.getByText('They haven’t set up secret chats yet.')).toBeVisible();
  expect(whole.clientHeight).toBe(height);
});

test('a friend’s safety number is requested again after a reconnection, and what is known stays meanwhile', async () => {
  const { asked, set } = await show({ vault: CERTIFIED, claimed: true });
  await expect.element(page.getByText('Checking…')).toBeVisible();
  const pin = { verified: true } as RosterPin;
  set({ contacts: new Map([['ann', { state: 'refused', pin, reason: 'rate-limited' }]]) });
  await expect.element(page.getByText(/^Too many lookups/)).toBeVisible();
  asked.length = 0;
  set({ claimed: false, contacts: new Map([['ann', { state: 'loading', pin }]]) });
  await expect.poll(() => asked).toContainEqual(['contacts.fetch', 'ann']);
  await expect.element(page.getByText(/^Too many lookups/)).toBeVisible();
  set(contacts('ok', pin));
  await expect.element(button('Unverify')).toBeVisible();
});

test('a phone without keys leads to the secret chat and says nothing of safety numbers', async () => {
  const { asked, onOpen, set } = await show({ vault: { kind: 'none' } as never });
  await button('Start a secret chat').click();
  expect(onOpen).toHaveBeenCalled();
  expect(asked).toEqual([]);
  await expect.element(page.getByText(/Safety number/)).not.toBeInTheDocument();
  set({ enabled: false });
  await expect.element(button('Start a secret chat')).not.toBeInTheDocument();
});
