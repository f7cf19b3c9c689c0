import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { createMemoryFolder } from '../../platform/doubles/files';
import { createFakeSecureStore } from '../../platform/doubles/secureStore';
import { pendingDone } from '../../platform/storage/pendingWork';
import { createStoreCell } from '../../state/storeCell';
import { type ComposerDraft, type DraftKey, DraftStore } from '../../state/stores/drafts';
import { preparedImage, preparedVideo } from '../doubles/prepared';
import type { PreparedMedia, PreparedPicks, UploadResult } from '../types';
import { keepTrays } from './keptTrays';
import { type MediaMessage, MediaSends } from './mediaSends';
import { RunningSends } from './runningSends';
import { SentRetentions } from './sentRetentions';
import { UnsentMedia } from './unsentMedia';

const KEY: DraftKey = 'me|dm:ann';
const done: UploadResult = { ok: true, media: { attachments: [], keys: { mediaKeys: [] } }, tier: '30d' };
const disk = () => ({ store: createFakeSecureStore(), media: createMemoryFolder() });

/** One run of the app, from its start to its end. */
function start({ store, media } = disk()) {
  const clock = createFakeClock();
  const drafts = new DraftStore(clock);
  drafts.resetDraftsForAccount('me');
  const running = new RunningSends();
  const showNotice = vi.fn();
  const discard = vi.fn();
  const post = vi.fn();
  /** Ends the running upload. */
  let finish: (result: UploadResult) => void = () => {};
  const upload = vi.fn(
    () =>
      new Promise<UploadResult>((resolve) => {
        finish = resolve;
      }),
  );
  let picks: PreparedPicks = { prepared: [preparedImage('shot')], dropped: 0, tooBig: [] };
  const onFull = vi.fn();
  const unsent = new UnsentMedia(createStoreCell(store, 'sends'), () => media, onFull);
  const retentions = new SentRetentions(store);
  const end = keepTrays(drafts, unsent);
  const sends = new MediaSends({
    clock,
    running,
    drafts,
    unsent,
    retentions,
    uploads: { upload, discard },
    picking: { prepare: async () => picks },
    notices: { showNotice },
  });
  const message = (text = ' Look '): MediaMessage => ({
    key: KEY,
    ref: 'dm:ann',
    title: 'Ann',
    text,
    picked: [],
    retention: '1d',
    extras: { replyToId: 'r1' },
    post,
  });
  return {
    sends,
    running,
    drafts,
    unsent,
    retentions,
    end,
    onFull,
    showNotice,
    discard,
    post,
    upload,
    message,
    finish: (result: UploadResult) => finish(result),
    setPicks: (next: PreparedPicks) => {
      picks = next;
    },
    draft: () => drafts.peekDraft<PreparedMedia>(KEY),
    uploading: (times = 1) => vi.waitFor(() => expect(upload).toHaveBeenCalledTimes(times)),
  };
}

test('a message with media goes to the outbox once its media are uploaded, whatever is on the screen', async () => {
  const { sends, running, message, post, finish, uploading, draft } = start();
  const outcome = sends.send(message(), [preparedImage('a'), preparedVideo('b')]);
  expect(sends.send(message(), [preparedImage('c')])).toBeNull();
  expect(running.byKey.get().get(KEY)?.preview).toMatchObject({
    caption: 'Look',
    items: [{ kind: 'image' }, { kind: 'video' }],
  });
  await uploading();
  finish(done);
  expect(await outcome).toEqual({ kind: 'sent', tier: '30d' });
  expect(post.mock.calls).toEqual([['Look', { replyToId: 'r1', attachments: [], mediaKeys: [] }]]);
  expect([running.byKey.get().size, draft()]).toEqual([0, null]);
});

test('the retention chosen for media is known until their message has arrived, also after a restart', async () => {
  const kept = disk();
  const { sends, message, finish, uploading } = start(kept);
  const file = { kind: 'file', mime: 'text/plain', name: 'a', bytes: 1, sha256: 'a' };
  const outcome = sends.send(message(), [preparedImage('a')]);
  await uploading();
  finish({ ...done, media: { ...done.media, attachments: [{ ...file, mediaId: 'day' }] } });
  await outcome;
  await vi.waitFor(async () => expect(await kept.store.get('rozerivu.sentRetentions.v1')).toContain('day'));
  const { retentions } = start(kept);
  const chosen = [{ mediaId: 'day' }, { mediaId: 'else' }, { mediaId: 'else', retention: 'direct' as const }];
  expect(await Promise.all(chosen.map((one) => retentions.of([{ ...file, ...one }])))).toEqual([
    '1d',
    null,
    'direct',
  ]);
});

test('a message that fails goes back into its composer, or into the draft with a notice', async () => {
  const { sends, message, finish, uploading, draft, drafts, showNotice, post } = start();
  const items = [preparedImage('a')];
  const refusal = { reason: 'rate' } as const;
  void sends.send(message(), items);
  await uploading();
  finish({ ok: false, reason: 'refused', refusal });
  await vi.waitFor(() =>
    expect(showNotice).toHaveBeenCalledWith("Couldn't send to Ann. It's in your draft."),
  );
  const returned = {
    text: ' Look ',
    tray: items,
    retention: '1d',
    uploadError: 'refused',
    uploadRefusal: refusal,
  };
  expect(draft()).toMatchObject(returned);

  const receive = vi.fn(() => 'composer' as const);
  drafts.registerLiveComposer(KEY, receive);
  const outcome = sends.send(message(), items);
  await uploading(2);
  finish({ ok: false, reason: 'offline' });
  expect(await outcome).toEqual({ kind: 'returned' });
  expect(receive.mock.calls[0]).toMatchObject([{ tray: items, uploadError: 'offline' }]);
  expect([showNotice.mock.calls.length, post.mock.calls.length]).toEqual([1, 0]);
});

test('a cancelled message comes back without a notice, even when its media were uploaded already', async () => {
  const { sends, running, message, finish, uploading, draft, discard, post, showNotice } = start();
  const outcome = sends.send(message(), [preparedImage('a')]);
  await uploading();
  running.stop(KEY);
  finish(done);
  expect(await outcome).toEqual({ kind: 'returned' });
  expect(draft()).toMatchObject({ uploadError: null, tray: [{ id: 'a' }] });
  expect([discard.mock.calls.length, post.mock.calls.length, showNotice.mock.calls.length]).toEqual([
    1, 0, 0,
  ]);
});

test('a message whose conversation is gone meanwhile leaves nothing behind', async () => {
  const kept = disk();
  const { sends, running, message, finish, uploading, draft, post, showNotice } = start(kept);
  const outcome = sends.send(message(), [preparedImage('a')]);
  await uploading();
  await vi.waitFor(() => expect(kept.media.names()).toHaveLength(1));
  expect([running.lose((key) => key !== KEY), running.lose((key) => key === KEY)]).toEqual([false, true]);
  finish(done);
  expect(await outcome).toEqual({ kind: 'returned' });
  await vi.waitFor(() => expect(kept.media.names()).toEqual([]));
  expect([post.mock.calls.length, draft(), showNotice.mock.calls.length]).toEqual([0, null, 0]);
});

test('a picture from the camera is sent at once, and its text comes back when it can’t be sent', async () => {
  const { sends, running, message, upload, uploading, setPicks, finish, draft, showNotice } = start();
  const capture = { file: new Blob(['x'], { type: 'image/jpeg' }), name: 'photo.jpg', w: 3, h: 4 };
  const outcome = sends.sendCapture(message(), capture);
  // With its size, so that the conversation doesn't move once the picture is prepared.
  const shown = { kind: 'image', name: 'photo.jpg', w: 3, h: 4 };
  expect(running.byKey.get().get(KEY)?.preview).toMatchObject({ items: [shown], replyToId: 'r1' });
  await uploading();
  expect(upload.mock.calls[0]).toMatchObject([{ items: [{ id: 'shot' }] }]);
  finish(done);
  expect(await outcome).toMatchObject({ kind: 'sent' });

  const picks = { prepared: [], dropped: 0, tooBig: [{ name: 'film.mp4' }] };
  setPicks(picks);
  expect(await sends.sendCapture(message(), capture)).toEqual({ kind: 'unusable', picks });
  expect(draft()).toMatchObject({ text: ' Look ', tray: [], uploadError: null });
  expect(await sends.sendCapture(message(''), capture)).toMatchObject({ kind: 'unusable' });
  expect(showNotice.mock.calls.flat()).toEqual([
    "Couldn't send to Ann. It's in your draft.",
    "Couldn't send to Ann. It's in your draft.",
  ]);
});

test('when the app ends on the way, the message stands in its composer after the next start, once', async () => {
  const kept = disk();
  const first = start(kept);
  void first.sends.send(first.message(), [preparedImage('a'), preparedVideo('b', 5000)]);
  await first.uploading();
  await vi.waitFor(() => expect(kept.media.names()).toHaveLength(2));
  const gone = start(kept);
  void gone.sends.send(gone.message('Sent'), [preparedImage('c')]);
  await gone.uploading();
  gone.finish(done);
  await vi.waitFor(() => expect(kept.media.names()).toHaveLength(2));

  first.end();
  gone.end();
  const next = start(kept);
  await next.sends.restore();
  const draft = next.draft() as ComposerDraft<PreparedMedia>;
  expect(draft).toMatchObject({ text: ' Look ', retention: '1d', uploadError: 'upload-failed' });
  expect(next.showNotice.mock.calls).toEqual([["Couldn't send to Ann. It's in your draft."]]);
  expect(draft.tray).toMatchObject([
    { id: 'a', w: 40 },
    { id: 'b', video: { w: 640 } },
  ]);
  expect((await draft.tray[1]!.file.arrayBuffer()).byteLength).toBe(5000);

  next.drafts.stashDraft(KEY, { ...draft, tray: [] });
  await vi.waitFor(() => expect(kept.media.names()).toEqual([]));
  next.end();
  const last = start(kept);
  await last.sends.restore();
  expect(last.draft()).toBeNull();
});

test('a message whose attachments found no room on the disk is told as lost after the next start', async () => {
  const kept = disk();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  kept.media.full = true;
  const first = start(kept);
  void first.sends.send(first.message(''), [preparedImage('a')]);
  await first.uploading();
  await vi.waitFor(() => expect(first.onFull).toHaveBeenCalled());
  first.end();
  const next = start(kept);
  await next.sends.restore();
  const lost = "Couldn't send to Ann. What you attached is lost.";
  expect([next.draft(), next.showNotice.mock.calls]).toEqual([null, [[lost, { priority: true }]]]);
  vi.restoreAllMocks();
});

test('attachments in a composer outlive each restart of the app, until they are sent or removed', async () => {
  const kept = disk();
  const first = start(kept);
  const [a, b] = [preparedImage('a'), preparedVideo('b')];
  const draft = {
    text: 'Look',
    picked: [],
    retention: '1d',
    uploadError: null,
    uploadRefusal: null,
  } as const;
  first.drafts.stashDraft(KEY, { ...draft, tray: [a, b] });
  await vi.waitFor(() => expect(kept.media.names()).toHaveLength(2));
  first.drafts.stashDraft(KEY, { ...draft, tray: [b] });
  await vi.waitFor(() => expect(kept.media.names()).toHaveLength(1));
  first.end();

  for (let run = 0; run < 2; run++) {
    const next = start(kept);
    await next.sends.restore();
    // The text is kept with the other drafts.
    expect(next.draft()).toMatchObject({ text: '', retention: '1d', uploadError: null, tray: [{ id: 'b' }] });
    next.end();
  }

  const last = start(kept);
  await last.sends.restore();
  const { tray } = last.drafts.takeDraft<PreparedMedia>(KEY)!;
  void last.sends.send(last.message(), tray);
  last.drafts.noteWriting();
  await last.uploading();
  // The file is read during the upload.
  expect((await tray[0]!.file.arrayBuffer()).byteLength).toBe(100);
  expect(kept.media.names()).toHaveLength(1);
  last.finish(done);
  await vi.waitFor(() => expect(kept.media.names()).toEqual([]));
});

test('a disk too full for copies of the attachments is reported once, until there is room again', async () => {
  const kept = disk();
  const { drafts, onFull } = start(kept);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const draft = { text: '', picked: [], retention: null, uploadError: null, uploadRefusal: null };
  const add = (ids: string) => {
    const tray = [...ids].map((id) => preparedImage(id));
    drafts.stashDraft(`me|dm:${ids}`, { ...draft, tray });
  };
  const filled = () => kept.media.names('sending/').length;
  kept.media.full = true;
  add('ab');
  await vi.waitFor(() => expect(console.warn).toHaveBeenCalledTimes(2));
  expect([filled(), onFull.mock.calls.length]).toEqual([0, 1]);
  kept.media.full = false;
  add('c');
  await vi.waitFor(() => expect(filled()).toBe(1));
  kept.media.full = true;
  add('d');
  await vi.waitFor(() => expect(onFull).toHaveBeenCalledTimes(2));
  vi.restoreAllMocks();
});

test.for([
  ['all', 0],
  ['some', 1],
] as const)(
  'a message that went out just before the app ended, with %s of its files deleted, does not come back',
  async ([, left]) => {
    const kept = disk();
    const { drafts, sends, message, uploading, finish, end } = start(kept);
    const tray = [preparedImage('a'), preparedImage('b')];
    const draft = { text: '', picked: [], retention: null, uploadError: null, uploadRefusal: null };
    drafts.stashDraft(KEY, { ...draft, tray });
    await vi.waitFor(() => expect(kept.media.names()).toHaveLength(2));
    const outcome = sends.send(message(), tray);
    drafts.takeDraft(KEY);
    drafts.noteWriting();
    await uploading();
    await vi.waitFor(async () => expect(await kept.store.get('sends')).toContain(' Look '));
    const noted = await kept.store.get('sends');
    finish(done);
    await outcome;
    await vi.waitFor(() => expect(kept.media.names()).toEqual([]));
    end();
    await kept.store.set('sends', noted!);
    for (const { id, file } of tray.slice(0, left)) await kept.media.write(`sending/${id}`, file);
    const next = start(kept);
    await next.sends.restore();
    expect(next.draft()).toBeNull();
  },
);

test('signing out leaves nothing of what is still being copied', async () => {
  const kept = disk();
  const { drafts, unsent, end } = start(kept);
  const tray = Array.from({ length: 10 }, (_, at) => preparedImage(`${at}`));
  const draft = { text: '', picked: [], retention: null, uploadError: null, uploadRefusal: null };
  drafts.stashDraft(KEY, { ...draft, tray });
  // The folder works in order: by now the first files have been copied, and the last haven't.
  await kept.media.write('one', new Blob(['x']));
  await kept.media.write('two', new Blob(['x']));
  expect(kept.media.names('sending/').length).toBeLessThan(tray.length);
  const wiped = kept.media.deleteAll('');
  end();
  unsent.forget();
  await wiped;
  // After these writes, every copy that was still waiting is done too.
  for (const _ of tray) await kept.media.write('last', new Blob(['x']));
  expect(kept.media.names()).toEqual(['last']);
});

test('a change of account ends running sends, and their late results change nothing', async () => {
  const { sends, running, message, uploading, finish, post, draft, showNotice } = start();
  const outcome = sends.send(message(), [preparedImage('a')]);
  await uploading();
  running.endAll();
  finish(done);
  expect(await outcome).toEqual({ kind: 'returned' });
  expect([post.mock.calls.length, draft(), showNotice.mock.calls.length]).toEqual([0, null, 0]);
  expect(running.isBusy()).toBe(false);
});

test('attachments in a composer pass to the next window while they are being copied, and being restored', async () => {
  const kept = disk();
  const draft = { text: '', picked: [], retention: null, uploadError: null, uploadRefusal: null };
  const takeOver = async ({ end, unsent }: ReturnType<typeof start>) => {
    end();
    unsent.setAside();
    await pendingDone();
  };
  const first = start(kept);
  first.drafts.stashDraft(KEY, { ...draft, tray: [preparedImage('a')] });
  await takeOver(first);
  const second = start(kept);
  const restored = second.sends.restore();
  await takeOver(second);
  await restored;
  const third = start(kept);
  await third.sends.restore();
  expect(third.draft()?.tray).toMatchObject([{ id: 'a' }]);
});

test('attachments in a composer outlive a start at which the store could not be read', async () => {
  const kept = disk();
  const draft = { text: '', picked: [], retention: null, uploadError: null, uploadRefusal: null };
  const first = start(kept);
  first.drafts.stashDraft(KEY, { ...draft, tray: [preparedImage('a')] });
  await vi.waitFor(() => expect(kept.media.names()).toHaveLength(1));
  first.end();

  kept.store.broken = true;
  const next = start(kept);
  await next.sends.restore();
  next.end();
  kept.store.broken = false;

  const last = start(kept);
  await last.sends.restore();
  expect(last.draft()?.tray).toMatchObject([{ id: 'a' }]);
});
