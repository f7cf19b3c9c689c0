import { expect, test } from 'vitest';
import { startTestPhone } from '../phone/doubles/phone';
import { dialogs } from '../platform/dialogs';
import { askSignOut } from './askSignOut';

test('signing out names what the server would never hear of', async () => {
  const { phone, signIn, sockets } = await startTestPhone();
  const question = async () => {
    await askSignOut(phone);
    const { id, message } = dialogs.get()!;
    dialogs.press(id, 0);
    return message;
  };
  await signIn();
  const plain = 'To get back in, you’ll need your email and password.';
  expect(await question()).toBe(plain);
  sockets.last().drop();
  phone.gateway.sendDm('ben', 'One');
  expect(await question()).toBe(`${plain} 1 message hasn’t been sent and will be lost.`);
  phone.gateway.sendDm('ann', 'Two');
  expect(await question()).toBe(`${plain} 2 messages haven’t been sent and will be lost.`);
  phone.gateway.ai.revokeAiToken('t');
  expect(await question()).toMatch(/lost\. 1 AI token you revoked will keep working/);
});
