import { View } from 'react-native';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { preparedImage, preparedVideo } from '../../../media/doubles/prepared';
import type { PreparedFile, PreparedPicks, UploadResult } from '../../../media/types';
import { patch } from '../../../state/store';
import { ComposerModel } from '../composer/composerModel';
import type { ThreadMessage } from '../conversation';
import { sampleAttachment, sampleMedia } from '../doubles/sampleMedia';
import { picksOf, sampleSending } from '../doubles/sampleSending';
import { sampleConversation } from '../doubles/sampleThread';
import { ThreadScreen } from '../ThreadScreen';
import { createThread } from '../threadContext';
import { mediaMeans } from './attachRules';

const question: ThreadMessage = { id: '1', ts: 1, fromUserId: 'ann', body: 'Where was that?' };
const SENT: UploadResult = { ok: true, media: { attachments: [], keys: {} }, tier: '30d' };
const document: PreparedFile = { ...preparedVideo('plan'), name: 'plan.pdf', video: undefined };
const photo = { file: new Blob(['x'], { type: 'image/jpeg' }), name: 'photo.jpg' };

function start() {
  const fake = sampleSending();
  const send = vi.fn();
  const conversation = sampleConversation({
    ref: 'dm:ann',
    title: 'Ann',
    history: { messages: [question] },
    writing: { send },
  });
  conversation.set({ media: fake.media, drafts: fake.drafts });
  return { ...fake, conversation, send };
}

/** The composer without its screen. */
async function compose() {
  const all = start();
  const thread = createThread(all.conversation);
  const model = new ComposerModel(thread);
  model.attachments.open();
  await model.attachments.load();
  const text = () => model.field.store.get().text;
  return { ...all, thread, model, text, tray: () => model.attachments.store.get().tray };
}

const field = page.getByTestId('composer-input');

test('a message takes along what was picked, shows how far it is, and comes back when it is cancelled', async () => {
  const { conversation, pickMedia, upload, running, finish, send } = start();
  const thread = (
    <View style={{ height: 900 }}>
      <ThreadScreen conversation={conversation} onBack={() => {}} />
    </View>
  );
  const screen = await render(thread);
  pickMedia.mockResolvedValueOnce({
    ...picksOf(preparedImage('a'), preparedVideo('b')),
    dropped: 1,
    over: 2,
  });
  await page.getByTestId('composer-attach').click();
  await page.getByTestId('composer-attach-gallery').click();
  await expect.element(page.getByText(/^1 item couldn't be attached/)).toBeVisible();
  const notice = page.getByRole('button', { name: /^A message takes up to 10 items — 2 were left out\./ });
  await expect.element(notice).toHaveAccessibleDescription('Dismisses this');
  expect(pickMedia.mock.lastCall?.[0]).toBe(10);
  await page.getByRole('button', { name: 'Remove b.mp4' }).click();
  await page.getByTestId('tray-retention-1d').click();

  // What stands here unsent waits for the person to return.
  await field.fill('Look');
  await screen.unmount();
  await render(thread);
  await expect.element(page.getByTestId('tray-retention-1d')).toBeChecked();
  await page.getByTestId('composer-send').click();
  await expect.element(page.getByTestId('uploading-album')).toBeVisible();
  await expect.element(field).toHaveValue('');
  expect(upload.mock.lastCall).toMatchObject([{ ref: 'dm:ann', retention: '1d', items: [{ id: 'a' }] }]);
  await expect.element(page.getByText('Uploading 0%')).toBeVisible();

  await field.fill('More soon');
  await page.getByTestId('composer-send').click();
  expect(send.mock.calls).toEqual([['More soon', undefined]]);
  await page.getByTestId('upload-cancel').click();
  await expect.element(page.getByText('Stopping…')).toBeVisible();
  finish({ ok: false, reason: 'upload-failed' });
  await expect.element(field).toHaveValue('Look');
  await expect.element(page.getByRole('button', { name: 'Remove a.webp' })).toBeVisible();
  expect([running.byKey.get().size, send.mock.calls.length]).toEqual([0, 1]);
});

test('what fails comes back with its reason and its reply, and goes out at the second try', async () => {
  const { model, thread, drafts, upload, finish, send, tray, text, pickMedia } = await compose();
  pickMedia.mockResolvedValue(picksOf(document));
  await model.attachments.pick('files');
  model.field.type('There');
  patch(thread.state, { replyTarget: question });
  // The composer of this draft is the one on the screen.
  const leave = drafts.registerLiveComposer(thread.draftKey!, model.receive, () => model.draft());
  model.send();
  expect([text(), tray().length, thread.state.get().replyTarget]).toEqual(['', 0, null]);
  await vi.waitFor(() => expect(upload).toHaveBeenCalledOnce());
  finish({ ok: false, reason: 'offline' });
  await vi.waitFor(() => expect(thread.state.get().replyTarget).toBe(question));
  expect([text(), tray()]).toEqual(['There', [document]]);
  expect(model.attachments.store.get().uploadError).toBe('offline');

  model.send();
  await vi.waitFor(() => expect(upload).toHaveBeenCalledTimes(2));
  finish(SENT);
  await vi.waitFor(() => expect(send).toHaveBeenCalledWith('There', { replyToId: '1', attachments: [] }));
  expect(model.attachments.store.get().uploadError).toBeNull();
  leave();
});

test('a send that fails behind an open edit is told of, since what came back shows only after it', async () => {
  const { model, thread, drafts, upload, finish, showNotice, pickMedia } = await compose();
  pickMedia.mockResolvedValue(picksOf(document));
  await model.attachments.pick('files');
  const leave = drafts.registerLiveComposer(thread.draftKey!, model.receive, () => model.draft());
  model.send();
  model.edits.start({ ...question, fromUserId: 'me' });
  await vi.waitFor(() => expect(upload).toHaveBeenCalledOnce());
  finish({ ok: false, reason: 'offline' });
  await vi.waitFor(() =>
    expect(showNotice.mock.calls).toEqual([["Couldn't send to Ann. It's in your draft."]]),
  );
  leave();
});

test('what is left for the next message, or comes back, is kept no longer than was chosen for it', async () => {
  const { model, thread, drafts, upload, finish, tray } = await compose();
  const { attachments } = model;
  const leave = drafts.registerLiveComposer(thread.draftKey!, model.receive, () => model.draft());
  const many = Array.from({ length: 11 }, (_, at) => preparedImage(`${at}`));
  const draft = { text: '', picked: [], uploadError: null, uploadRefusal: null };
  model.receive({ ...draft, tray: many, retention: 'direct' });
  model.send();
  expect([tray().length, attachments.store.get().retention]).toEqual([1, 'direct']);
  attachments.chooseRetention('30d');
  await vi.waitFor(() => expect(upload).toHaveBeenCalledOnce());
  finish({ ok: false, reason: 'offline' });
  await vi.waitFor(() => expect(tray()).toHaveLength(11));
  expect(attachments.store.get().retention).toBe('direct');
  leave();
});

test('why an upload came back is no longer told when all that came back has been taken out', async () => {
  const { model, tray } = await compose();
  const { attachments } = model;
  const returned = { tray: [preparedImage('a'), document], retention: null, uploadRefusal: null };
  model.receive({ ...returned, text: '', picked: [], uploadError: 'offline' });
  attachments.remove(0);
  expect([tray(), attachments.store.get().uploadError]).toEqual([[document], 'offline']);
  attachments.remove(0);
  expect(attachments.store.get().uploadError).toBeNull();
});

test('a picture that the server no longer has for its message goes back into the draft, with its words', async () => {
  const { conversation, retentions } = start();
  const held = sampleMedia();
  const attachment = sampleAttachment('a', { w: 40, h: 30 });
  const canvas = new OffscreenCanvas(40, 30);
  canvas.getContext('2d')!.fillRect(0, 0, 40, 30);
  const file = await canvas.convertToBlob({ type: 'image/webp' });
  await held.store.intake().put(attachment, file, 'own');
  retentions.note([attachment], '1d');
  const row = { nonce: 'n', toUserId: 'ann', body: 'Look', queuedAt: 2, failed: 'bad-attachments' };
  const unsent = { sends: [{ ...row, extra: { attachments: [attachment], replyToId: '1' } }] };
  const discard = vi.fn();
  conversation.set({
    media: { ...conversation.media!, client: held.media.client, store: held.store },
    unsent: { ...unsent, discard },
  });
  await render(
    <View style={{ height: 900 }}>
      <ThreadScreen conversation={conversation} onBack={() => {}} />
    </View>,
  );
  await page.getByRole('button', { name: 'Put Look back into your draft' }).click();
  await expect.element(page.getByRole('button', { name: 'Remove a.webp' })).toBeVisible();
  await expect.element(field).toHaveValue('Look');
  await expect.element(page.getByRole('button', { name: 'Cancel reply' })).toBeVisible();
  await expect.element(page.getByTestId('tray-retention-1d')).toBeChecked();
  expect(discard.mock.calls).toEqual([['n']]);
});

test('how many picks were left out is told until the message has gone', async () => {
  const { model, pickMedia } = await compose();
  const told = () => model.attachments.store.get();
  for (const picked of [picksOf(), picksOf(preparedImage('a'))]) {
    pickMedia.mockResolvedValueOnce({ ...picked, dropped: 2, over: 1 });
    await model.attachments.pick('media');
    expect(told()).toMatchObject({ dropped: 2, notice: expect.stringContaining('1 was left out') });
    model.field.type('Look');
    model.send();
    expect(told()).toMatchObject({ dropped: 0, notice: null });
  }
});

test('a picture taken for its own sake goes out at once, and leaves what is written meanwhile alone', async () => {
  const { model, upload, finish, send, text, prepare } = await compose();
  prepare.mockResolvedValue(picksOf(preparedImage('shot')));
  model.field.type('Look');
  await model.camera.open();
  model.camera.send(photo, 'Look here');
  expect(text()).toBe('');
  model.field.type('And then');
  await vi.waitFor(() => expect(upload).toHaveBeenCalledOnce());
  finish(SENT);
  await vi.waitFor(() => expect(send).toHaveBeenCalledWith('Look here', { attachments: [] }));
  expect(text()).toBe('And then');
});

test('a picture that answers something, or whose caption can’t go out as it is, joins the message', async () => {
  const { model, thread, upload, text, tray, prepare } = await compose();
  prepare.mockResolvedValueOnce(picksOf(preparedImage('one')));
  model.field.type('Here');
  patch(thread.state, { replyTarget: question });
  await model.camera.open();
  model.camera.send(photo, 'Here it is');
  await vi.waitFor(() => expect(tray()).toHaveLength(1));
  expect(text()).toBe('Here it is');

  patch(thread.state, { replyTarget: null });
  model.attachments.remove(0);
  prepare.mockResolvedValueOnce(picksOf(preparedImage('two')));
  await model.camera.open();
  model.camera.send(photo, 'x'.repeat(2001));
  await vi.waitFor(() => expect(tray()).toHaveLength(1));
  expect(text()).toHaveLength(2001);
  expect(upload).not.toHaveBeenCalled();
});

/** Leaves the conversation, whose draft holds one picture, while another one is made ready. */
async function leaveWhilePreparing() {
  const all = start();
  const thread = (
    <View style={{ height: 900 }}>
      <ThreadScreen conversation={all.conversation} onBack={() => {}} />
    </View>
  );
  const pick = async () => {
    await page.getByTestId('composer-attach').click();
    await page.getByTestId('composer-attach-gallery').click();
  };
  const screen = await render(thread);
  all.pickMedia.mockResolvedValueOnce(picksOf(preparedImage('first')));
  await pick();
  await expect.element(page.getByRole('button', { name: 'Remove first.webp' })).toBeVisible();
  let ready: (picks: PreparedPicks) => void = () => {};
  all.pickMedia.mockImplementationOnce((_room, onPlaceholders) => {
    onPlaceholders?.([{ id: 'late', kind: 'file', name: 'late.jpg', tooBig: false }]);
    return new Promise((resolve) => (ready = resolve));
  });
  await pick();
  await expect.element(page.getByText('late.jpg')).toBeVisible();
  // The keyboard has not lost its place.
  await expect.element(page.getByTestId('composer-attach')).toHaveFocus();
  await screen.unmount();
  const film = { name: 'Film.mp4' };
  const finish = () => ready({ ...picksOf(preparedImage('late')), dropped: 1, tooBig: [film] });
  const seesAll = async () => {
    await expect.element(page.getByRole('button', { name: 'Remove late.webp' })).toBeVisible();
    await expect.element(page.getByText(/^Film.mp4 is over 64 MB/)).toBeVisible();
    await expect.element(page.getByText(/^1 item couldn't be attached/)).toBeVisible();
    const names = page.getByRole('button', { name: /^Remove / }).elements();
    expect(names.map((button) => button.getAttribute('aria-label'))).toEqual([
      'Remove first.webp',
      'Remove late.webp',
    ]);
  };
  return { ...all, thread, finish, seesAll };
}

test('what is still made ready when the person comes back holds the message, and joins it', async () => {
  const { thread, running, finish, seesAll } = await leaveWhilePreparing();
  expect(running.isBusy.get()).toBe(true);
  await render(thread);
  await field.fill('Look');
  await expect.element(page.getByText('late.jpg')).toBeVisible();
  await expect.element(page.getByTestId('composer-send')).toBeDisabled();
  finish();
  await seesAll();
  await expect.element(page.getByTestId('composer-send')).toBeEnabled();
});

test('what is ready while the person is elsewhere waits in the draft, and they hear what is missing', async () => {
  const { thread, finish, seesAll } = await leaveWhilePreparing();
  finish();
  await expect.element(page.getByTestId('toast')).toHaveTextContent(/^Ann: Film.mp4 is over 64 MB/);
  await render(thread);
  await seesAll();
});

test('what the server no longer takes leaves the message with a word', async () => {
  const { model, conversation, setOffers, tray, pickMedia } = await compose();
  const { attachments } = model;
  pickMedia.mockResolvedValue(picksOf(preparedImage('a'), preparedVideo('b'), document));
  await attachments.pick('media');
  const follow = () => attachments.keepPossible(mediaMeans(conversation));
  setOffers({ videos: false });
  follow();
  expect(tray().map((item) => item.kind && item.video)).toEqual([undefined, undefined, undefined]);
  setOffers({ files: false });
  follow();
  expect(tray()).toMatchObject([{ id: 'a' }]);
  expect(attachments.store.get().notice).toMatch(/^Files were removed/);
  conversation.set({ writing: { canAttach: false } });
  follow();
  expect(tray()).toEqual([]);
});
