import { expect, test, vi } from 'vitest';
import { createListeners } from '../../platform/listeners';
import { createStore } from '../../state/store';
import type { Attachment, MediaLoadOutcome } from '../../vocabulary/files/media';
import { ShownFile } from './shownFile';

const attachment: Attachment = {
  mediaId: 'a',
  kind: 'file',
  mime: 'text/plain',
  name: 'a.txt',
  bytes: 4,
  sha256: 'a',
};

/** A file's card, whose downloads end when the test says so. */
function start(loadsByItself = false) {
  const store = createListeners<void>();
  const keys = createListeners<readonly string[] | null>();
  const progress = createStore<ReadonlyMap<string, number>>(new Map());
  let isLocal = false;
  let end: (outcome: MediaLoadOutcome) => void = () => {};
  const ensure = vi.fn(() => {
    progress.set(new Map([['a', 0]]));
    return new Promise<MediaLoadOutcome>((resolve) => {
      end = (outcome) => {
        progress.set(new Map());
        resolve(outcome);
      };
    });
  });
  const file = new ShownFile(attachment, 'ann', {
    client: {
      ensure,
      progress,
      cancel: () => end({ outcome: 'cancelled' }),
      isLocal: () => isLocal,
      loadsByItself: () => loadsByItself,
    },
    sync: { onKeysArrived: keys.add },
    store: { ready: Promise.resolve(), subscribe: store.add },
  });
  return {
    file,
    ensure,
    keys,
    progress,
    end: (outcome: MediaLoadOutcome['outcome']) => end({ outcome }),
    becomes: (state: string) => vi.waitFor(() => expect(file.get()).toBe(state)),
    setLocal(now: boolean) {
      isLocal = now;
      store.call();
    },
  };
}

test('a file is downloaded on request, and again after a failure or a cancel', async () => {
  const { file, ensure, end, becomes, setLocal } = start();
  file.start();
  await Promise.resolve();
  expect([file.get(), ensure.mock.calls.length]).toEqual(['idle', 0]);
  void file.download();
  expect(file.get()).toBe('downloading');
  end('retry');
  await becomes('failed');
  void file.download();
  file.cancel();
  await becomes('idle');
  setLocal(true);
  expect(file.get()).toBe('ready');
  setLocal(false);
  expect(file.get()).toBe('idle');
});

test('a download that another place began is followed, also by a card that comes back', async () => {
  const { file, ensure, end, becomes, progress } = start();
  const leave = file.start();
  progress.set(new Map([['a', 0.5]]));
  expect(file.get()).toBe('downloading');
  leave();
  end('expired');
  progress.set(new Map([['a', 0.7]]));
  expect(ensure).toHaveBeenCalledTimes(1);
  file.start();
  expect([file.get(), ensure.mock.calls.length]).toEqual(['downloading', 2]);
  end('deleted');
  await becomes('deleted');
});

test('a file that comes by itself waits for its key', async () => {
  const { file, ensure, end, becomes, keys } = start(true);
  file.start();
  await becomes('downloading');
  end('need-key');
  await becomes('waiting-key');
  keys.call(['other']);
  expect(ensure).toHaveBeenCalledTimes(1);
  keys.call(null);
  expect([file.get(), ensure.mock.calls.length]).toEqual(['downloading', 2]);
});
