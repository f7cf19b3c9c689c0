import { expect, test } from 'vitest';
import type { BotCommands } from '../conversation';
import type { EditState } from './editRules';
import type { SlashEntry } from './slashCommands';
import { type ComposerText, type Submit, sendOptions, submitOf } from './submitRules';

const ping: SlashEntry = { botId: 'b', botName: 'Bot', command: { name: 'ping', description: 'Answers' } };
const say: SlashEntry = {
  botId: 'b',
  botName: 'Bot',
  command: {
    name: 'say',
    description: 'Says it',
    options: [{ name: 'what', description: 'The words', type: 'string', required: true }],
  },
};
const slash = { entries: [ping, say], recents: [] } as unknown as BotCommands;
const edit: EditState = { id: '1', ts: 1, prevDraft: '', prevPicked: [], base: 0 };
const composerOf = (text: string, more: Partial<ComposerText> = {}): ComposerText => ({
  text,
  selection: { start: text.length, end: text.length },
  chosen: null,
  dismissedAt: null,
  ...more,
});

const NO_MEDIA = { attached: 0, picking: false, uploading: false };

test.each<[string, Submit['kind'], Partial<ComposerText>?, EditState?]>([
  ['hello', 'text'],
  [' \n', 'none'],
  [` ${'x'.repeat(30)} `, 'text'],
  ['x'.repeat(31), 'none'],
  ['/pi', 'pick'],
  ['/pi', 'text', { dismissedAt: '/pi' }],
  ['/nothing', 'text'],
  ['/ping\n', 'pick'],
  ['/say hi \n', 'invoke'],
  ['/ping\nis what I typed', 'text'],
  ['/say ', 'refused'],
  ['/say hi', 'invoke'],
  ['/say hi', 'invoke', { selection: { start: 0, end: 7 } }],
  ['/say hi', 'save', {}, edit],
  [' ', 'none', {}, edit],
  ['hello', 'none', {}, { ...edit, gone: true }],
  ['x'.repeat(31), 'none', {}, edit],
])('sending %j is %s', (text, kind, more, editing) => {
  const composer = composerOf(text, more);
  expect(submitOf(composer, editing ?? null, { slash, textCap: 30 }, NO_MEDIA).kind).toBe(kind);
});

test('a text is sent with its reply, and mentions the people whose names are still in it', () => {
  const picked = [
    { userId: 'a', name: 'Ann' },
    { userId: 'b', name: 'Bob' },
  ];
  const writing = { mentionCandidates: picked };
  expect(sendOptions('hi @Bob', picked, { id: '7' }, writing)).toEqual({
    replyToId: '7',
    mentions: [picked[1]],
  });
  expect(sendOptions('hi', picked, null, writing)).toBe(undefined);
});
