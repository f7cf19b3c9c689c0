import { expect, test } from 'vitest';
import type { ForwardSubject } from '../../ui/thread/forward/forwarding';
import type { ChatPlace } from '../../vocabulary/chat/places';
import { postForward } from './useForwarding';

test('a message goes on with its origin, out of a secret chat without, and not to a channel that is gone', () => {
  const sent: unknown[] = [];
  const gateway = {
    communities: { all: new Map([['club', { channels: [{ id: 'general' }] }]]) },
    chat: ({ id }: ChatPlace) => ({ send: (...message: unknown[]) => sent.push([id, ...message]) }),
  };
  const subject = {
    ref: 'dm:ann',
    messageId: 'm',
    body: 'Hi',
    authorName: 'Ann',
    senderId: 'ann',
    attachments: [],
    priorDropped: 0,
  } as const satisfies ForwardSubject;
  const extras = { forwardOf: { ref: subject.ref, messageId: 'm' } };
  const post = (place: ChatPlace, more: Partial<ForwardSubject> = {}) =>
    postForward({
      gateway: gateway as never,
      subject: { ...subject, ...more },
      destination: { place, name: 'There' },
      extras,
    });
  expect(post({ kind: 'dm', id: 'ben' })).toBeNull();
  expect(post({ kind: 'group', id: 'hike' }, { plain: true })).toBeNull();
  const refusal = () => 'Ann has changed her mind.';
  expect(post({ kind: 'group', id: 'hike' }, { plain: true, refusal })).toBe(refusal());
  expect(post({ kind: 'channel', id: 'general', communityId: 'club' })).toBeNull();
  expect(post({ kind: 'channel', id: 'old', communityId: 'club' })).toMatch(/no longer available/);
  expect(sent).toEqual([
    ['ben', 'Hi', extras],
    ['hike', 'Hi', undefined],
    ['general', 'Hi', extras],
  ]);
});
