import { describe, expect, it } from 'vitest';
import type { OutboxEntry } from './outbox';
import {
  markOutboxDropped,
  mergeRestoredPending,
  type PendingRows,
  type PendingSend,
  pendingRowLabel,
  retireDeletedPending,
  retireSettledPending,
  sendIsOverdue,
  settlePendingByNonce,
} from './pendingRows';
import { requestStillPending } from './timing';

const row = (nonce: string, more: Partial<PendingSend> = {}): PendingSend => ({
  nonce,
  conversation: 'ann',
  body: nonce,
  queuedAt: 10,
  ...more,
});
const entry = (nonce: string, queuedAt: number, more: object = {}): OutboxEntry => ({
  msg: { type: 'dm-send', toUserId: 'ann', body: nonce, clientNonce: nonce, ...more },
  queuedAt,
});

describe('rows that come back from the outbox', () => {
  it('restores each send once, in the order of their times, with what a retry needs', () => {
    const rows: PendingRows = new Map([['ann', [row('late', { queuedAt: 30 })]]]);
    const entries = [
      entry('early', 20, { replyToId: 'm1' }),
      entry('late', 30),
      entry('x', 5, { type: 'group-send' }),
    ];
    const restored = mergeRestoredPending(rows, entries);
    expect(restored.get('ann')).toEqual([
      row('early', { queuedAt: 20, extra: { replyToId: 'm1' } }),
      row('late', { queuedAt: 30 }),
    ]);
    expect(mergeRestoredPending(restored, entries)).toBe(restored);
  });

  it('keeps the community of a channel send out of the extra fields', () => {
    const msg = { type: 'channel-send', communityId: 'c', channelId: 'ch', body: 'hi', clientNonce: 'n' };
    const restored = mergeRestoredPending(new Map(), [{ msg, queuedAt: 1 }], 'channel-send');
    expect(restored.get('ch')).toEqual([
      { nonce: 'n', conversation: 'ch', communityId: 'c', body: 'hi', queuedAt: 1 },
    ]);
  });

  it('marks dropped sends, but neither sent nor refused ones', () => {
    const rows: PendingRows = new Map([
      [
        'ann',
        [row('t', { failed: 'timeout' }), row('r', { failed: 'throttled' }), row('s', { sentId: 'm' })],
      ],
    ]);
    const marked = markOutboxDropped(rows, [entry('t', 1), entry('r', 1), entry('s', 1), entry('new', 40)]);
    expect(marked.get('ann')?.map((r) => [r.nonce, r.failed])).toEqual([
      ['t', 'outbox-dropped'],
      ['r', 'throttled'],
      ['s', undefined],
      ['new', 'outbox-dropped'],
    ]);
    expect(markOutboxDropped(marked, [entry('r', 1)])).toBe(marked);
  });
});

describe('settling pending rows', () => {
  it('settles a send whose echo was lost from the page that holds its message', () => {
    const rows = [row('a', { failed: 'timeout' }), row('b')];
    const page = [
      { id: 'm1', ts: 50, fromUserId: 'me', clientNonce: 'a' },
      { id: 'm2', ts: 51, fromUserId: 'ann', clientNonce: 'b' },
    ];
    const settled = settlePendingByNonce(rows, page, 'me');
    expect(settled.map(pendingRowLabel)).toEqual(['Sent', 'Sending…']);
    expect(retireSettledPending(settled, new Set(['m1', 'm2']))).toEqual([row('b')]);
    expect(settlePendingByNonce(settled, page, 'me')).toBe(settled);
  });

  it('retires a sent row once its message is loaded, passed by or deleted', () => {
    const rows = [row('a', { sentId: 'm1', sentTs: 50 }), row('b')];
    expect(retireSettledPending(rows, new Set(), 50)).toBe(rows);
    expect(retireSettledPending(rows, new Set(), 51)).toEqual([row('b')]);
    const all: PendingRows = new Map([['ann', [rows[0]!]]]);
    expect(retireDeletedPending(all, 'm1')).toEqual(new Map());
    expect(retireDeletedPending(all, 'm2')).toBe(all);
  });

  it('counts only live time towards the time limit', () => {
    expect(sendIsOverdue(10, 99_000, undefined)).toBe(false);
    expect(sendIsOverdue(10, 20_000, 5001)).toBe(false);
    expect(sendIsOverdue(10, 20_001, 5001)).toBe(true);
    expect(sendIsOverdue(undefined, 99_000, 0)).toBe(false);
  });
});

it('a request whose time lies in the future does not block a repeat', () => {
  expect([undefined, 101, 100, 91, 90].map((at) => requestStillPending(at, 100, 10))).toEqual([
    false,
    false,
    true,
    true,
    false,
  ]);
});
