import { expect, test } from 'vitest';
import {
  channelTag,
  dmTag,
  eventTag,
  groupTag,
  muteKeyOf,
  myTimeTag,
  parseNotificationTag,
  sdmTag,
  timeTag,
} from './notificationTags';

test.each([
  ['friends', { kind: 'friends' }, null],
  [dmTag('u1:x'), { kind: 'dm', userId: 'u1:x' }, 'u1:x'],
  [sdmTag('u1'), { kind: 'sdm', userId: 'u1' }, 'u1'],
  [groupTag('g1'), { kind: 'group', groupId: 'g1' }, 'g1'],
  [channelTag('c1', 'ch1'), { kind: 'channel', communityId: 'c1', channelId: 'ch1' }, 'ch1'],
  [eventTag('c1', 'e1'), { kind: 'event', communityId: 'c1', eventId: 'e1' }, 'c1'],
  [timeTag('c1', 'r1'), { kind: 'time', communityId: 'c1', requestId: 'r1' }, null],
  [myTimeTag('c1', '2026-03-31'), { kind: 'mytime', communityId: 'c1' }, null],
])('the tag %s names what it is about and whose mute counts', (tag, parsed, muteKey) => {
  expect(parseNotificationTag(tag)).toEqual(parsed);
  expect(muteKeyOf(tag)).toBe(muteKey);
});

test.each([
  ...['', 'Friends', 'friends:', 'dm:', 'dm', 'group:', 'chan:c1:ch1', 'mytime:c1'],
  ...['event:c1', 'event:c1:', 'event::e1', 'event:c1:e1:x', 'event:c1:e1:'],
])('%j is no tag', (text) => {
  expect(parseNotificationTag(text)).toBeNull();
});
