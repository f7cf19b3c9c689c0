import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { startTestPhone } from '../../../phone/doubles/phone';
import { PhoneContext } from '../../../phone/usePhone';
import { MessagesView } from './MessagesView';

test('secret chats are listed together with all others, although their code loads later', async () => {
  const { phone, signIn, deliver } = await startTestPhone();
  await signIn({ secretChats: true });
  deliver(
    { type: 'friend-list', friends: [{ userId: 'ben', displayName: 'Ben' }] },
    { type: 'conversation-list', conversations: [], secretThreads: [{ id: 'ben', lastActivityTs: 5 }] },
    // Names no secret chats, so they are as before.
    { type: 'conversation-list', conversations: [] },
  );
  await render(
    <PhoneContext value={phone}>
      <MessagesView />
    </PhoneContext>,
  );
  expect(phone.gateway.secretDms.state).toBeNull();
  expect(page.getByText('Secret message').elements()).toHaveLength(1);
});
