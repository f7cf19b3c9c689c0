import { expect, test } from 'vitest';
import type { ThreadMessage, ThreadScreenProps } from '../threadTypes';
import { forwardSubject, messageActions } from './messageActions';

const nothing = () => {};
const effects = {
  reply: nothing,
  forward: nothing,
  edit: nothing,
  copy: nothing,
  select: nothing,
  remove: nothing,
};
const channel = {
  selfUserId: 'me',
  conversationRef: 'chan:1',
  onForward: nothing,
  onPin: nothing,
  onEditMessage: nothing,
  onDeleteMessage: nothing,
  onStopAi: nothing,
} as unknown as ThreadScreenProps;
const mine: ThreadMessage = { id: '1', ts: 1, fromUserId: 'me', body: 'hi' };
const theirs = { ...mine, fromUserId: 'ann' };
const secret = { composerBlock: null, pendingOverrides: new Map(), onForwardOut: nothing };

test.each<[string, ThreadMessage, Partial<ThreadScreenProps>, string]>([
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
    { canPin: false },
    'reply forward copy select',
  ],
  ['pinned', { ...theirs, pinnedAt: 5 }, {}, 'reply forward unpin copy select'],
  ['in a thread to read only', mine, { canPost: false }, 'forward pin copy select delete'],
  ['a throw', { ...mine, dice: { kind: 'die', value: 3 } }, {}, 'reply pin copy select delete'],
  ['without text', { ...mine, body: ' ' }, {}, 'reply pin select delete'],
  [
    'forwarded',
    { ...mine, forwardedFrom: { authorName: 'Ann', sourceKind: 'dm' } },
    {},
    'reply forward pin copy select delete',
  ],
  ['a call', { ...mine, kind: 'call' }, {}, 'reply forward'],
  ['secret', theirs, { secret, onForward: undefined, onPin: undefined }, 'reply forward copy select'],
  [
    'secret and shut',
    { ...mine, sealed: { unopened: 'muted' } },
    { secret, onForward: undefined, onPin: undefined },
    'select delete',
  ],
])('a message %s', (_, message, screen, keys) => {
  const actions = messageActions(message, { ...channel, ...screen }, effects);
  expect(actions.map(({ key }) => key).join(' ')).toBe(keys);
});

test('a message forwarded once more keeps its first author and counts what it lost', () => {
  const forwardedFrom = { authorName: 'Bob', sourceKind: 'dm', droppedAttachments: 2 } as const;
  expect(forwardSubject({ ...theirs, forwardedFrom }, 'whole text', channel)).toMatchObject({
    ref: 'chan:1',
    body: 'whole text',
    authorName: 'Bob',
    senderId: 'ann',
    priorDropped: 2,
  });
});
