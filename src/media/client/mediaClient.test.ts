import { expect, test, vi } from 'vitest';
import { createFakeAppState } from '../../platform/doubles/appState';
import { createFakeClock } from '../../platform/doubles/clock';
import { createMemoryFolder } from '../../platform/doubles/files';
import type { Attachment } from '../../vocabulary/files/media';
import type { Friend } from '../../vocabulary/people/people';
import { createMediaStore } from '../store/mediaStore';
import type { ExpectedFile, ReceiveOptions, ScratchFile } from '../types';
import { createMediaClient } from './mediaClient';

const attachment = (mediaId: string, kind = 'image', bytes = 100): Attachment => ({
  mediaId,
  kind,
  mime: kind === 'image' ? 'image/png' : 'video/mp4',
  name: '',
  bytes,
  sha256: mediaId,
});

/** A client whose downloads end when the test says so. */
function start() {
  const folder = createMemoryFolder();
  const store = createMediaStore({ media: () => folder, clock: createFakeClock() });
  const running = new Map<string, { readonly options: ReceiveOptions; fail(): void }>();
  const begun: string[] = [];
  const receiveFile = (_source: object, { sha256: id }: ExpectedFile, options: ReceiveOptions = {}) =>
    new Promise<ScratchFile>((_resolve, reject) => {
      begun.push(id);
      const fail = () => reject(new Error('The line broke'));
      running.set(id, { options, fail });
      options.signal?.addEventListener('abort', fail);
    });
  const settings = { features: { mediaAttachments: true }, autoDownloadFromFriends: true };
  const client = createMediaClient({
    sync: {
      requestUrl: async (mediaId) => ({
        ok: true,
        mediaId,
        url: 'https://a.example',
        expiresAt: 0,
        keyEnvelope: '',
      }),
      reportBadReserve() {},
      onReconnect: () => () => {},
    },
    io: { receiveFile },
    store,
    features: () => settings.features,
    selfId: () => 'me',
    friends: () => [{ userId: 'ann', status: 'online', mobile: true } as Friend],
    prefs: () => settings,
    appState: createFakeAppState(),
  });
  const until = (count: number) => vi.waitFor(() => expect(begun.length).toBe(count));
  return { client, store, running, begun, until, settings };
}

test('a few pictures come at a time, the last asked for first, and none for a tile that has gone', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { client, running, begun, until } = start();
  const gone = new AbortController();
  const ids = ['a', 'b', 'c', 'd', 'e', 'f', 'g'];
  const outcomes = ids.map((id) =>
    client.ensure(attachment(id), 'ann', id === 'f' ? gone.signal : undefined),
  );
  const twice = client.ensure(attachment('e'), 'ann');
  await until(4);
  gone.abort();
  expect(await outcomes[5]).toEqual({ outcome: 'cancelled' });
  running.get('a')!.fail();
  expect(await outcomes[0]).toEqual({ outcome: 'retry' });
  await until(5);
  running.get('b')!.fail();
  await until(6);
  expect(begun).toEqual(['a', 'b', 'c', 'd', 'e', 'g']);
  running.get('e')!.fail();
  expect(await Promise.all([twice, outcomes[4]])).toEqual([{ outcome: 'retry' }, { outcome: 'retry' }]);
  client.dispose();
});

test('a file download shows its progress, and ends when it is cancelled, unsent or its account signs out', async () => {
  const { client, store, running, until } = start();
  const load = () => client.ensure(attachment('v', 'video'), 'ann');
  const first = load();
  expect([client.progress.get().get('v'), client.isAtWork()]).toEqual([0, true]);
  await until(1);
  running.get('v')!.options.onProgress?.(0.257);
  expect(client.progress.get().get('v')).toBe(0.25);
  client.cancel('v');
  const second = load();
  expect(await first).toEqual({ outcome: 'cancelled' });
  await until(2);
  // The end of the first download takes nothing from the second.
  expect(client.progress.get().has('v')).toBe(true);
  await store.dropUnsent(['v'], false);
  expect(await second).toEqual({ outcome: 'cancelled' });
  const third = load();
  client.endAll();
  expect([await third, client.isAtWork()]).toEqual([{ outcome: 'cancelled' }, false]);
});

test('a download that was cancelled waits until it is asked for', async () => {
  const { client } = start();
  const file = attachment('f', 'file');
  const first = client.ensure(file, 'me');
  client.cancel('f');
  expect([(await first).outcome, client.loadsByItself(file, 'me')]).toEqual(['cancelled', false]);
  void client.ensure(file, 'me');
  expect(client.loadsByItself(file, 'me')).toBe(true);
  client.endAll();
});

test('what comes without a tap depends on who sent it, what it is and what was chosen', async () => {
  const { client, settings } = start();
  const [image, file] = [attachment('i'), attachment('f', 'file', 8_388_608)];
  const byItself = () =>
    ['me', 'ann', 'eve'].map((sender) => [
      client.loadsByItself(image, sender),
      client.loadsByItself(file, sender),
    ]);
  expect(byItself()).toEqual([
    [true, true],
    [true, false],
    [false, false],
  ]);
  expect(client.loadsByItself({ ...file, bytes: file.bytes + 1 }, 'me')).toBe(false);
  settings.autoDownloadFromFriends = false;
  expect(byItself()).toEqual([
    [false, true],
    [false, false],
    [false, false],
  ]);
  settings.features.mediaAttachments = false;
  expect(byItself().flat()).not.toContain(true);
  expect(await client.ensure(image, 'ann')).toEqual({ outcome: 'retry' });
  expect(['ann', 'eve'].map(client.senderOnPhoneOnly)).toEqual([true, false]);
});
