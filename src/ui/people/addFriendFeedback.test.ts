import { expect, test } from 'vitest';
import { createAddFriendFeedback } from './addFriendFeedback';
import { createPeopleGateway, entry, friend } from './doubles/gateway';

test('a request counts as sent only when the list of those sent grows for it', () => {
  const { gateway, deliver, deliverLists, sent } = createPeopleGateway();
  const ann = entry('a', 'Ann');
  const ben = entry('b', 'Ben');
  deliverLists({ outgoing: [ben] });
  const feedback = createAddFriendFeedback(gateway);
  gateway.subscribe(feedback.look);
  feedback.submit('ann#0001');
  expect([sent.at(-1), feedback.get()]).toEqual([{ type: 'friend-request', username: 'ann#0001' }, null]);
  deliverLists({ outgoing: [ben, ann] });
  expect(feedback.get()).toBe('Ann');
  // One cancelled elsewhere: the line stays.
  deliverLists({ outgoing: [ann] });
  expect(feedback.get()).toBe('Ann');
  // Accepted.
  deliverLists({ friends: [friend('a', 'Ann')] });
  expect(feedback.get()).toBe(null);

  // Refused, and then the list grows for another reason.
  feedback.submit('nobody#0000');
  deliver({ type: 'friend-error', error: 'not-found' });
  deliverLists({ outgoing: [ann, ben] });
  expect(feedback.get()).toBe(null);

  deliver({ type: 'friend-error', error: 'not-found' });
  feedback.reset();
  expect(gateway.people.friendError).toBe(null);
});
