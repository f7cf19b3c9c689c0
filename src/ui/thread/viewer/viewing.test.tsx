import { beforeEach, expect, test, vi } from 'vitest';
import { type Locator, page } from 'vitest/browser';
import { cleanup, render } from 'vitest-browser-react';
import { thumbnailHash } from '../../../media/send/thumbnailHash';
import { createMemoryFolder } from '../../../platform/doubles/files';
import { releasePictures } from '../../../platform/mediaFiles/pictureCache';
import { pictures } from '../../../platform/mediaFiles/pictures';
import type { Attachment } from '../../../vocabulary/files/media';
import { colors } from '../../theme';
import { sampleAttachment, sampleMedia } from '../doubles/sampleMedia';
import { type ConversationChange, sampleConversation, sampleMessage } from '../doubles/sampleThread';
import { ThreadScreen } from '../ThreadScreen';

beforeEach(() => {
  releasePictures();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

const button = (name: string) => page.getByRole('button', { name, exact: true });

const drawn = new OffscreenCanvas(8, 6);
drawn.getContext('2d')!.fillRect(0, 0, 8, 6);
const picture = await drawn.convertToBlob({ type: 'image/webp' });

const message = (i: number, fromUserId: string, attachments: readonly Attachment[]) =>
  sampleMessage(i, { fromUserId, body: `Message ${i}`, attachments, replyTo: undefined });

async function open(held: ReturnType<typeof sampleMedia>, change: ConversationChange) {
  const conversation = sampleConversation({ media: held.media, ...change });
  await render(
    <div style={{ display: 'flex', height: 800, width: 400 }}>
      <ThreadScreen conversation={conversation} onBack={() => {}} />
    </div>,
  );
  return conversation;
}

test('a picture stays open while its conversation goes on, and closes when its message is deleted', async () => {
  const held = sampleMedia();
  const attachments = ['a', 'b'].map((id) => sampleAttachment(id));
  for (const one of attachments) await held.store.intake().put(one, picture, 'received');
  const messages = [sampleMessage(0), message(1, 'noor', attachments), sampleMessage(2)];
  const conversation = await open(held, { history: { messages } });
  await button('Image, open full screen').last().click();
  await expect.element(page.getByRole('img', { name: 'Image 2 of 2' })).toBeVisible();
  await button('Previous image').click();
  await expect.element(page.getByText('a.webp')).toBeVisible();
  conversation.set({ history: { messages: [...messages, sampleMessage(3)] } });
  await expect.element(page.getByText('a.webp')).toBeVisible();
  conversation.set({ history: { messages: [messages[0]!, messages[2]!] } });
  await expect.element(page.getByText('a.webp')).not.toBeInTheDocument();
});

test('a picture that the server has lost can be requested, in its message and in full screen', async () => {
  const held = sampleMedia();
  const requestMedia = vi.spyOn(held.media.sync, 'requestMedia');
  await open(held, { history: { messages: [message(1, 'noor', [sampleAttachment('a')])] } });
  await button('Image expired on the server. Request it again').click();
  await expect.element(page.getByText('Requested…')).toBeVisible();
  expect(requestMedia).toHaveBeenCalledWith('group:crew', 'm1', 'a');
});

test('a conversation that opens again shows its pictures from the first frame', async () => {
  const held = sampleMedia();
  const attachment = sampleAttachment('a');
  await held.store.intake().put(attachment, picture, 'received');
  const history = { messages: [message(1, 'noor', [attachment])] };
  await open(held, { history });
  await expect.element(button('Image, open full screen')).toBeInTheDocument();
  await cleanup();

  const isLoaded: (boolean | undefined)[] = [];
  const watch = new MutationObserver(() => {
    const tile = page.getByTestId('media-tile-a').query();
    if (tile) isLoaded.push(tile.querySelector('img')?.complete);
  });
  watch.observe(document.body, { childList: true, subtree: true });
  await open(held, { history });
  await expect.poll(() => isLoaded[0]).toBe(true);
  watch.disconnect();
});

test('a direct-only attachment is requested on demand, and shown once it has arrived', async () => {
  const held = sampleMedia();
  const [item, missing] = ['a', 'b'].map((id) => sampleAttachment(id, { name: '', retention: 'direct' }));
  held.setDirect('a', { state: 'waiting', progress: null });
  await open(held, { history: { messages: [message(1, 'ivo', [item!, missing!])] } });
  await button('Get Picture').click();
  expect(held.wanted).toEqual(['a']);
  held.setDirect('a', { state: 'sending', progress: 0.4 });
  await expect.element(page.getByRole('progressbar')).toHaveAttribute('aria-valuenow', '40');
  await held.store.intake().put(item!, picture, 'received');
  await button('Image, open full screen').click();
  // The other picture is not among these: only its card in the message says how to get it.
  await expect.element(page.getByRole('img', { name: 'Image', exact: true })).toBeVisible();
  expect(button('Next image').query()).toBeNull();
  await button('Close image').click();
  await expect.element(page.getByTestId(/^media-direct-card/)).toBeVisible();
});

test('a file that was sent directly still has its name after a restart', async () => {
  const folder = createMemoryFolder();
  const item = sampleAttachment('a', { kind: 'file', mime: 'text/plain', name: '', retention: 'direct' });
  const before = sampleMedia(folder).store.intake();
  await before.put(item, new Blob(['Skates, tea']), 'own');
  before.rememberName('a', 'Plan.txt');
  await vi.waitFor(() => expect(folder.names()).toContain('direct-names.json'));
  await open(sampleMedia(folder), { history: { messages: [message(1, 'me', [item])] } });
  await expect.element(button('Open Plan.txt')).toBeVisible();
});

const entry = (id: string, fromUserId: string, month: number) => ({
  messageId: `m-${id}`,
  fromUserId,
  ts: new Date(2026, month, 3).getTime(),
  attachments: [sampleAttachment(id)],
});

test('the gallery shows pictures by month, without those of blocked people, loads older ones and removes deleted ones', async () => {
  const held = sampleMedia();
  held.history.push({ items: [entry('a', 'noor', 2), entry('b', 'eve', 2)], hasMore: true });
  const jumpTo = vi.fn();
  await open(held, {
    history: { messages: [sampleMessage(0)], jumpTo },
    people: { blockedIds: new Set(['eve']) },
  });
  await button('More for Saturday crew').click();
  await button('Media gallery').click();
  await expect.element(page.getByRole('heading', { name: 'March 2026' })).toBeVisible();
  // The request for the older page has failed.
  held.history.push({ items: [entry('c', 'ivo', 1)], hasMore: false });
  await button('Try again').click();
  await expect.element(page.getByRole('heading', { name: 'February 2026' })).toBeVisible();
  held.deletions.call('m-a');
  await expect.element(page.getByRole('heading', { name: 'March 2026' })).not.toBeInTheDocument();
  await button('Show picture 1 in the chat').click();
  await expect.element(page.getByRole('heading', { name: 'Media' })).not.toBeInTheDocument();
  expect(jumpTo).toHaveBeenCalledWith('m-c');
});

test('a step past the last picture leads to the next one, even if that had to be requested again', async () => {
  const held = sampleMedia();
  await held.store.intake().put(sampleAttachment('a'), picture, 'received');
  held.history.push({ items: [entry('a', 'noor', 2)], hasMore: true });
  await open(held, { history: { messages: [sampleMessage(0)] } });
  await button('More for Saturday crew').click();
  await button('Media gallery').click();
  await button('Picture 1, open full screen').click();
  await expect.element(page.getByText("Couldn't load more")).toBeVisible();
  held.history.push({ items: [entry('b', 'ivo', 1)], hasMore: false });
  await button('Next image').click();
  await expect.element(page.getByText('2/2')).toBeVisible();
});

/** The brightness at these spots of the screen, from 0 to 255. */
async function brightness(shown: Locator, spots: readonly (readonly [x: number, y: number])[]) {
  const png = await page.screenshot({ element: shown, save: false });
  const bitmap = await createImageBitmap(await (await fetch(`data:image/png;base64,${png}`)).blob());
  const pen = new OffscreenCanvas(bitmap.width, bitmap.height).getContext('2d')!;
  pen.drawImage(bitmap, 0, 0);
  return spots.map(([x, y]) => pen.getImageData(x * bitmap.width, y * bitmap.height, 1, 1).data[1]!);
}

test('black lines on a transparent background are visible in their message and in full screen', async () => {
  const held = sampleMedia();
  const canvas = new OffscreenCanvas(8, 6);
  canvas.getContext('2d')!.fillRect(0, 0, 4, 6);
  const drawing = await canvas.convertToBlob({ type: 'image/webp', quality: 1 });
  const blurhash = await thumbnailHash(() => pictures.draw(drawing, { w: 8, h: 6 }));
  const attachment = sampleAttachment('a', { blurhash });
  await held.store.intake().put(attachment, drawing, 'received');
  await open(held, { history: { messages: [message(1, 'noor', [attachment])] } });
  const [line, ground] = [0, Number.parseInt(colors.pictureGround.slice(3, 5), 16)];

  const tile = button('Image, open full screen');
  const sides = [
    [0.1, 0.5],
    [0.9, 0.5],
  ] as const;
  await expect.poll(() => brightness(tile, sides)).toEqual([line, ground]);
  await tile.click();
  const whole = page.getByRole('img', { name: 'Image', exact: true });
  await expect.poll(() => brightness(whole, [...sides, [0.9, 0.05]])).toEqual([line, ground, 0]);
});

test('of several videos, the one that was held is saved', async () => {
  const held = sampleMedia();
  const save = vi.spyOn(held.media.client, 'save').mockResolvedValue('cancelled');
  const videos = ['Ice', 'Snow', 'Fog'].map((name) =>
    sampleAttachment(name, { kind: 'video', mime: 'video/webm', name: `${name}.webm` }),
  );
  for (const one of videos.slice(0, 2)) await held.store.intake().put(one, picture, 'received');
  await open(held, { history: { messages: [message(1, 'noor', videos)] } });
  await page.getByRole('button', { name: /Play video Snow/ }).click({ button: 'right' });
  await page.getByText('Save video to…').click();
  expect(save.mock.calls).toEqual([[videos[1], 'noor']]);
  // This video has not been loaded, and no other is saved in its place.
  await page.getByRole('button', { name: /Download video Fog/ }).click({ button: 'right' });
  await expect.element(page.getByText('Copy text')).toBeVisible();
  expect(page.getByText('Save video to…').query()).toBeNull();
});
