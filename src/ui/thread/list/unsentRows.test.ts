import { describe, expect, test } from 'vitest';
import type { PendingSend } from '../../../vocabulary/chat/pendingRows';
import { pendingThreadRows } from './unsentRows';

const noon = new Date(2024, 4, 2, 12).getTime();

describe('unconfirmed sends', () => {
  const send = (fields: Partial<PendingSend>): PendingSend => ({
    nonce: 'n',
    conversation: 'bob',
    body: ' hi ',
    queuedAt: noon,
    ...fields,
  });
  const row = (fields: Partial<PendingSend>, lastTs = 0) =>
    pendingThreadRows([send(fields)], 'me', lastTs)[0];

  test('stand after everything else', () => {
    expect(row({}, noon + 5000)).toMatchObject({
      id: 'pending:n',
      fromUserId: 'me',
      body: 'hi',
      ts: noon + 5001,
    });
    expect(row({}, noon - 5000)?.ts).toBe(noon);
  });

  test('can be tried again when they hold no media', () => {
    const attachments = [{ id: 'a' }];
    expect(row({ failed: 'timeout' })).toMatchObject({
      status: 'failed',
      retryable: true,
      failure: 'timeout',
    });
    expect(row({ failed: 'timeout', extra: { attachments }, body: ' ' })).toMatchObject({
      retryable: false,
      body: '',
      attachments,
    });
    // Once the server has deleted their uploads, the media can be uploaded again.
    const refused = { failed: 'bad-attachments', extra: { attachments } };
    expect(row(refused)).toMatchObject({ retryable: false, canTakeBack: true });
    expect(row({ ...refused, failed: 'timeout' })).not.toHaveProperty('canTakeBack');
    expect(row({ failed: 'timeout', sentId: 'm' })).toMatchObject({ status: 'sent', retryable: false });
  });

  test('keep their row while nothing about it changes', () => {
    const sends = [send({})];
    const first = pendingThreadRows(sends, 'me', noon);
    expect(pendingThreadRows(sends, 'me', noon)[0]).toBe(first[0]);
    expect(pendingThreadRows(sends, 'me', noon + 1)[0]?.ts).toBe(noon + 2);
  });
});
