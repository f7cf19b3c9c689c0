import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { startTestPhone } from '../../../phone/doubles/phone';
import { PhoneContext } from '../../../phone/usePhone';
import { FriendsView } from './FriendsView';

test('nobody is told that they have no friends before the server has sent its lists', async () => {
  const { phone, signIn, deliver } = await startTestPhone();
  await signIn();
  await render(
    <PhoneContext value={phone}>
      <FriendsView />
    </PhoneContext>,
  );
  await expect.element(page.getByText('Connecting…')).toBeVisible();
  deliver({ type: 'community-list', communities: [] });
  await expect.element(page.getByText(/^No friends yet/)).toBeVisible();
});
