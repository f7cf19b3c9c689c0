import { View } from 'react-native';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { preparedImage, preparedVideo } from '../../../media/doubles/prepared';
import type { PreparedFile, PreparedPicks, UploadResult } from '../../../media/types';
import { patch } from '../../../state/store';
import { ConnectionWaitContext } from '../../controls/connectionWait';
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
function compose() {
  const all = start();
  const thread = createThread(all.conversation);
  const model = new ComposerModel(thread);
  model.attachments.open();
  const text = () => model.field.store.get().text;
  return { ...all, thread, model, text, tray: () => model.attachments.store.get().tray };
}

const field = page.getByTestId('composer-input');

test('a message takes the picked attachments along, shows its progress, and returns to the composer when it is cancelled', async () => {
  const { conversation, pickMedia, upload, running, finish, send } = start();
  const thread = (
    <View style={{ height: 900 }}>
      <ThreadScreen conversation={conversation} onBack={() => {}} />
    </View>
  );
  const screen = await render(thread);
  pickMedia.mockResolvedValueOnce({
    ...picksOf(preparedImage('a'), preparedVideo('b'), preparedVideo('c')),
    dropped: 1,
    over: 2,
  });
  await page.getByTestId('composer-attach').click();
  await page.getByTestId('composer-attach-gallery').click();
  await expect.element(page.getByText(/^1 item couldn't be attached/)).toBeVisible();
  const notice = page.getByRole('button', { name: /^A message takes up to 10 items — 2 were left out\./ });
  await expect.element(notice).toHaveAccessibleDescription('Dismisses this');
  expect(pickMedia.mock.lastCall?.[0]).toBe(10);
  const remove = page.getByRole('button', { name: 'Remove b.mp4' }).element() as HTMLElement;
  remove.focus();
  remove.click();
  // A screen reader, which had the focus on the button, goes on here.
  await expect.element(field).toHaveFocus();
  await page.getByTestId('tray-retention-1d').click();

  // Leaves the conversation with an unsent draft, and comes back.
  await field.fill('Look');
  await screen.unmount();
  const offline = (isOffline: boolean) => (
    <ConnectionWaitContext value={isOffline}>{thread}</ConnectionWaitContext>
  );
  const { rerender } = await render(offline(true));
  await expect.element(page.getByTestId('tray-retention-1d')).toBeChecked();
  await page.getByTestId('composer-send').click();
  await expect.element(page.getByTestId('uploading-album')).toBeVisible();
  await expect.element(field).toHaveValue('');
  expect(upload.mock.lastCall).toMatchObject([
    { ref: 'dm:ann', retention: '1d', items: [{ id: 'a' }, { id: 'c' }] },
  ]);
  const waits = page
    .getByTestId('uploading-album')
    .getByRole('progressbar', { name: 'Waiting for connection…' });
  await expect.element(waits).toBeVisible();
  await expect.element(page.getByText('Waiting for connection…')).toBeVisible();
  await rerender(offline(false));
  await expect.element(page.getByText('Uploading 0%')).toBeVisible();
  // As large as in the sent message, for which the conversation would otherwise have to make room.
  const album = page.getByTestId('uploading-album').element().firstElementChild!;
  const shapes = [...album.children].map((item) => item.clientWidth / item.clientHeight);
  expect(shapes).toEqual([expect.closeTo(4 / 3, 1), expect.closeTo(16 / 9, 1)]);
  // Over an open keyboard, what is written meanwhile would otherwise be out of view.
  await page.viewport(412, 480);
  expect(album.parentElement!.clientHeight).toBe(album.clientHeight);
  const answer = { ...question, id: '2', ts: Date.now() + 1000 };
  conversation.set({ history: { messages: [question, answer] } });
  await vi.waitFor(() => expect(album.parentElement!.clientHeight).toBe(170));
  await page.viewport(412, 915);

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

test('a message has its final height while its attachments are uploaded', async () => {
  const { conversation, media, pickMedia, finish, send } = start();
  vi.spyOn(media.client, 'isLocal').mockReturnValue(true);
  await render(
    <View style={{ height: 900 }}>
      <ThreadScreen conversation={conversation} onBack={() => {}} />
    </View>,
  );
  pickMedia.mockResolvedValueOnce(picksOf(preparedImage('a'), document));
  await page.getByTestId('composer-attach').click();
  await page.getByTestId('composer-attach-gallery').click();
  await field.fill('Look');
  await page.getByTestId('composer-send').click();
  const height = () => page.getByText('Look').element().closest('[data-row]')!.clientHeight;
  await expect.element(page.getByText('Uploading 0%')).toBeVisible();
  const before = height();
  // Its buttons do nothing yet, so that screen readers leave them out.
  expect(page.getByRole('button', { name: /^Save to…/ }).query()).toBeNull();
  const { w, h } = preparedImage('a');
  const attachments = [sampleAttachment('a', { w, h }), sampleAttachment('plan', { kind: 'file' })];
  finish(SENT);
  await vi.waitFor(() => expect(send).toHaveBeenCalled());
  conversation.set({
    history: { messages: [{ ...question, id: '2', fromUserId: 'me', body: 'Look', attachments }] },
  });
  await expect.element(page.getByRole('button', { name: /^Save to…/ })).toBeEnabled();
  expect(height()).toBe(before);
});

test('a message that fails returns to the composer with its reason and its reply, and can be sent again', async () => {
  const { model, thread, drafts, upload, finish, send, tray, text, pickMedia } = compose();
  pickMedia.mockResolvedValue(picksOf(document));
  await model.attachments.pick('files');
  model.field.type('There');
  patch(thread.state, { replyTarget: question });
  // The composer is on the screen, so the failed message returns to it.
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

test('a send that fails during an edit is reported, since the returned message shows only after the edit', async () => {
  const { model, thread, drafts, upload, finish, showNotice, pickMedia } = compose();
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

test('attachments that stay for the next message, or return, are kept no longer than was chosen for them', async () => {
  const { model, thread, drafts, upload, finish, tray } = compose();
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

test('the reason of a failed upload disappears once all its attachments have been removed', async () => {
  const { model, tray } = compose();
  const { attachments } = model;
  const returned = { tray: [preparedImage('a'), document], retention: null, uploadRefusal: null };
  model.receive({ ...returned, text: '', picked: [], uploadError: 'offline' });
  attachments.remove(0);
  expect([tray(), attachments.store.get().uploadError]).toEqual([[document], 'offline']);
  attachments.remove(0);
  expect(attachments.store.get().uploadError).toBeNull();
});

test('a picture that the server no longer has returns to the draft, with its caption', async () => {
  const { conversation, retentions } = start();
  const held = sampleMedia();
  const attachment = sampleAttachment('a', { w: 40, h: 30 });
  const canvas = new OffscreenCanvas(40, 30);
  canvas.getContext('2d')!.fillRect(0, 0, 40, 30);
  const file = await canvas.convertToBlob({ type: 'image/webp' });
  await held.store.intake().put(attachment, file, 'own');
  retentions.note([attachment], '1d');
  const row = { nonce: 'n', conversation: 'ann', body: 'Look', queuedAt: 2, failed: 'bad-attachments' };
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

test('the number of picks that were left out is shown until the message has been sent', async () => {
  const { model, pickMedia } = compose();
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

test('a photo from the camera is sent at once, and leaves alone what is being written meanwhile', async () => {
  const { model, upload, finish, send, text, prepare } = compose();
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

test('a photo joins the message being written if that is a reply, or if its caption can’t be sent as it is', async () => {
  const { model, thread, upload, text, tray, prepare } = compose();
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

/** Leaves the conversation while its draft has one picture and another one is in preparation. */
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
  // Focus has not been lost.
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

test('an attachment still in preparation when the person returns delays the message, and joins it', async () => {
  const { thread, running, finish, seesAll } = await leaveWhilePreparing();
  expect(running.isBusy()).toBe(true);
  await render(thread);
  await field.fill('Look');
  await expect.element(page.getByText('late.jpg')).toBeVisible();
  await expect.element(page.getByTestId('composer-send')).toBeDisabled();
  finish();
  await seesAll();
  await expect.element(page.getByTestId('composer-send')).toBeEnabled();
});

test('attachments that get ready while the person is elsewhere wait in the draft, and a notice tells what is missing', async () => {
  const { thread, finish, seesAll } = await leaveWhilePreparing();
  finish();
  await expect.element(page.getByTestId('toast')).toHaveTextContent(/^Ann: Film.mp4 is over 64 MB/);
  await render(thread);
  await seesAll();
});

test('attachments that the server no longer takes are removed from the message, with a notice', async () => {
  const { model, conversation, setOffers, tray, pickMedia } = compose();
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
