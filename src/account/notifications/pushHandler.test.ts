import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { systemClock } from '../../platform/clock';
import { createFakeNotifications } from '../../platform/doubles/notifications';
import { log } from '../../platform/log';
import { notifications } from '../../platform/notifications/notifications';
import { secureStore } from '../../platform/storage/secureStore';
import { base64ToBytes, bytesToBase64 } from '../../vocabulary/base64';
import { createPrefs } from '../prefs';
import { seal } from '../sealed';
import { createMutes, MUTE_FOREVER } from './mutes';
import { clearNotifKey, decryptNotifBlob, getOrCreateNotifKey } from './notifBlob';
import { handlePushMessage, type PushKind } from './pushHandler';

/** The preferences and mutes that the app has stored. */
const [prefs, mutes] = [createPrefs(secureStore), createMutes(secureStore, systemClock)];
let system: ReturnType<typeof createFakeNotifications>;
beforeEach(() => {
  system = createFakeNotifications();
  Object.assign(notifications, system);
});
afterEach(async () => {
  mutes.applyAll([]);
  prefs.set('messageNotifications', true);
  await clearNotifKey();
  vi.restoreAllMocks();
});

async function silence(): Promise<void> {
  prefs.set('messageNotifications', false);
  await vi.waitFor(async () => expect((await prefs.stored()).messageNotifications).toBe(false));
}

/** A payload as the server seals it. */
async function sealed(payload: unknown): Promise<string> {
  const key = base64ToBytes(await getOrCreateNotifKey())!;
  return bytesToBase64(seal(key, new TextEncoder().encode(JSON.stringify(payload))));
}

let count = 0;
/** The ids of the notifications that a push message causes. */
async function shownBy(t: PushKind, tag: string, kind?: string): Promise<string[]> {
  // Each title is new, or the notification would be dropped as a repeat.
  const n = await sealed({ v: 1, c: tag, t: `Title ${++count}`, b: 'Body', k: kind });
  system.told.length = 0;
  await handlePushMessage({ t, n });
  return system.told.map(({ id }) => id);
}

test('messages heed the preference and the mutes, events the mutes, time notices neither', async () => {
  expect(await shownBy('msg', 'dm:ann')).toEqual(['dm:ann']);
  mutes.applyOne('ann', MUTE_FOREVER);
  mutes.applyOne('c', MUTE_FOREVER);
  for (const tag of ['dm:ann', 'sdm:ann']) expect(await shownBy('msg', tag)).toEqual([]);
  expect(await shownBy('msg', 'of-a-newer-server')).toEqual(['of-a-newer-server']);
  expect(await shownBy('event', 'event:c:e')).toEqual([]);
  expect(await shownBy('event', 'event:d:e')).toEqual(['event:d:e']);
  await silence();
  expect(await shownBy('msg', 'dm:ben')).toEqual([]);
  expect(await shownBy('time', 'time:c:r', 'nudge')).toEqual(['time:c:r']);
  expect(system.shown.get('time:c:r')?.actions).toHaveLength(2);
  expect(await shownBy('time', 'time:c:s', 'decided')).toEqual(['time:c:s']);
  expect(system.shown.get('time:c:s')?.actions).toBeUndefined();
});

test('a push message that can’t be decrypted shows a general text, even for a muted community', async () => {
  const n = await sealed({ v: 1, c: 'event:c:e', t: 'Standup', b: '' });
  await clearNotifKey();
  mutes.applyOne('c', MUTE_FOREVER);
  for (const t of ['msg', 'event', 'time']) await handlePushMessage({ t, n });
  await handlePushMessage({ t: 'msg-clear', n });
  expect([...system.shown.keys()]).toEqual(['msg-generic', 'event-generic', 'time-generic']);
  await silence();
  system.shown.clear();
  await handlePushMessage({ t: 'msg' });
  expect(system.shown.size).toBe(0);
});

test('a notification keeps the spoilers of a message covered, though the server doesn’t', async () => {
  const n = await sealed({ v: 1, c: 'dm:ann', t: 'Ann', b: 'He is ||the gardener|| after all' });
  await handlePushMessage({ t: 'msg', n });
  expect(system.shown.get('dm:ann')?.body).toBe('He is [spoiler] after all');
});

test('a message read elsewhere loses its notification, also when the phone hears of both at once', async () => {
  const n = await sealed({ v: 1, c: 'dm:ann', t: 'Ann', b: 'Hi' });
  await Promise.all(['msg', 'msg-clear'].map((t) => handlePushMessage({ t, n })));
  expect(system.told).toHaveLength(1);
  expect(system.shown.size).toBe(0);
});

test('an unknown kind of push message is logged, a missing one isn’t', async () => {
  const warn = vi.spyOn(log, 'warn').mockImplementation(() => {});
  await handlePushMessage({});
  await handlePushMessage({ t: 'toString' });
  expect(warn.mock.calls).toEqual([['[push] unknown wake kind "toString" — this build cannot act on it']]);
});

test('only a whole payload of this version is opened', async () => {
  const good = { v: 1, c: 'dm:ann', t: 'Ann', b: 'hi' };
  expect(await decryptNotifBlob(await sealed({ ...good, k: 5, more: true }))).toEqual({
    c: 'dm:ann',
    t: 'Ann',
    b: 'hi',
  });
  for (const bad of [{ ...good, v: '1' }, { ...good, b: undefined }, null, 'text']) {
    expect(await decryptNotifBlob(await sealed(bad))).toBeNull();
  }
  const text = await sealed(good);
  for (const bad of ['', ' ', 'AAAA', text.slice(4), `${text} `]) {
    expect(await decryptNotifBlob(bad)).toBeNull();
  }
});

test('the key stays until the sign-out; a damaged one is replaced', async () => {
  const key = await getOrCreateNotifKey();
  expect([base64ToBytes(key)?.length, await getOrCreateNotifKey()]).toEqual([32, key]);
  const [, next] = await Promise.all([clearNotifKey(), getOrCreateNotifKey()]);
  expect(next).not.toBe(key);
  await secureStore.set('rozerivu.notifKey', 'damaged');
  expect(base64ToBytes(await getOrCreateNotifKey())).toHaveLength(32);
  vi.spyOn(secureStore, 'get').mockRejectedValue(new Error('broken'));
  expect(await getOrCreateNotifKey()).toBeNull();
});
