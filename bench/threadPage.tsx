// The page in which `thread.ts` measures: a conversation of any length.
import { createRoot, type Root } from 'react-dom/client';
import { files } from '../src/platform/storage/files';
import { sampleAttachment, sampleMedia } from '../src/ui/thread/doubles/sampleMedia';
import { sampleConversation, sampleMessage, sampleMessages } from '../src/ui/thread/doubles/sampleThread';
import { ThreadScreen } from '../src/ui/thread/ThreadScreen';

const painted = () => new Promise<void>((done) => requestAnimationFrame(() => setTimeout(done)));

const place = document.getElementById('root')!;
let root: Root | null = null;
let conversation = sampleConversation();

const scroller = (): HTMLElement => {
  const found = [...place.querySelectorAll('div')].find(
    (element) => getComputedStyle(element).overflowY === 'auto',
  );
  if (!found) throw new Error('No list is open');
  return found;
};

/** How many different pictures are drawn; each is stored under many ids. */
const DRAWN_PICTURES = 40;
const HASHES = [
  '1QcSHQRnh493V4dIh4eXh1h4kJUI',
  '3PcNNYSFeXh/d3eld0iHZoZgVwh2',
  'HBkSHYSIeHiPiHh8eJd4eTN0EEQG',
];
const [PICTURE_W, PICTURE_H] = [1200, 900];

/** Draws a number on a coloured pattern, detailed enough to cost as much as a photo. */
async function drawPicture(number: number): Promise<Blob> {
  const canvas = new OffscreenCanvas(PICTURE_W, PICTURE_H);
  const pen = canvas.getContext('2d')!;
  for (let y = 0; y < PICTURE_H; y += 12) {
    for (let x = 0; x < PICTURE_W; x += 12) {
      pen.fillStyle = `hsl(${number * 47 + x / 20}, 60%, ${30 + ((x * y + number * 7) % 40)}%)`;
      pen.fillRect(x, y, 12, 12);
    }
  }
  pen.font = '200px sans-serif';
  pen.fillStyle = 'white';
  pen.fillText(String(number), 100, 500);
  return canvas.convertToBlob({ type: 'image/webp', quality: 0.8 });
}

const threadBench = {
  /** The time until the conversation is shown, in ms. */
  async open(count: number): Promise<number> {
    root?.unmount();
    const newest = `The newest of ${count}`;
    const messages = [...sampleMessages(0, count - 1), sampleMessage(count - 1, { body: newest })];
    conversation = sampleConversation({ history: { messages } });
    await painted();
    const start = performance.now();
    root = createRoot(place);
    root.render(<ThreadScreen conversation={conversation} onBack={() => {}} />);
    do await painted();
    while (!place.textContent?.includes(newest));
    return performance.now() - start;
  },
  /** Opens a conversation of pictures only, all of them stored on this device. */
  async openPictures(count: number): Promise<void> {
    root?.unmount();
    const { media, store } = sampleMedia(files.media);
    const drawn = await Promise.all(Array.from({ length: DRAWN_PICTURES }, (_, i) => drawPicture(i)));
    const messages = sampleMessages(0, count).map((message, i) => {
      const size = { w: PICTURE_W, h: PICTURE_H, blurhash: HASHES[i % HASHES.length] };
      return { ...message, body: '', attachments: [sampleAttachment(`p${i}`, size)] };
    });
    const intake = store.intake();
    for (const [i, { fromUserId, attachments }] of messages.entries()) {
      const bucket = fromUserId === 'me' ? 'own' : 'received';
      await intake.put(attachments[0]!, drawn[i % drawn.length]!, bucket);
    }
    root = createRoot(place);
    const conversation = sampleConversation({ media, history: { messages } });
    root.render(<ThreadScreen conversation={conversation} onBack={() => {}} />);
    do await painted();
    while (!place.querySelector('img[src^=blob]'));
  },
  /** Scrolls back to older messages. */
  async scroll(frames: number, step = 150): Promise<void> {
    const list = scroller();
    const start = list.scrollTop;
    for (let i = 0; i < frames; i++) {
      list.scrollTop -= step;
      await new Promise(requestAnimationFrame);
    }
    if (start - list.scrollTop < (frames * step) / 2) throw new Error('The list did not scroll');
  },
  /** Scrolls slowly enough for each picture to load; gives how many did. */
  async scrollPictures(frames: number): Promise<number> {
    const seen = new Set<string>();
    const look = ({ target }: Event) => {
      if (target instanceof HTMLImageElement && target.src.startsWith('blob:')) seen.add(target.src);
    };
    place.addEventListener('load', look, true);
    await this.scroll(frames, 50);
    place.removeEventListener('load', look, true);
    return seen.size;
  },
  async receive(count: number): Promise<void> {
    for (let i = 0; i < count; i++) {
      const { messages } = conversation.history;
      conversation.set({ history: { messages: [...messages, sampleMessage(messages.length)] } });
      await painted();
    }
  },
};

export type ThreadBench = typeof threadBench;

Object.assign(globalThis, { threadBench });
