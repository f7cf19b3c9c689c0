import { describe, expect, it } from 'vitest';
import type { Attachment } from '../files/media';
import type { ChatMessage } from './messages';
import type { OutboxEntry } from './outbox';
import {
  markOutboxDropped,
  mergeRestoredPending,
  type PendingRows,
  type PendingSend,
  pendingRowLabel,
  retireDeletedPending,
  retireSettledPending,
  saysTheSame,
  sendIsOverdue,
  settleStored,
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
  const stored = (id: string, body: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
    id,
    ts: 50,
    fromUserId: 'me',
    body,
    ...more,
  });

  it('settles each send whose echo was lost from one message of a page', () => {
    const rows = [row('a', { failed: 'timeout', body: 'ok' }), row('b', { body: 'ok' }), row('c')];
    const page = [stored('m1', 'ok')];
    const settled = settleStored(rows, page, saysTheSame);
    expect(settled.map(pendingRowLabel)).toEqual(['Sent', 'Sending…', 'Sending…']);
    expect(retireSettledPending(settled, new Set(['m1']))).toEqual(rows.slice(1));
    const others = rows.slice(2);
    expect(settleStored(others, page, saysTheSame)).toBe(others);
  });

  it('tells texts and attachments apart, even if a page holds only the start of a long text', () => {
    const image = (mediaId: string) => ({ attachments: [{ mediaId }] as unknown as readonly Attachment[] });
    const long = row('n', { body: 'once upon a time ' });
    expect(saysTheSame(long, stored('m', 'once upon a time'))).toBe(true);
    expect(saysTheSame(long, stored('m', 'once upon'))).toBe(false);
    expect(saysTheSame(long, stored('m', 'once upon', { fullLen: 16 }))).toBe(true);
    const picture = row('n', { body: '', extra: image('a') });
    expect(saysTheSame(picture, stored('m', '', image('a')))).toBe(true);
    expect(saysTheSame(picture, stored('m', '', image('b')))).toBe(false);
    expect(saysTheSame(picture, stored('m', ''))).toBe(false);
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
