import { expect, test } from 'vitest';
import { createPeople, type Phone } from '../../../secretchat/doubles/people';
import { createStore } from '../../../state/store';
import type { Friend } from '../../../vocabulary/people/people';
import type { ThreadMessage } from '../../thread/conversation';
import { secretConversation } from './secretConversation';

function open(reader: Phone, peer: Phone) {
  const { identity, chats } = reader;
  const friend = { userId: peer.id, displayName: peer.account.displayName } as Friend;
  const conversation = secretConversation(
    createStore({
      friend,
      selfUserId: reader.id,
      identity: { state: identity.get(), controller: identity },
      messages: { state: chats.get(), controller: chats },
      onForwardOut() {},
    }),
  );
  conversation.history.setActive(true);
  conversation.history.request();
  return conversation;
}

const bodies = ({ history }: ReturnType<typeof open>) => history.messages.map(({ body }) => body);

test('two people write in their secret thread, and a message counts as seen once it could be opened', async () => {
  const { settled, until } = createPeople();
  const [ada, ben] = [await settled('Ada'), await settled('Ben')];
  const [hers, his] = [open(ada, ben), open(ben, ada)];
  await until('she can write', () => hers.writing.canPost && hers.history.isLoaded);
  // The message is in view as soon as it arrives, before it has been decrypted.
  const seen: ThreadMessage[] = [];
  his.subscribe(() => {
    const newest = his.history.messages.at(-1);
    if (seen.length > 0 || !newest) return;
    seen.push(newest);
    his.history.see(newest.id);
  });
  hers.writing.send('the code is 4711');
  expect(hers.unsent.sends).toMatchObject([{ body: 'the code is 4711' }]);
  await until('he reads it', () => bodies(his)[0] === 'the code is 4711');
  await until('she sees that', () => hers.people.receipt?.startsWith('Seen'));
  const [arrived] = seen;
  expect(arrived!.sealed).toEqual({ unopened: 'muted' });
  expect(ben.chats.get().threads).toMatchObject([{ unread: 0 }]);

  his.writing.send('which door?', { replyToId: arrived!.id });
  expect(his.unsent.sends).toMatchObject([{ extra: { replyToId: arrived!.id } }]);
  await until('she is asked', () => bodies(hers)[1] === 'which door?');
  expect(hers.history.messages[1]!.replyTo).toMatchObject({ fromUserId: ada.id, body: 'the code is 4711' });

  const parts = () => [
    hers.history.messages,
    hers.unsent.sends,
    hers.unsent.wordings,
    hers.people.resolveAuthor,
  ];
  const before = parts();
  ben.chats.typing(ada.id, true);
  await until('he types', () => hers.people.typingNames.includes('Ben'));
  expect(parts().map((part, i) => part === before[i])).toEqual([true, true, true, true]);
  await until('he is taken to have stopped', () => hers.people.typingNames.length === 0);
});

test('a message that can’t be opened is no longer unread once it was seen, but its sender reads no "Seen"', async () => {
  const { settled, until, lies } = createPeople();
  const [ada, ben] = [await settled('Ada'), await settled('Ben')];
  const his = open(ben, ada);
  his.subscribe(() => his.history.see(his.history.messages.at(-1)?.id ?? null));
  lies.lie('dm', ({ message, ...frame }) => {
    const { envelope, ...row } = message as { readonly envelope: { readonly ct: string } };
    const { ct, header, sig } = envelope as Record<string, unknown>;
    return [{ ...frame, message: { ...row, envelope: { ct, header, sig } } }];
  });
  void ada.chats.sending.send(ben.id, 'hello');
  await until('it is shut', () => ben.reads(ada.id).join() === '[no-key]');
  const [{ ts }] = his.history.messages as [ThreadMessage];
  expect(ben.hosts.lookedAt.upTo(ben.id, ada.id)).toBe(ts);
  expect(ben.wire.filter(({ type }) => type === 'dm-read')).toEqual([]);
});

test('only a phone that isn’t approved yet says that older messages are on other devices', async () => {
  const { settled, phone, letIn } = createPeople();
  const [ada, ben] = [await settled('Ada'), await settled('Ben')];
  const second = phone(ada.account);
  expect(open(second, ben).emptyText).toMatch(/are on your other devices/);
  await letIn(ada, second);
  expect([ada, second].map((one) => open(one, ben).emptyText)).toEqual(['', '']);
});

test('a message that this phone refuses to send stays in the thread, and can be retried or discarded', async () => {
  const { settled, phone, person, until } = createPeople();
  const [ada, ben] = [await settled('Ada'), phone(person('Ben'))];
  const hers = open(ada, ben);
  await until('it is known that he has no secret chats', () => !hers.writing.canPost);
  await until('the answer came', () => ada.chats.sendBlock(ben.id) === 'no-peer-identity');
  hers.writing.send('hello?');
  await until('it is refused', () => hers.unsent.sends.length === 1);
  const [first] = hers.unsent.sends;
  expect(hers.unsent.wordings!.get(first!.nonce)).toMatchObject({
    label: expect.stringContaining('Ben hasn’t set up secret chats yet'),
    retryable: true,
  });
  hers.unsent.retry(first!.nonce);
  await until('it is refused again', () => hers.unsent.sends.some(({ nonce }) => nonce !== first!.nonce));
  hers.unsent.discard(hers.unsent.sends[0]!.nonce);
  expect(hers.unsent.sends).toEqual([]);
});

test('if two devices edit a message at once, the one that came too late says so', async () => {
  const { settled, letIn, until } = createPeople();
  const [ada, ben] = [await settled('Ada'), await settled('Ben')];
  const tablet = await letIn(ada);
  const both = [open(ada, ben), open(tablet, ben)];
  await until('both can write', () =>
    both.every(({ writing, history }) => writing.canPost && history.isLoaded),
  );
  both[0]!.writing.send('helo');
  await until('both show it', () => both.every((one) => bodies(one)[0] === 'helo'));
  const { id } = both[0]!.history.messages[0]!;
  const texts = ['hello', 'hallo'];
  both.forEach(({ actions }, at) => void actions.edit?.(id, texts[at]!, []));
  await until('one of them is stored', () =>
    both.every((one) => bodies(one)[0] === bodies(both[0]!)[0] && texts.includes(bodies(one)[0]!)),
  );
  const isStored = (_: unknown, at: number) => texts[at] === bodies(both[0]!)[0];
  expect(both.map(({ longText }) => longText!.editRejections.get(id))).toEqual(
    both.map((_, at) => (isStored(_, at) ? undefined : 'stale')),
  );
  both.forEach(({ longText }) => void longText!.clearEditRejection(id));
  expect(both.map(({ longText }) => longText!.editRejections.size)).toEqual([0, 0]);
});

test('an edit that the server never confirms says so after a few tries, and is not sent for ever', async () => {
  const { settled, until, lies, clock } = createPeople();
  const [ada, ben] = [await settled('Ada'), await settled('Ben')];
  const hers = open(ada, ben);
  await until('she can write', () => hers.writing.canPost && hers.history.isLoaded);
  hers.writing.send('helo');
  await until('it is there', () => hers.history.messages.length === 1);
  const { id } = hers.history.messages[0]!;
  lies.holdBack('dm-edited');
  // All the requests for rosters may have become too many.
  const refused = { type: 'secret-roster-refused', userId: ben.id, reason: 'rate-limited' };
  lies.lie('secret-roster', (frame) => [frame.userId === ben.id ? refused : frame]);
  hers.actions.edit?.(id, 'hello', []);
  await until('it says so', () => hers.longText!.editRejections.has(id));
  const sent = ada.wire.length;
  await clock.advance(300_000);
  expect(ada.wire).toHaveLength(sent);
});

test('an open thread reacts at once when the server starts or stops taking secret messages', async () => {
  const { settled, until } = createPeople();
  const [ada, ben] = [await settled('Ada'), await settled('Ben')];
  const offer = (secretText: boolean) =>
    ada.hear({ type: 'features-update', features: { secretChats: true, secretV2: true, secretText } });
  offer(false);
  const hers = open(ada, ben);
  const told: boolean[] = [];
  hers.subscribe(() => told.push(hers.writing.canPost));
  offer(true);
  await until('she can write', () => hers.writing.canPost && hers.history.isLoaded);
  told.length = 0;
  offer(false);
  expect(told).toEqual([false]);
});
