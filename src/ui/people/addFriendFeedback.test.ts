import { expect, test } from 'vitest';
import { createAddFriendFeedback } from './addFriendFeedback';
import { createPeopleGateway, entry, friend } from './doubles/gateway';

test('a friend request counts as sent only when the list of outgoing requests grows', () => {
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
  // Ben's request is cancelled on another device: the line about Ann stays.
  deliverLists({ outgoing: [ann] });
  expect(feedback.get()).toEqual({ name: 'Ann', isFriend: false });
  // Ann accepts.
  deliverLists({ friends: [friend('a', 'Ann')] });
  expect(feedback.get()).toBe(null);

  // The server refuses a request, and then the list grows for another reason.
  feedback.submit('nobody#0000');
  deliver({ type: 'friend-error', error: 'not-found' });
  deliverLists({ outgoing: [ann, ben] });
  expect(feedback.get()).toBe(null);

  deliver({ type: 'friend-error', error: 'not-found' });
  feedback.reset();
  expect(gateway.people.friendError).toBe(null);
});

test('a request to somebody who has already sent one makes a friend at once', () => {
  const { gateway, deliver, deliverLists } = createPeopleGateway();
  const ann = friend('a', 'Ann');
  deliverLists({ incoming: [entry('a', 'Ann')] });
  const feedback = createAddFriendFeedback(gateway);
  gateway.subscribe(feedback.look);
  feedback.submit('ann#0001');
  deliverLists({ friends: [ann] });
  expect(feedback.get()).toEqual({ name: 'Ann', isFriend: true });
  // A request to somebody who is a friend already is refused by the server.
  feedback.submit('ann#0001');
  deliverLists({ friends: [ann] });
  expect(feedback.get()).toBe(null);
  deliver({ type: 'friend-error', error: 'already-friends' });
  expect(gateway.people.friendError).toBe('already-friends');
});
