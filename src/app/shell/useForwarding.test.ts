import { expect, test, vi } from 'vitest';
import type { ForwardDestination, ForwardSubject } from '../../ui/thread/forward/forwarding';
import { postForward } from './useForwarding';

test('a message goes on with its origin, out of a secret chat without, and not to a channel that is gone', () => {
  const gateway = {
    friends: [],
    communities: new Map([['club', { channels: [{ id: 'general' }] }]]),
    sendDm: vi.fn(),
    sendGroupMessage: vi.fn(),
    sendChannelMessage: vi.fn(),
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
  const post = (destination: Partial<ForwardDestination>, more: Partial<ForwardSubject> = {}) =>
    postForward({
      gateway: gateway as never,
      subject: { ...subject, ...more },
      destination: destination as ForwardDestination,
      extras,
    });
  expect(post({ kind: 'dm', id: 'ben' })).toBeNull();
  expect(post({ kind: 'group', id: 'hike' }, { plain: true })).toBeNull();
  const refusal = () => 'Ann has changed her mind.';
  expect(post({ kind: 'group', id: 'hike' }, { plain: true, refusal })).toBe(refusal());
  expect(post({ kind: 'channel', id: 'general', communityId: 'club' })).toBeNull();
  expect(post({ kind: 'channel', id: 'old', communityId: 'club' })).toMatch(/no longer available/);
  expect(gateway.sendDm).toHaveBeenCalledExactlyOnceWith('ben', 'Hi', extras);
  expect(gateway.sendGroupMessage).toHaveBeenCalledExactlyOnceWith('hike', 'Hi', undefined);
  expect(gateway.sendChannelMessage).toHaveBeenCalledExactlyOnceWith('club', 'general', 'Hi', extras);
});
