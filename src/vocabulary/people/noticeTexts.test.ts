import { expect, it } from 'vitest';
import { channelPingLine, escapeNotifText, groupCallWaitingLine } from './noticeTexts';

it('a channel notice leaves out an empty preview', () => {
  expect(channelPingLine({ author: 'Mo', body: '', replyOnly: true })).toBe('Mo replied to you');
  expect(channelPingLine({ author: 'Mo', body: ' hey ' })).toBe('Mo mentioned you: hey');
  expect(groupCallWaitingLine('  ')).toContain('Everyone in the group is');
  expect(groupCallWaitingLine(' Team ')).toContain('Everyone in Team is');
});

it('escapes markup in the text of a notification exactly once', () => {
  expect(escapeNotifText('a<b & c>d &amp;')).toBe('a&lt;b &amp; c&gt;d &amp;amp;');
});
