import { describe, expect, it } from 'vitest';
import {
  AI_CAP_ALL,
  aiActivityText,
  aiClusterKey,
  aiDenyConfirm,
  aiExpiryText,
  aiHeldLine,
  aiMcpAddCommand,
  aiPresetCaps,
  aiReachTone,
} from './aiTexts';
import { fullDate } from './dates/timeLabels';

const HOUR = 3_600_000;

describe('the command that adds the server to a tool', () => {
  it('is ready to paste', () => {
    expect(aiMcpAddCommand('https://chat.example:8443/mcp', 'a-B_1.~+/=', 'local')).toBe(
      'claude mcp add --transport http --scope local rozerivu https://chat.example:8443/mcp --header "Authorization: Bearer a-B_1.~+/="',
    );
  });

  it.each([
    ['https://x/$(id)/mcp', 'ok'],
    ['https://x;id', 'ok'],
    ['https://x/\nid', 'ok'],
    ['file:///x', 'ok'],
    ['https://x/mcp', 'a"; id; "'],
    ['https://x/mcp', '`id`'],
    ['https://x/mcp', 'ok\n'],
    ['https://x/mcp', ''],
  ])('is never built from %j and %j', (url, secret) => {
    expect(aiMcpAddCommand(url, secret, 'user')).toBe('');
  });
});

it('says what waits for an answer, in the right number', () => {
  const date = fullDate(0);
  expect([undefined, 0, -1].map((n) => aiHeldLine('Ann', n))).toEqual([undefined, undefined, undefined]);
  expect(aiHeldLine('Ann', 1, 0)).toBe(
    `Ann’s AI has 1 message waiting for you. It arrives if you tap Allow, and is deleted on ${date} if you don’t answer.`,
  );
  expect(aiHeldLine('Ann', 3)).toBe('Ann’s AI has 3 messages waiting for you. They arrive if you tap Allow.');
  expect(aiDenyConfirm('Ann').body).toMatch(/^Their AI/);
  expect(aiDenyConfirm('Ann', 1).body).toMatch(/^The message waiting for you will be deleted unread\. Their/);
});

it('counts the days of an expiry from whole hours', () => {
  const left = [0, 1, 23 * HOUR, 23 * HOUR + 1, 24 * HOUR, 24 * HOUR + 1];
  expect(left.map((ms) => aiExpiryText(ms, 0))).toEqual([
    'Expired',
    'Expires in 1 hour',
    'Expires in 23 hours',
    'Expires in 1 day',
    'Expires in 1 day',
    'Expires in 2 days',
  ]);
});

it('copes with codes that a newer server sends', () => {
  expect(aiActivityText('dm-held', 'Ann')).toBe('Asked to message Ann (held until they answer)');
  expect(aiActivityText('dm-sent', '')).toBe('Sent a message to');
  expect(aiActivityText('toString', 'Ann')).toBe('Did something this app doesn’t know yet');
  expect(aiReachTone('constructor')).toBe('neutral');
  expect([aiPresetCaps('assistant'), aiPresetCaps('new'), AI_CAP_ALL]).toEqual([31, 1, 63]);
});

it('keeps a person and each of their AIs apart', () => {
  const keys = [undefined, { tokenName: 'a' }, { tokenName: 'b' }].map((ai) => aiClusterKey('u', ai));
  expect(new Set(keys).size).toBe(3);
});
