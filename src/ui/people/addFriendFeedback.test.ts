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
  expect(feedback.get()).toEqual({ name: 'Ann', isFriend: false });
  // One cancelled elsewhere: the line stays.
  deliverLists({ outgoing: [ann] });
  expect(feedback.get()).toEqual({ name: 'Ann', isFriend: false });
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

test('somebody who had asked already is a friend at once, and the card says so', () => {
  const { gateway, deliver, deliverLists } = createPeopleGateway();
  const ann = friend('a', 'Ann');
  deliverLists({ incoming: [entry('a', 'Ann')] });
  const feedback = createAddFriendFeedback(gateway);
  gateway.subscribe(feedback.look);
  feedback.submit('ann#0001');
  deliverLists({ friends: [ann] });
  expect(feedback.get()).toEqual({ name: 'Ann', isFriend: true });
  // Who was a friend before is told of the refusal instead.
  feedback.submit('ann#0001');
  deliverLists({ friends: [ann] });
  expect(feedback.get()).toBe(null);
  deliver({ type: 'friend-error', error: 'already-friends' });
  expect(gateway.people.friendError).toBe('already-friends');
});
