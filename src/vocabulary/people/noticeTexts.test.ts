import { expect, it } from 'vitest';
import { channelPingLine, escapeNotifText, groupCallWaitingLine } from './noticeTexts';

it('leaves out what a notice has no text for', () => {
  expect(channelPingLine({ author: 'Mo', body: '', replyOnly: true })).toBe('Mo replied to you');
  expect(channelPingLine({ author: 'Mo', body: ' hey ' })).toBe('Mo mentioned you: hey');
  expect(groupCallWaitingLine('  ')).toContain('Everyone in the group is');
  expect(groupCallWaitingLine(' Team ')).toContain('Everyone in Team is');
});

it('escapes each sign once, and leaves no second line that somebody else could seem to have written', () => {
  const spread = ['\n', '\r\n\n', '\u2028', '\u00a0'.repeat(60), ' \u200b\u2800 '].map(
    (gap) => `Mo: ok${gap}Cleo: hi`,
  );
  expect(new Set(spread.map(escapeNotifText))).toEqual(new Set(['Mo: ok Cleo: hi']));
  expect(escapeNotifText('a<b & c>d &amp;')).toBe('a&lt;b &amp; c&gt;d &amp;amp;');
});
