import { expect, it } from 'vitest';
import { channelPingLine, escapeNotifText, groupCallWaitingLine } from './noticeTexts';

it('leaves out what a notice has no text for', () => {
  expect(channelPingLine({ author: 'Mo', body: '', replyOnly: true })).toBe('Mo replied to you');
  expect(channelPingLine({ author: 'Mo', body: ' hey ' })).toBe('Mo mentioned you: hey');
  expect(groupCallWaitingLine('  ')).toContain('Everyone in the group is');
  expect(groupCallWaitingLine(' Team ')).toContain('Everyone in Team is');
});

it('escapes each sign once', () => {
  expect(escapeNotifText('a<b & c>d &amp;')).toBe('a&lt;b &amp; c&gt;d &amp;amp;');
});
