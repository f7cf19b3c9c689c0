import { expect, test } from 'vitest';
import { bent } from '../../e2e/doubles/damage';
import type { SecretPendingEdit } from './editing';
import type { SecretPendingSend } from './messageState';
import { parseSecretOutbox, serializeSecretOutbox } from './outboxRecord';

const nonce = 'n'.repeat(22);
const send: SecretPendingSend = {
  clientNonce: nonce,
  peerId: 'ben',
  text: 'hello',
  at: 5,
  state: 'sending',
  sent: true,
  extra: { replyTo: { fromUserId: 'ben', uuid: 'u'.repeat(22) } },
  frame: {
    type: 'secret-dm-send',
    toUserId: 'ben',
    header: 'aGVhZGVy',
    ct: 'Y3Q',
    sig: 's'.repeat(86),
    wraps: [{ sdId: 'd'.repeat(22), wrap: 'w'.repeat(124) }],
    hkWraps: [{ userId: 'ben', hkId: 'h'.repeat(22), wrap: 'k'.repeat(124) }],
    clientNonce: nonce,
  },
};
const edit: SecretPendingEdit = {
  messageId: 'm1',
  peerId: 'ben',
  text: 'corrected',
  uuid: 'u'.repeat(22),
  editSeq: 2,
  allowForwardOut: false,
  extra: {},
};
const numbered = (count: number, text = 'x'): SecretPendingSend[] =>
  Array.from({ length: count }, (_, at) => ({
    clientNonce: `${at}`,
    peerId: 'ben',
    text,
    at,
    state: 'waiting',
  }));

test('waiting messages and edits are restored whole, and for their own account alone', () => {
  const record = JSON.parse(JSON.stringify(serializeSecretOutbox('ada', [send], [edit])));
  expect(parseSecretOutbox(record, 'ada')).toEqual({ sends: [{ ...send, state: 'waiting' }], edits: [edit] });
  expect(parseSecretOutbox(record, 'eve')).toEqual({ sends: [], edits: [] });
  expect(parseSecretOutbox({ ...record, v: 2 }, 'ada').sends).toEqual([]);
  const control = { ...send, text: '', allow: false, state: 'waiting' } as const;
  expect(parseSecretOutbox(serializeSecretOutbox('ada', [control]), 'ada').sends).toEqual([control]);
  const unsealed = { clientNonce: nonce, peerId: 'ben', text: 'hello', at: 5 };
  for (const kept of [
    { ...unsealed, state: 'waiting' },
    { ...unsealed, state: 'failed', reason: 'secret-held' },
  ] as const) {
    expect(parseSecretOutbox(serializeSecretOutbox('ada', [kept]), 'ada').sends).toEqual([kept]);
  }
});

test('the newest waiting messages stay when there is no room for all', () => {
  expect(parseSecretOutbox(serializeSecretOutbox('ada', numbered(300)), 'ada').sends).toHaveLength(300);
  const long = serializeSecretOutbox('ada', numbered(40, '水'.repeat(50_000)))!;
  expect(long.entries.length).toBeGreaterThan(20);
  expect(Buffer.byteLength(JSON.stringify(long))).toBeLessThan(4_194_304);
  expect(long.entries.at(-1)!.at).toBe(39);
});

test('damaged entries are left out, and a frame for somebody else is never taken', () => {
  const record = serializeSecretOutbox('ada', [send], [edit])!;
  for (const damaged of bent(record, 2000)) {
    for (const { frame, peerId, clientNonce } of parseSecretOutbox(damaged, 'ada').sends) {
      if (frame) expect([frame.toUserId, frame.clientNonce]).toEqual([peerId, clientNonce]);
    }
  }
});
