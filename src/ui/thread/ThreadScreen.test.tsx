import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { sampleMessage, sampleMessages, sampleScreen } from './doubles/sampleThread';
import { ThreadScreen } from './ThreadScreen';
import type { ThreadScreenProps } from './threadTypes';

afterEach(() => void vi.useRealTimers());

const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));

function isInView(text: string): boolean {
  const element = page.getByText(text, { exact: true }).query();
  return element !== null && element.getBoundingClientRect().top > 60;
}

async function open(props: Partial<ThreadScreenProps>) {
  let shown: ThreadScreenProps = { ...sampleScreen, ...props };
  const frame = () => (
    <div style={{ display: 'flex', height: 800, width: 400 }}>
      <ThreadScreen {...shown} />
    </div>
  );
  const view = await render(frame());
  await pause(100);
  return {
    view,
    set: async (more: Partial<ThreadScreenProps>) => {
      shown = { ...shown, ...more };
      await view.rerender(frame());
      await pause(100);
    },
  };
}

test('of ten thousand messages a new one draws one row, and what happens around them draws none', async () => {
  // A row asks for its sender each time it is drawn, and here each message has another.
  const drawn = vi.fn((userId: string) => ({ name: userId, isBot: false }));
  const messages = sampleMessages(0, 10_000).map((message, i) => ({ ...message, fromUserId: `u${i}` }));
  const thread = await open({ messages, senderAuthor: drawn });
  await expect.element(page.getByText('u9999')).toBeInViewport();
  expect(drawn.mock.calls.length).toBeLessThan(60);

  drawn.mockClear();
  await thread.set({ typingNames: ['Ivo'], onReact: () => {}, subtitle: null, receipt: 'Delivered' });
  await userEvent.type(page.getByTestId('composer-input'), 'See you');
  expect(drawn).not.toHaveBeenCalled();

  await thread.set({ messages: [...messages, sampleMessage(10_000, { fromUserId: 'new' })] });
  await expect.element(page.getByText('new', { exact: true })).toBeInViewport();
  // The list may take up rows again that lie above the view.
  const inView = drawn.mock.calls.filter(([userId]) => isInView(userId));
  expect(inView).toEqual([['new', undefined]]);
});

test('a quote leads to its message, loaded or still to come, and says when it never comes', async () => {
  const answer = sampleMessage(200, {
    fromUserId: 'ivo',
    body: 'There it was',
    replyTo: { id: 'm5', fromUserId: 'noor', body: 'Where was it?' },
  });
  const older = sampleMessage(5, { body: 'Here it is', replyTo: undefined });
  const onJumpTo = vi.fn();
  const thread = await open({ messages: [...sampleMessages(100, 200), answer], hasMore: true, onJumpTo });
  const quote = page.getByRole('button', { name: "Go to Noor's message" }).last();

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await quote.click();
  expect(onJumpTo).toHaveBeenCalledWith('m5');
  vi.advanceTimersByTime(8000);
  await expect.element(page.getByText("Couldn't reach that message")).toBeInViewport();
  vi.advanceTimersByTime(4000);
  vi.useRealTimers();
  await expect.element(page.getByText("Couldn't reach that message")).not.toBeInTheDocument();

  await quote.click();
  const around = [...sampleMessages(0, 5), older, ...sampleMessages(6, 60)];
  await thread.set({ messages: around, hasMoreNewer: true, onReturnToPresent: () => {} });
  await expect.element(page.getByText('Here it is')).toBeInViewport();

  await page.getByText('Jump to present').click();
  await thread.set({ messages: [...sampleMessages(100, 200), answer], hasMoreNewer: false });
  await expect.element(page.getByText('There it was')).toBeInViewport();
});

test('opens at the message that a search found', async () => {
  const messages = sampleMessages(0, 300).with(120, sampleMessage(120, { body: 'The needle' }));
  const onLanded = vi.fn();
  await open({ messages, landOnId: 'm120', onLanded });
  expect(onLanded).toHaveBeenCalledTimes(1);
  await pause(400);
  await expect.element(page.getByText('The needle')).toBeInViewport();
});

test('a blocked person stays unread until asked for, and again once the list of the blocked changes', async () => {
  const messages = [
    sampleMessage(0, { fromUserId: 'noor', body: 'Mine to hide' }),
    sampleMessage(1, {
      fromUserId: 'ivo',
      body: 'Why?',
      replyTo: { id: 'm0', fromUserId: 'noor', body: 'x' },
    }),
  ];
  const thread = await open({ messages, blockedIds: new Set(['noor']) });
  const hidden = page.getByText('Mine to hide');
  await expect.element(hidden).not.toBeInTheDocument();
  expect(page.getByText('Blocked message').elements()).toHaveLength(2);
  expect(page.getByRole('button', { name: /^Go to/ }).elements()).toHaveLength(0);
  await page.getByRole('button', { name: 'Show blocked message' }).click();
  await expect.element(hidden).toBeVisible();
  await thread.set({ blockedIds: new Set(['noor', 'spam']) });
  await expect.element(hidden).not.toBeInTheDocument();
});

test('unsent messages say how they fare and take their way out', async () => {
  const onRetryPending = vi.fn();
  const onDiscardPending = vi.fn();
  const send = { toUserId: 'crew', queuedAt: 1 };
  await open({
    load: 'loading',
    onRetryPending,
    onDiscardPending,
    pendingSends: [
      { ...send, nonce: 'a', body: 'on its way' },
      { ...send, nonce: 'b', body: 'late', failed: 'timeout' },
      { ...send, nonce: 'c', body: 'refused', failed: 'blocked' },
    ],
  });
  await expect.element(page.getByText('Sending…')).toBeVisible();
  await expect.element(page.getByRole('progressbar')).toBeVisible();
  await page.getByRole('button', { name: 'Try sending late again' }).click();
  await page.getByRole('button', { name: 'Discard refused' }).click();
  expect(page.getByText('Try again').elements()).toHaveLength(1);
  expect([onRetryPending.mock.calls, onDiscardPending.mock.calls]).toEqual([[['b']], [['c']]]);
});

test('the menu opens the pinned messages, and one of them is jumped to', async () => {
  const messages = sampleMessages(0, 200).with(20, sampleMessage(20, { body: 'The address' }));
  const request = vi.fn();
  await open({ messages, pins: { records: [messages[20]!], request } });
  await page.getByRole('button', { name: 'More for Saturday crew' }).click();
  await page.getByText('Pinned messages').click();
  expect(request).toHaveBeenCalledTimes(1);
  await userEvent.click(page.getByTestId('pin-jump-m20'));
  await pause(400);
  await expect.element(page.getByText('The address')).toBeInViewport();
});

test('who may not post reads why, and an empty conversation says so', async () => {
  const thread = await open({ canPost: false });
  await expect.element(page.getByText('No messages yet.')).toBeVisible();
  await expect.element(page.getByText(/^You don't have permission/)).toBeVisible();
  const onRetry = vi.fn();
  await thread.set({ load: 'failed', onRetry });
  await page.getByTestId('thread-load-retry').click();
  expect(onRetry).toHaveBeenCalledTimes(1);
});

test('the composer keeps its height while the emoji search waits for its keyboard', async () => {
  await open({});
  const below = () => {
    const view = page.getByTestId('composer-input').element().getBoundingClientRect();
    return Math.round(800 - view.bottom);
  };
  const atRest = below();
  await page.getByRole('button', { name: 'Pick an emoji' }).click();
  await expect.poll(below).toBeGreaterThan(atRest + 280);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await page.getByRole('button', { name: 'Search emoji' }).click();
  await expect.element(page.getByRole('textbox', { name: 'Search emoji' })).toHaveFocus();
  vi.advanceTimersByTime(600);
  expect(below()).toBeGreaterThan(atRest + 280);
  vi.advanceTimersByTime(200);
  await expect.poll(below).toBeLessThan(atRest + 150);
});
