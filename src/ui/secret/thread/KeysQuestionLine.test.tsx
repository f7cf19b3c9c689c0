import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { CERTIFIED, createSecretIdentity, Shown } from '../doubles/identity';
import { KeysQuestionLine } from './KeysQuestionLine';

test('the question whether the person changed their keys takes a no at once, and a yes only once it is confirmed', async () => {
  const secret = createSecretIdentity({ vault: { ...CERTIFIED, inQuestion: true } });
  await render(
    <Shown of={secret}>
      {({ controller }) => <KeysQuestionLine controller={controller} aikPub="aik" />}
    </Shown>,
  );
  const yes = page.getByRole('button', { name: 'Yes, this was me' });
  await yes.click();
  await page.getByRole('button', { name: 'Cancel' }).click();
  expect(secret.asked).toEqual([]);
  await page.getByRole('button', { name: 'No, this wasn’t me' }).click();
  await yes.click();
  await yes.last().click();
  await expect
    .poll(() => secret.asked)
    .toEqual([
      ['alerts.answerKeysChanged', false, 'aik'],
      ['alerts.answerKeysChanged', true, 'aik'],
    ]);
});
