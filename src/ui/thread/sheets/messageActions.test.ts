import { expect, test } from 'vitest';
import type { MessageOperations, ThreadMessage } from '../conversation';
import { sampleConversation } from '../doubles/sampleThread';
import { forwardSubject, messageActions } from './messageActions';

const conversation = sampleConversation();
const nothing = () => {};
const effects = {
  reply: nothing,
  forward: nothing,
  edit: nothing,
  copy: nothing,
  select: nothing,
  remove: nothing,
};
const channel: MessageOperations = {
  forward: nothing,
  pin: nothing,
  edit: nothing,
  remove: nothing,
  stopAi: nothing,
};
const secret: MessageOperations = { ...channel, forward: undefined, pin: undefined, forwardOut: nothing };
const mine: ThreadMessage = { id: '1', ts: 1, fromUserId: 'me', body: 'hi' };
const theirs = { ...mine, fromUserId: 'ann' };

const photo = { mediaId: 'p', kind: 'image', mime: 'image/webp', name: '', bytes: 1, sha256: '' };

test.each<[string, ThreadMessage, MessageOperations & { canPost?: boolean; carriesMedia?: boolean }, string]>(
  [
    ['own', mine, {}, 'reply forward pin edit copy select delete'],
    ['of somebody else', theirs, {}, 'reply forward pin copy select'],
    [
      'of somebody else, for a moderator',
      theirs,
      { canModerate: true },
      'reply forward pin copy select delete',
    ],
    ['by an AI', { ...theirs, ai: { tokenName: 't' } }, {}, 'reply forward pin copy select stop-ai'],
    [
      'pinned, where pinning is not allowed',
      { ...theirs, pinnedAt: 5 },
      { pin: undefined },
      'reply forward copy select',
    ],
    ['pinned', { ...theirs, pinnedAt: 5 }, {}, 'reply forward unpin copy select'],
    ['in a thread to read only', mine, { canPost: false }, 'forward pin copy select delete'],
    ['a throw', { ...mine, dice: { kind: 'die', value: 3 } }, {}, 'reply pin copy select delete'],
    ['without text', { ...mine, body: ' ', attachments: [photo] }, {}, 'reply pin select delete'],
    [
      'with a picture that can go along',
      { ...mine, body: '', attachments: [photo] },
      { carriesMedia: true },
      'reply forward pin select delete',
    ],
    [
      'forwarded',
      { ...mine, forwardedFrom: { authorName: 'Ann', sourceKind: 'dm' } },
      {},
      'reply forward pin copy select delete',
    ],
    ['a call', { ...mine, kind: 'call' }, {}, 'reply forward'],
    ['a call without a text', { ...mine, kind: 'call', body: '' }, {}, ''],
    ['secret', theirs, secret, 'reply forward copy select'],
    ['secret and shut', { ...mine, sealed: { unopened: 'muted' } }, secret, 'select delete'],
  ],
)('a message %s', (_, message, more, keys) => {
  const actions = messageActions(
    message,
    { canPost: true, carriesMedia: false, ...channel, ...more },
    conversation,
    effects,
  );
  expect(actions.map(({ key }) => key).join(' ')).toBe(keys);
});

test('a message that is forwarded again keeps its first author, and counts the attachments that it lost', () => {
  const forwardedFrom = { authorName: 'Bob', sourceKind: 'dm', droppedAttachments: 2 } as const;
  expect(forwardSubject({ ...theirs, forwardedFrom }, 'whole text', conversation)).toMatchObject({
    ref: 'group:crew',
    body: 'whole text',
    authorName: 'Bob',
    senderId: 'ann',
    priorDropped: 2,
  });
});
