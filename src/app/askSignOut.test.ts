import { expect, test } from 'vitest';
import { createDisk, startTestPhone } from '../phone/doubles/phone';
import { dialogs } from '../platform/screen/dialogs';
import { NO_MESSAGES } from '../secretchat/messages/messageState';
import { CANCEL, showAlert } from '../ui/overlays/alert';
import { askSignOut } from './askSignOut';

test('the question before signing out lists what would be lost', async () => {
  const disk = createDisk();
  const { phone, signIn, sockets, stop } = await startTestPhone({ disk });
  const question = async (asking = phone) => {
    await askSignOut(asking);
    const { id, message } = dialogs.get()!;
    dialogs.press(id, 0);
    return message;
  };
  await signIn();
  const plain = 'To get back in, you’ll need your email and password.';
  expect(await question()).toBe(plain);
  const { store } = phone.media;
  const plan = { mediaId: 'plan', kind: 'file', mime: 'application/pdf' } as const;
  await store.intake().put(plan, new Blob(['Skates, tea']), 'received');
  expect(await question()).toBe(`${plain} Pictures and files that the server no longer has may be lost.`);
  await store.clear('received');
  const draft = { picked: [], tray: [], retention: null, uploadError: null, uploadRefusal: null };
  phone.drafts.stashDraft('me|dm:ben', { ...draft, text: 'Half' });
  expect(await question()).toBe(`${plain} What you were still writing will be lost.`);
  phone.drafts.takeDraft('me|dm:ben');
  sockets.last().drop();
  phone.gateway.chat({ kind: 'dm', id: 'ben' }).send('One');
  expect(await question()).toBe(`${plain} 1 message hasn’t been sent and will be lost.`);
  phone.gateway.chat({ kind: 'dm', id: 'ann' }).send('Two');
  expect(await question()).toBe(`${plain} 2 messages haven’t been sent and will be lost.`);
  const waiting = { clientNonce: 'n', peerId: 'ben', at: 1, state: 'waiting' } as const;
  const pending = [
    { ...waiting, text: 'Secret' },
    { ...waiting, text: '', allow: true },
  ];
  const secretDms = { state: { ...NO_MESSAGES, pending }, controller: null };
  const gateway = Object.create(phone.gateway, { secretDms: { value: secretDms } });
  expect(await question({ ...phone, gateway })).toBe(
    `${plain} 3 messages haven’t been sent and will be lost. What you did without a connection hasn’t reached the server and will be lost.`,
  );
  phone.gateway.ai.revokeAiToken('t');
  expect(await question()).toMatch(/lost\. 1 AI token you revoked will keep working/);
  phone.gateway.people.blockUser('ben');
  expect(await question()).toMatch(/What you did without a connection/);

  phone.drafts.stashDraft('me|dm:ben', { ...draft, text: 'Half' });
  await phone.carryDrafts();
  stop();
  const later = await startTestPhone({ disk });
  expect(await question(later.phone)).toBe(
    `${plain} What you were still writing will be lost. What you did without a connection hasn’t reached the server and will be lost.`,
  );
  later.stop();
});

test('whoever presses twice is asked once, and no question or warning outlives the session', async () => {
  const { phone, signIn, stop } = await startTestPhone();
  await signIn();
  await Promise.all([askSignOut(phone), askSignOut(phone)]);
  dialogs.dismiss(dialogs.get()!.id);
  expect(dialogs.get()).toBeNull();

  showAlert('Remove friend?', 'Ben will be removed from your friends.', [CANCEL]);
  phone.notices.showNotice('Somebody just signed in to your account.', { priority: true });
  await phone.signOut();
  expect([dialogs.get(), phone.notices.get().notice]).toEqual([null, null]);
  stop();
});
