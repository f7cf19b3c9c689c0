import { expect, test } from 'vitest';
import type {
  OpenedRowView,
  SecretDmRow,
  SecretPendingSend,
} from '../../../secretchat/messages/messageState';
import { isLocalFailureNonce, localFailureNonce, secretPendingRows } from './secretPending';
import { secretThreadRows } from './secretRows';

const opened = (id: string, body: string, more: Partial<OpenedRowView> = {}): SecretDmRow => ({
  id,
  ts: Number(id),
  fromUserId: 'server-says',
  toUserId: 'me',
  body,
  envelope: null,
  secretRow: {
    state: 'ok',
    red: false,
    kind: 'send',
    deviceLabel: '',
    uuid: `u${id}`,
    fromUserId: 'ann',
    toUserId: 'me',
    sentAt: 1,
    editSeq: 0,
    allowForwardOut: false,
    warnings: [],
    ...more,
  },
});
const shut = (id: string, state: 'opening' | 'earlier' | 'bad-sig', red = false): SecretDmRow => ({
  ...opened(id, ''),
  secretRow: { state, red, warnings: [] },
});
const viewpoint = { selfId: 'me', peerName: 'Ann', hasMore: false };

test('only a friend’s messages warn that their device has been removed since', () => {
  const sent = { warnings: ['removed-device'] } as const;
  const mine = { ...opened('2', 'mine', { ...sent, fromUserId: 'me' }), leaving: true } as const;
  const { rows } = secretThreadRows([opened('1', 'hers', sent), mine], viewpoint);
  const removed = 'Sent from a device that has since been removed from their list.';
  expect(rows.map(({ sealed }) => sealed?.note)).toEqual([removed, undefined]);
  expect(rows[1]).toMatchObject({ leaving: true });
});

test('a message from before a change of keys says whose keys changed', () => {
  const [hers, mine] = [shut('1', 'earlier'), { ...shut('2', 'earlier'), fromUserId: 'me' }];
  const { rows } = secretThreadRows([hers, mine], viewpoint);
  expect(rows.map(({ body }) => body)).toEqual([
    'Sent before their safety number changed — this device can’t check it.',
    'Sent before your keys changed — this device can’t check it.',
  ]);
});

test('a secret message shows what its author signed, and one that can’t be opened only the reason', () => {
  const { rows } = secretThreadRows(
    [
      // The server says that it is edited, and its author doesn’t.
      { ...opened('1', 'hi', { warnings: ['skew'], forwardedFrom: 'Ben' }), editedAt: 2 },
      shut('2', 'bad-sig', true),
      opened('3', '', { kind: 'control', fromUserId: 'me', allowForwardOut: true }),
      opened('4', '', { kind: 'control' }),
    ],
    viewpoint,
  );
  expect(rows).toEqual([
    {
      id: '1',
      ts: 1,
      fromUserId: 'ann',
      body: 'hi',
      sealed: {
        note: 'Its time and the server’s differ by more than 10 minutes.\nWhere it came from is what the sender says — nobody checked it.',
        forwardedLine: 'Forwarded from Ben',
      },
    },
    {
      id: '2',
      ts: 2,
      fromUserId: '',
      body: 'Signature check failed — this message may have been tampered with.',
      sealed: { unopened: 'red' },
    },
    {
      id: '3',
      ts: 3,
      fromUserId: 'me',
      body: 'You allowed forwarding out of this chat.',
      sealed: { system: true },
    },
    {
      id: '4',
      ts: 4,
      fromUserId: 'ann',
      body: 'Ann stopped allowing forwarding out of this chat.',
      sealed: { system: true },
    },
  ]);
});

test('a reply shows its quote once that message has been opened, and no other row is made anew', () => {
  const reply = opened('3', 'yes', { replyTo: { fromUserId: 'ann', uuid: 'u1' } });
  const other = opened('2', 'other');
  const first = secretThreadRows([shut('1', 'opening'), other, reply], viewpoint);
  expect(first.rows[2]).toMatchObject({
    replyTo: { id: '' },
    sealed: { replyMissing: 'Original message isn’t on this device' },
  });
  const before = secretThreadRows([other, reply], { ...viewpoint, hasMore: true }, first.memo);
  expect(before.rows[1]).toMatchObject({ sealed: { replyMissing: 'An earlier message' } });
  const next = secretThreadRows([opened('1', 'sure?'), other, reply], viewpoint, before.memo);
  expect(next.rows[2]!.replyTo).toEqual({ id: '1', fromUserId: 'ann', body: 'sure?' });
  expect(next.rows[2]!.sealed).toEqual({});
  expect(next.rows[1]).toBe(first.rows[1]);
});

test('unsent secret messages say why they wait, and offer another try only where it can help', () => {
  const send = (clientNonce: string, more: Partial<SecretPendingSend> = {}): SecretPendingSend => ({
    clientNonce,
    peerId: 'ann',
    text: clientNonce,
    at: 5,
    state: 'waiting',
    ...more,
  });
  const pending = [
    send('waits'),
    send('fails', { state: 'failed', reason: 'new-in-this-server' }),
    send('elsewhere', { peerId: 'ben' }),
    send('consent', { text: '' }),
  ];
  const local = { nonce: localFailureNonce(5), text: 'refused', at: 6, reason: 'not-enabled' } as const;
  const claimed = secretPendingRows(pending, [local], 'ann', 'Ann', 'not-claimed');
  expect(claimed.rows.map(({ body, failed }) => [body, failed])).toEqual([
    ['waits', undefined],
    ['fails', 'timeout'],
    ['refused', 'timeout'],
  ]);
  const refused = [local.nonce, { label: 'Secret chats aren’t available right now.', retryable: true }];
  expect([...claimed.wordings]).toEqual([refused]);
  const changed = secretPendingRows(pending, [local], 'ann', 'Ann', 'peer-changed');
  expect([...changed.wordings]).toEqual([
    ['fails', { label: 'Ann’s safety number changed. Review it before you send.', retryable: false }],
    refused,
  ]);
  expect(isLocalFailureNonce(local.nonce)).toBe(true);
  expect(localFailureNonce(5)).not.toBe(local.nonce);
});
