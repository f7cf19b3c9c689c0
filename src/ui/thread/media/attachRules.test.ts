import { expect, test } from 'vitest';
import {
  type AttachMeans,
  attachActions,
  paperclipBehaviour,
  paperclipLabel,
  type SendSituation,
  sendPlan,
  trailingTool,
} from './attachRules';

const [photo, sent] = [{ id: 1 }, { id: 2 }];
const flight = { items: [sent], caption: 'look', emptied: false };
type Case = [string, Partial<SendSituation<object>>, object];
test.each<Case>([
  ['text alone', { raw: ' hi ' }, { kind: 'text' }],
  ['blanks alone', { raw: '  ' }, { kind: 'none' }],
  ['photos, with or without text', { tray: [photo] }, { kind: 'media', items: [photo] }],
  ['while picking', { raw: 'hi', picking: true }, { kind: 'none' }],
  ['new photos during an upload', { raw: 'hi', tray: [photo, sent], flight }, { kind: 'none' }],
  ['the caption under way', { raw: 'look', tray: [sent], flight }, { kind: 'none' }],
  ['another text', { raw: 'hi', tray: [sent], flight: { ...flight, emptied: true } }, { kind: 'text' }],
  [
    'text beside photos without caption',
    { raw: 'hi', flight: { ...flight, caption: ' ' } },
    { kind: 'text' },
  ],
  ['an upload without flight', { raw: 'hi', uploading: true }, { kind: 'text' }],
])('the send button with %s', (_, situation, expected) => {
  const idle = { raw: '', tray: [], picking: false, uploading: false, flight: null };
  expect(sendPlan({ ...idle, ...situation })).toEqual(expected);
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
