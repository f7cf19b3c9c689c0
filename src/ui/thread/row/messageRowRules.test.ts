import { expect, test } from 'vitest';
import type { ThreadMessage } from '../conversation';
import { sampleMessage } from '../doubles/sampleThread';
import { contentOf, isBare, offersActions, shownBody, wholeLength } from './messageRowRules';

const photo = { mediaId: 'p', kind: 'image', mime: 'image/webp', name: 'p.webp', bytes: 1, sha256: '' };
const quote = { id: 'm0', fromUserId: 'ivo', body: 'hi' };
const dice = { kind: 'die', value: 4 } as ThreadMessage['dice'];

test.each<[string, Partial<ThreadMessage>, string, boolean]>([
  ['words', { body: 'hi' }, 'text', false],
  ['one emoji', { body: ' 🎉 ' }, 'emoji', true],
  ['eight emoji', { body: '🎉🎉🎉🎉 🎉🎉🎉🎉' }, 'emojis 26', true],
  ['nine emoji', { body: '🎉'.repeat(9) }, 'text', false],
  ['an emoji that answers', { body: '🎉', replyTo: quote }, 'text', false],
  ['an emoji with a picture', { body: '🎉', attachments: [photo] }, 'media', false],
  ['a throw', { body: '🎲', dice }, 'dice', true],
  ['a throw that answers', { body: '🎲', dice, replyTo: quote }, 'dice', false],
  ['a game of a newer app', { body: 'x', dice: { kind: 'constructor', value: 1 } as never }, 'text', false],
  ['a sealed throw', { body: 'Key is missing', dice, sealed: { unopened: 'red' } }, 'unopened', false],
])('%s', (_, more, kind, bare) => {
  const message: ThreadMessage = { id: 'a', ts: 1, fromUserId: 'ivo', body: '', ...more };
  const content = contentOf(message);
  expect(content.kind === 'emojis' ? `emojis ${content.size}` : content.kind).toBe(kind);
  expect(isBare('msg', message, content)).toBe(bare);
  expect(isBare('private', message, content)).toBe(false);
});

test('a long text shows its start, whether the server or this device holds the rest', () => {
  const body = 'word '.repeat(600);
  const local = sampleMessage(0, { body });
  expect([wholeLength(local), shownBody(local).length < 2001]).toEqual([3000, true]);
  const remote = sampleMessage(0, { body: 'start', fullLen: 9000 });
  expect([wholeLength(remote), shownBody(remote)]).toEqual([9000, 'start']);
});

test('a message about a started call says so, even without a text', () => {
  expect(shownBody({ id: 'a', ts: 1, fromUserId: 'ivo', kind: 'call', body: '' })).toBe(
    'Started a group call',
  );
});

test('a long press does nothing if there are no actions to offer', () => {
  expect(offersActions({})).toBe(false);
  expect(offersActions({ canModerate: true, stopAi: () => {} })).toBe(false);
  expect(offersActions({ react: () => {} })).toBe(true);
});
