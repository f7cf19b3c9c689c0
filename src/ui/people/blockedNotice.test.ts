import { expect, test } from 'vitest';
import { createFakeSecureStore } from '../../platform/doubles/secureStore';
import { BLOCK_NOTICE_KEY, createBlockNoticeAcks, unacknowledgedBlocked } from './blockedNotice';

test('acknowledged blocked people are remembered, and add to those stored before', async () => {
  const stored = '{"g1":["u1",7,"u2"],"g2":"u3","__proto__":["u9"]}';
  const store = createFakeSecureStore({ [BLOCK_NOTICE_KEY]: stored });
  const acks = createBlockNoticeAcks(store);
  // Called before the stored record has been read.
  expect(acks.ack('g1', ['u5', 'u1'])).toEqual(new Map([['g1', ['u5', 'u1']]]));
  const loaded = await acks.load();
  expect([...loaded]).toEqual([
    ['g1', ['u1', 'u2', 'u5']],
    ['__proto__', ['u9']],
  ]);
  await expect.poll(() => store.get(BLOCK_NOTICE_KEY)).toBe('{"g1":["u1","u2","u5"],"__proto__":["u9"]}');
  expect(unacknowledgedBlocked(['u7', 'u1', 'u2'], new Set(['u1', 'u7']), loaded.get('g1'))).toEqual(['u7']);
});

test.each(['[]', 'null', '5', 'no json'])('the invalid stored record %s is ignored', async (stored) => {
  const acks = createBlockNoticeAcks(createFakeSecureStore({ [BLOCK_NOTICE_KEY]: stored }));
  acks.ack('g', ['u']);
  expect(await acks.load()).toEqual(new Map([['g', ['u']]]));
});
