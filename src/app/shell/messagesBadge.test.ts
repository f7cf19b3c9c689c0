import { expect, test } from 'vitest';
import { startTestPhone } from '../../phone/doubles/phone';
import { createMessagesBadge } from './messagesBadge';

test("conversations that the list doesn't show have no part in the badge", async () => {
  const { phone, signIn, deliver } = await startTestPhone();
  await signIn();
  const conversations = ['dm', 'group'].flatMap((kind) =>
    ['shown', 'former'].map((id) => ({ kind, id, unread: 2, mentionUnread: 1, lastActivityTs: 1e12 })),
  );
  deliver(
    { type: 'friend-list', friends: [{ userId: 'shown' }] },
    { type: 'group-list', groups: [{ id: 'shown' }] },
    { type: 'conversation-list', conversations },
  );
  const { countUnread, countMentions } = createMessagesBadge();
  expect([countUnread(phone.gateway), countMentions(phone.gateway)]).toEqual([4, 2]);
});
