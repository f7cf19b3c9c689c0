import { beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { Attachment } from '../../../vocabulary/files/media';
import { sampleAttachment, sampleMedia } from '../doubles/sampleMedia';
import { type ConversationChange, sampleConversation, sampleMessage } from '../doubles/sampleThread';
import { ThreadScreen } from '../ThreadScreen';

beforeEach(() => {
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

test('a picture that the server has lost is asked for, from the message or over the screen', async () => {
  const held = sampleMedia();
  const requestMedia = vi.spyOn(held.media.sync, 'requestMedia');
  await open(held, { history: { messages: [message(1, 'noor', [sampleAttachment('a')])] } });
  await button('Image expired on the server. Request it again').click();
  await expect.element(page.getByText('Requested…')).toBeVisible();
  expect(requestMedia).toHaveBeenCalledWith('group:crew', 'm1', 'a');
});

test('a Direct-only item is got on demand, and shown once it is here', async () => {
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
  // The other one can't be paged to: only its message says how to get it.
  await expect.element(page.getByRole('img', { name: 'Image', exact: true })).toBeVisible();
  expect(button('Next image').query()).toBeNull();
  await button('Close image').click();
  await expect.element(page.getByTestId(/^media-direct-card/)).toBeVisible();
});

test('the gallery shows the pictures by month, none of blocked people, and looks further back', async () => {
  const held = sampleMedia();
  const entry = (id: string, fromUserId: string, month: number) => ({
    ...{ messageId: `m-${id}`, fromUserId, ts: new Date(2026, month, 3).getTime() },
    attachments: [sampleAttachment(id)],
  });
  held.history.push({ items: [entry('a', 'noor', 2), entry('b', 'eve', 2)], hasMore: true });
  const jumpTo = vi.fn();
  await open(held, {
    history: { messages: [sampleMessage(0)], jumpTo },
    people: { blockedIds: new Set(['eve']) },
  });
  await button('More for Saturday crew').click();
  await button('Media gallery').click();
  await expect.element(page.getByRole('heading', { name: 'March 2026' })).toBeVisible();
  // The older page didn't come.
  held.history.push({ items: [entry('c', 'ivo', 1)], hasMore: false });
  await button('Try again').click();
  await expect.element(page.getByRole('heading', { name: 'February 2026' })).toBeVisible();
  await button('Show picture 2 in the chat').click();
  await expect.element(page.getByRole('heading', { name: 'Media' })).not.toBeInTheDocument();
  expect(jumpTo).toHaveBeenCalledWith('m-c');
});
