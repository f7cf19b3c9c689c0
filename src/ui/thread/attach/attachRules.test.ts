import { expect, test } from 'vitest';
import {
  type AttachMeans,
  attachActions,
  paperclipBehaviour,
  paperclipLabel,
  retentionChoice,
  type SendSituation,
  sendPlan,
  trailingTool,
} from './attachRules';

test.each<[string, Partial<SendSituation>, string]>([
  ['text alone', { text: ' hi ' }, 'text'],
  ['blanks alone', { text: '  ' }, 'none'],
  ['photos, with or without text', { attached: 1 }, 'media'],
  ['text while picking', { text: 'hi', picking: true }, 'none'],
  ['new photos during an upload', { text: 'hi', attached: 1, uploading: true }, 'none'],
  ['text during an upload', { text: 'hi', uploading: true }, 'text'],
])('the send button with %s', (_, situation, expected) => {
  const idle = { text: '', attached: 0, picking: false, uploading: false };
  expect(sendPlan({ ...idle, ...situation })).toBe(expected);
});

test('the retention is what was picked, else what the person prefers, or 30 days', () => {
  const means = { attachable: true, videos: true, files: true, tiers: true, direct: false };
  expect(retentionChoice(means, '1d', '30d')?.value).toBe('1d');
  expect(retentionChoice(means, null, 'direct')).toEqual({ value: '30d', options: ['30d', '1d'] });
  expect(retentionChoice({ ...means, tiers: false }, '1d', '30d')).toBeNull();
});

test.each<[AttachMeans, string, string]>([
  [{ attachable: true, filesEnabled: true, legacyFile: true }, 'sheet', 'Attach a photo or video or a file'],
  [{ attachable: true, filesEnabled: false, legacyFile: false }, 'sheet', 'Attach a photo or video'],
  [{ attachable: false, filesEnabled: true, legacyFile: true }, 'direct', 'Send a file'],
])('the paperclip with %j', (means, behaviour, label) => {
  const actions = attachActions(means);
  expect([paperclipBehaviour(actions), paperclipLabel(actions, true)]).toEqual([behaviour, label]);
});

test('the paperclip hides when nothing can be attached', () => {
  const none = attachActions({ attachable: false, filesEnabled: true, legacyFile: false });
  expect(paperclipBehaviour(none)).toBe('hidden');
});

test('the camera gives way to the format button as soon as something is typed', () => {
  const field = { fmtOpen: false, attachable: true, draft: '' };
  expect(trailingTool(field)).toBe('camera');
  for (const change of [{ draft: ' ' }, { fmtOpen: true }, { attachable: false }]) {
    expect(trailingTool({ ...field, ...change })).toBe('format');
  }
});
