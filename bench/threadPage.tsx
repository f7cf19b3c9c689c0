// The page in which `thread.ts` measures: a conversation of any length, and what happens to it.
import { createRoot, type Root } from 'react-dom/client';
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

const threadBench = {
  /** How long it takes until the conversation shows, in ms. */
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
  /** A long flick back into the past. */
  async scroll(frames: number): Promise<void> {
    const list = scroller();
    const start = list.scrollTop;
    for (let i = 0; i < frames; i++) {
      list.scrollTop -= 150;
      await new Promise(requestAnimationFrame);
    }
    if (start - list.scrollTop < frames * 100) throw new Error('The list did not scroll');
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
