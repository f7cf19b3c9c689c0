import { expect, test } from 'vitest';
import { decodeB64 } from '../../e2e/bytes';
import { WrapError } from '../../e2e/errors';
import { generateDeviceKeyPair, openWrapToEnvelope, wrapForDevice } from '../../e2e/mediaKeys/mediaWrap';
import { createFakeSecureStore } from '../../platform/doubles/secureStore';
import { createStoreCell } from '../../state/storeCell';
import { createDeviceKeyHost } from './deviceKeyHost';

const KEY = 'rozerivu.deviceKey';

function setUp() {
  const store = createFakeSecureStore();
  const start = () => createDeviceKeyHost(createStoreCell(store, KEY));
  return { store, start, host: start() };
}

const contentKey = { key: new Uint8Array(32).fill(7), chunkSize: 65_536 };

test('a session keeps its key through restarts, and a new session gets a new one', async () => {
  const { start, host } = setUp();
  const [first, again] = await Promise.all([host.ensure('s1'), host.ensure('s1')]);
  expect(first).toHaveLength(43);
  expect([again, await start().ensure('s1')]).toEqual([first, first]);
  expect(await host.ensure('s2')).not.toBe(first);
});

test('a media key opens with the session’s key only, and can be handed to another device', async () => {
  const { start, host } = setUp();
  const pub = (await host.ensure('s1'))!;
  const wrap = wrapForDevice(contentKey, 'media', 'key-1', decodeB64(pub)!);
  const envelope = await start().unwrap('media', 'key-1', wrap);
  expect(envelope).toBeTypeOf('string');
  const other = generateDeviceKeyPair();
  const otherPub = Buffer.from(other.publicKey).toString('base64url');
  const handedOn = await host.rewrap('media', 'key-1', wrap, 'key-2', otherPub);
  expect(openWrapToEnvelope(handedOn, 'media', 'key-2', other.secretKey)).toBe(envelope);
  await expect(host.unwrap('media', 'key-1', 'nonsense')).rejects.toThrow(WrapError);
  await host.ensure('s2');
  await expect(host.unwrap('media', 'key-1', wrap)).rejects.toThrow(WrapError);
});

test('a store that can’t be read keeps its key, a damaged record does not', async () => {
  const { store, start, host } = setUp();
  const pub = await host.ensure('s1');
  store.broken = true;
  const shaky = start();
  expect([await shaky.ensure('s2'), await shaky.unwrap('media', 'key', 'wrap')]).toEqual([null, null]);
  store.broken = false;
  expect(await shaky.ensure('s1')).toBe(pub);
  await store.set(KEY, JSON.stringify({ sessionId: 's1', sk: 'A'.repeat(42) }));
  expect(await start().ensure('s1')).not.toBe(pub);
});

test('signing out takes the key, also one that is just being made', async () => {
  const { store, host } = setUp();
  const making = host.ensure('s1');
  const cleared = host.clear();
  const next = host.ensure('s2');
  await Promise.all([making, cleared]);
  expect(JSON.parse((await store.get(KEY)) ?? '{}').sessionId).not.toBe('s1');
  expect(await next).not.toBe(await making);
  await host.clear();
  expect([await store.get(KEY), await host.unwrap('media', 'key', 'wrap')]).toEqual([null, null]);
  await expect(host.rewrap('media', 'key', 'wrap', 'other', 'short')).rejects.toThrow('bad device key');
  const otherPub = Buffer.from(generateDeviceKeyPair().publicKey).toString('base64url');
  await expect(host.rewrap('media', 'key', 'wrap', 'other', otherPub)).rejects.toThrow('no device key');
});
