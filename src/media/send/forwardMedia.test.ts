import { expect, test, vi } from 'vitest';
import type { Attachment, MediaLoadOutcome } from '../../vocabulary/files/media';
import type { UploadResult } from '../types';
import { createForwardMedia, type ForwardMediaHosts } from './forwardMedia';
import { RunningSends } from './runningSends';
import type { UploadJob } from './upload';

const image = (mediaId: string, more: Partial<Attachment> = {}): Attachment => ({
  mediaId,
  kind: 'image',
  mime: 'image/webp',
  name: `${mediaId}.webp`,
  bytes: 4,
  sha256: 'a',
  ...more,
});

function start(hosts: Partial<ForwardMediaHosts> = {}) {
  const outcomes = new Map<string, MediaLoadOutcome['outcome']>();
  const discard = vi.fn();
  let tier: string | undefined = '30d';
  const upload = vi.fn(async ({ items }: UploadJob): Promise<UploadResult> => {
    const attachments = items.map((item) => image(`new-${item.name}`));
    const mediaKeys = attachments.map(({ mediaId }) => ({ mediaId, keyEnvelope: 'k' }));
    return { ok: true, tier, media: { attachments, keys: { mediaKeys } } };
  });
  const carry = createForwardMedia({
    uploads: { upload, discard },
    sends: new RunningSends(),
    store: { localFile: async () => new Blob(['four']), directNameOf: () => 'kept here.webp' },
    fetch: async ({ mediaId }) => ({ outcome: outcomes.get(mediaId) ?? 'ready' }),
    selfId: () => 'me',
    takes: () => ({ files: true, videos: true, direct: true }),
    isTiered: () => true,
    choice: () => '30d',
    ...hosts,
  });
  const forward = (attachments: readonly Attachment[], body = 'Hi', signal = new AbortController().signal) =>
    carry({ body, attachments, senderId: 'ann' }, 'dm:bob', 'wait', signal);
  return {
    outcomes,
    discard,
    upload,
    forward,
    grant: (next: string | undefined) => {
      tier = next;
    },
  };
}

test('a forward uploads the attachments that are here, leaves out lost ones, and reports those still to be waited for', async () => {
  const { outcomes, upload, forward } = start();
  outcomes.set('b', 'deleted');
  const carried = await forward([image('a'), image('b'), image('c', { kind: 'voice' })]);
  expect(carried).toMatchObject({
    extras: { attachments: [{ mediaId: 'new-a.webp' }], mediaKeys: [{ mediaId: 'new-a.webp' }] },
    leftBehind: 2,
  });
  expect(upload.mock.calls[0]).toMatchObject([{ ref: 'dm:bob', retention: '30d', items: [{ bytes: 4 }] }]);

  outcomes.set('a', 'need-key');
  expect(await forward([image('a')])).toMatchObject({ problem: { without: { mode: 'drop', count: 1 } } });
  expect((await forward([image('a')], '')).problem).not.toHaveProperty('without');
  expect(await forward([image('b')], '')).toMatchObject({ problem: { retryable: false } });
  expect(await forward([image('b')])).toMatchObject({ extras: {}, leftBehind: 1 });
});

test('a Direct-only item comes from this device alone, under the name that it has here', async () => {
  const direct = image('a', { retention: 'direct', name: '' });
  const here = start({ fetch: () => Promise.reject(new Error('No server has it')) });
  here.grant('direct');
  expect(await here.forward([direct])).toMatchObject({ leftBehind: 0 });
  expect(here.upload.mock.calls[0]).toMatchObject([
    { retention: 'direct', items: [{ name: 'kept here.webp' }] },
  ]);
  const gone = start({ store: { localFile: async () => null, directNameOf: () => null } });
  expect(await gone.forward([direct])).toMatchObject({ leftBehind: 1 });
});

test('media that were to be deleted after a day are never forwarded for longer', async () => {
  const { forward, discard, grant } = start();
  const mixed = [image('a', { retention: '1d' }), image('b')];
  expect(await forward(mixed)).toMatchObject({
    extras: { attachments: [{ mediaId: 'new-b.webp' }], mediaKeys: [{ mediaId: 'new-b.webp' }] },
    leftBehind: 1,
  });
  expect(discard.mock.calls).toMatchObject([[[{ mediaId: 'new-a.webp' }]]]);
  expect(await forward(mixed.slice(0, 1))).toMatchObject({ extras: {}, leftBehind: 1 });
  expect(await forward(mixed.slice(0, 1), ' ')).toMatchObject({ problem: { retryable: true } });
  grant('1d');
  expect(await forward(mixed)).toMatchObject({ leftBehind: 0 });
});

test('a refused upload says whether to try again, and a closed sheet leaves nothing behind', async () => {
  const { upload, forward, discard } = start();
  upload.mockResolvedValueOnce({ ok: false, reason: 'refused', refusal: { reason: 'denied' } });
  expect(await forward([image('a')])).toEqual({
    problem: {
      text: "You can't post attachments there.",
      retryable: false,
      without: { mode: 'none', count: 1 },
    },
  });

  const closing = new AbortController();
  upload.mockImplementationOnce(async () => {
    closing.abort();
    return { ok: true, media: { attachments: [image('new')], keys: {} } };
  });
  await expect(forward([image('a')], 'Hi', closing.signal)).rejects.toThrow();
  expect(discard.mock.calls).toMatchObject([[[{ mediaId: 'new' }]]]);
});
