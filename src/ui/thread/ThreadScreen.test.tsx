import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { systemClock } from '../../platform/clock';
import { ConnectionWaitContext } from '../controls/connectionWait';
import { sampleAttachment } from './doubles/sampleMedia';
import {
  type ConversationChange,
  sampleConversation,
  sampleMessage,
  sampleMessages,
} from './doubles/sampleThread';
import { ThreadScreen } from './ThreadScreen';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));

async function open(start: ConversationChange, height = 800) {
  const conversation = sampleConversation(start);
  await render(
    <div style={{ display: 'flex', height, width: 400 }}>
      <ThreadScreen conversation={conversation} onBack={() => {}} />
    </div>,
  );
  await pause(100);
  return {
    set: async (change: ConversationChange) => {
      conversation.set(change);
      await pause(100);
    },
  };
}

test('a quote leads to its message, also to one that is not loaded yet, and says if it can’t be found', async () => {
  const answer = sampleMessage(200, {
    fromUserId: 'ivo',
    body: 'There it was',
    replyTo: { id: 'm5', fromUserId: 'me', body: 'Where was it?' },
  });
  const older = sampleMessage(5, { body: 'Here it is', replyTo: undefined });
  const jumpTo = vi.fn();
  const cancelJump = vi.fn();
  const thread = await open({
    history: { messages: [...sampleMessages(100, 200), answer], hasMore: true, jumpTo, cancelJump },
  });
  const quote = page.getByRole('button', { name: 'Go to your message' }).last();

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await quote.click();
  expect(jumpTo).toHaveBeenCalledWith('m5');
  expect(cancelJump).not.toHaveBeenCalled();
  vi.advanceTimersByTime(8000);
  expect(cancelJump).toHaveBeenCalledTimes(1);
  await expect.element(page.getByText("Couldn't reach that message")).toBeInViewport();
  vi.advanceTimersByTime(4000);
  vi.useRealTimers();
  await expect.element(page.getByText("Couldn't reach that message")).not.toBeInTheDocument();

  await quote.click();
  const around = [...sampleMessages(0, 5), older, ...sampleMessages(6, 60)];
  await thread.set({ history: { messages: around, hasMoreNewer: true, returnToPresent: () => {} } });
  await expect.element(page.getByText('Here it is')).toBeInViewport();
  await expect.poll(() => document.activeElement?.textContent).toMatch(/^Here it is/);

  await page.getByText('Jump to present').click();
  await thread.set({ history: { messages: [...sampleMessages(100, 200), answer], hasMoreNewer: false } });
  await expect.element(page.getByText('There it was')).toBeInViewport();
});

test('sending a message ends a jump that is still loading, so that the sent message stays in view', async () => {
  const answer = sampleMessage(200, { replyTo: { id: 'm5', fromUserId: 'me', body: 'Where was it?' } });
  const cancelJump = vi.fn();
  const messages = [...sampleMessages(100, 200), answer];
  const thread = await open({ history: { messages, hasMore: true, jumpTo() {}, cancelJump } });
  await page.getByRole('button', { name: 'Go to your message' }).last().click();
  await page.getByTestId('composer-input').fill('On my way');
  await page.getByRole('button', { name: 'Send', exact: true }).click();
  expect(cancelJump).toHaveBeenCalledTimes(1);
  const older = sampleMessage(5, { body: 'Where was it?', replyTo: undefined });
  const sent = sampleMessage(201, { body: 'There it is' });
  await thread.set({ history: { messages: [older, ...messages, sent] } });
  await expect.element(page.getByText('There it is')).toBeInViewport();
});

test.each([
  [300, 120],
  [60, 40],
  [60, 1],
])('with %i messages, opens at the search hit at position %i', async (count, at) => {
  const messages = sampleMessages(0, count).with(at, sampleMessage(at, { body: 'The needle' }));
  const clearLanding = vi.fn();
  await open({ history: { messages, landOnId: `m${at}`, clearLanding, hasMoreNewer: true } });
  expect(clearLanding).toHaveBeenCalledTimes(1);
  await expect.element(page.getByText('The needle')).toBeInViewport();
  await pause(400);
  await expect.element(page.getByText('The needle')).toBeInViewport();
});

test('a conversation opened at a search hit is not marked as read while the messages around the hit are loading', async () => {
  const messages = [...sampleMessages(100, 104), sampleMessage(104, { body: 'The newest' })];
  const see = vi.fn();
  const thread = await open({ history: { messages, see, landOnId: 'm99', jumpTo() {} } });
  await expect.element(page.getByText('The newest')).toBeInViewport();
  expect(see.mock.calls.flat()).not.toContain('m104');
  await thread.set({ history: { messages: [sampleMessage(99), ...messages] } });
  await expect.poll(() => see.mock.lastCall).toEqual(['m104']);
});

test('a search hit whose message was deleted says so', async () => {
  const messages = sampleMessages(100, 105);
  const thread = await open({ history: { messages, landOnId: 'm99', jumpTo() {} } });
  await thread.set({ history: { notFoundId: 'm99' } });
  await expect.element(page.getByText('That message was deleted')).toBeInViewport();
});

test('a conversation counts as read only while its newest message is in view: not further up, beneath a sheet or behind another app', async () => {
  const messages = sampleMessages(0, 100);
  const see = vi.fn();
  const thread = await open({ history: { messages, see }, pins: { records: [], request() {} } });
  const seen = (id: string | null) => expect.poll(() => see.mock.lastCall).toEqual([id]);
  await seen('m99');

  const scroller = document.querySelector('[data-row]')!.parentElement!.parentElement!;
  scroller.scrollTo({ top: -600 });
  await seen(null);
  await thread.set({ history: { messages: [...messages, sampleMessage(100)] } });
  expect(see.mock.lastCall).toEqual([null]);
  scroller.scrollTo({ top: 0 });
  await seen('m100');

  await page.getByRole('button', { name: 'More for Saturday crew' }).click();
  await seen(null);
  await userEvent.keyboard('{Escape}');
  await seen('m100');

  const turn = (state: DocumentVisibilityState) => {
    vi.spyOn(document, 'visibilityState', 'get').mockReturnValue(state);
    document.dispatchEvent(new Event('visibilitychange'));
  };
  turn('hidden');
  await seen(null);
  turn('visible');
  await seen('m100');
});

test('messages of a blocked person are hidden until asked for, and hidden again once the block list changes', async () => {
  const messages = [
    sampleMessage(0, { fromUserId: 'noor', body: 'Mine to hide' }),
    sampleMessage(1, {
      fromUserId: 'ivo',
      body: 'Why?',
      replyTo: { id: 'm0', fromUserId: 'noor', body: 'x' },
    }),
    sampleMessage(2, {
      fromUserId: 'poll',
      fromKind: 'bot',
      body: 'The poll is open',
      interaction: { userId: 'noor', command: 'ask', options: [{ name: 'what', value: 'Mine to hide' }] },
    }),
  ];
  const thread = await open({ history: { messages }, people: { blockedIds: new Set(['noor']) } });
  await expect.element(page.getByText('The poll is open')).toBeVisible();
  const hidden = page.getByText(/Mine to hide/);
  await expect.element(hidden).not.toBeInTheDocument();
  expect(page.getByText('Blocked message').elements()).toHaveLength(2);
  expect(page.getByRole('button', { name: /^Go to/ }).elements()).toHaveLength(0);
  await page.getByRole('button', { name: 'Show blocked message' }).click();
  await expect.element(hidden).toBeVisible();
  await thread.set({ people: { blockedIds: new Set(['noor', 'spam']) } });
  await expect.element(hidden).not.toBeInTheDocument();
});

const bubbles = () => [...document.querySelectorAll<HTMLElement>('[data-row] [tabindex="0"][id]')];

test.each([
  ['a group', {}],
  ['a direct conversation', { senderAuthor: undefined }],
])('in %s, a screen reader says of each message who wrote it', async (_, people) => {
  const senders = ['noor', 'me', 'me', 'noor', 'noor'];
  const messages = senders.map((fromUserId, i) => sampleMessage(i, { fromUserId, body: `Text ${i}` }));
  await open({ people, history: { messages } });
  await expect.element(page.getByText('Text 4')).toBeVisible();
  // The last one is a reply, whose quote and text are read by themselves.
  const names = [/^Noor Text 0/, /^You Text 1/, /^You Text 2/, /^Noor Text 3/, 'Noor'];
  for (const [i, bubble] of bubbles().entries()) {
    await expect.element(bubble).toHaveAccessibleName(names[i]);
  }
  expect(bubbles()).toHaveLength(names.length);
});

test('a screen reader hears a message as a whole or in pieces, never both', async () => {
  await open({ history: { messages: [sampleMessage(0, { fromUserId: 'noor', body: 'It’s ||a cake||' })] } });
  const spoiler = page.getByRole('button', { name: 'Spoiler, tap to reveal' });
  await expect.element(spoiler).toBeVisible();
  const bubble = bubbles()[0]!;
  await expect.element(bubble).toHaveAccessibleName('Noor');
  await spoiler.click();
  await expect.element(bubble).toHaveAccessibleName(/^Noor It’s a cake/);
});

test('an open conversation follows a change of the phone’s time zone', async () => {
  const phone = cdp() as unknown as { send(method: string, params: object): Promise<void> };
  const goTo = (timezoneId: string) => phone.send('Emulation.setTimezoneOverride', { timezoneId });
  onTestFinished(() => goTo(''));
  await goTo('Pacific/Auckland');
  const ts = Date.UTC(2026, 2, 1, 12);
  const call = {
    id: 'c',
    ts: ts + 60_000,
    callerId: 'noor',
    calleeId: 'me',
    outcome: 'answered',
    kind: 'voice',
    durationSec: 9,
  } as const;
  await open({
    history: { messages: [sampleMessage(0, { ts })] },
    calls: { events: [call], isBusy: false },
  });
  await expect.element(page.getByText('01:00')).toBeVisible();
  await expect.element(page.getByText('01:01')).toBeVisible();
  await goTo('Asia/Kathmandu');
  document.dispatchEvent(new Event('visibilitychange'));
  await expect.element(page.getByText('17:45')).toBeVisible();
  await expect.element(page.getByText('17:46')).toBeVisible();
});

const question = sampleMessage(0, { fromUserId: 'me', body: 'Who has the key?' });
const attachments = [sampleAttachment('key', { kind: 'smell' })];

test.each([
  ['text', { body: 'Found it' }, undefined],
  ['reply', { body: 'Found it', replyTo: question }, { replyToId: question.id }],
  ['emoji', { body: '🎉' }, undefined],
  ['attachment', { body: 'Here', attachments }, { attachments }],
])(
  'the messages stand still while a new %s is confirmed and read, and while somebody types',
  async (_, content, extra) => {
    const ts = Date.now();
    const first = { ...question, ts };
    const second = sampleMessage(1, { fromUserId: 'me', ts: ts + 1, ...content });
    const seenAt = ({ id }: typeof first) => ({
      seenBy: [{ userId: 'ivo', displayName: 'Ivo' }],
      seenByAt: id,
    });
    // A chat of two people also has a line that says whether the newest message has arrived.
    const thread = await open({
      history: { messages: [first] },
      people: { ...seenAt(first), senderAuthor: undefined },
    });
    vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] });
    const placesAfter = async (change: ConversationChange) => {
      const done = thread.set(change);
      // As on a slow line
      vi.advanceTimersByTime(900);
      await done;
      await new Promise(requestAnimationFrame);
      const [day, text] = ['Today', second.body].map((it) =>
        page.getByText(it).element().getBoundingClientRect(),
      );
      return [day!.top, text!.left];
    };
    const send = { conversation: 'crew', queuedAt: Date.now(), nonce: 'a', body: second.body };
    const places = await placesAfter({ unsent: { sends: [{ ...send, extra }] } });
    const confirmed = { unsent: { sends: [] }, history: { messages: [first, second] } };
    expect(await placesAfter({ ...confirmed, people: { seenBy: [], seenByAt: undefined } })).toEqual(places);
    expect(await placesAfter({ people: { receipt: 'Delivered' } })).toEqual(places);
    expect(await placesAfter({ people: seenAt(second) })).toEqual(places);
    expect(await placesAfter({ people: { typingNames: ['Ivo'] } })).toEqual(places);
  },
);

test('in a group, the messages stand still when somebody has read the newest one', async () => {
  const [first, second] = [sampleMessage(0, { body: 'Who has the key?' }), sampleMessage(3)];
  const people = { seenBy: [{ userId: 'noor', displayName: 'Noor' }], seenByAt: first.id };
  const thread = await open({ history: { messages: [first] }, people });
  const topAfter = async (change: ConversationChange) => {
    await thread.set(change);
    return page.getByText('Who has the key?').element().getBoundingClientRect().top;
  };
  const unread = { seenBy: [], seenByAt: undefined };
  const top = await topAfter({ history: { messages: [first, second] }, people: unread });
  expect(await topAfter({ people: { ...people, seenByAt: second.id } })).toBe(top);
  const refused = {
    conversation: 'crew',
    queuedAt: 0,
    nonce: 'a',
    body: 'Me?',
    failed: 'no-permission' as const,
  };
  await thread.set({ unsent: { sends: [refused] } });
  await expect.element(page.getByText('Me?')).toBeVisible();
  await expect.element(page.getByRole('img', { name: 'Seen by Noor' })).toBeVisible();
  const third = sampleMessage(6);
  const topWithRefused = await topAfter({ history: { messages: [first, second, third] }, people: unread });
  expect(await topAfter({ people: { ...people, seenByAt: third.id } })).toBe(topWithRefused);
});

test('unsent messages show their state, and can be sent again or discarded', async () => {
  const retry = vi.fn();
  const discard = vi.fn();
  const send = { conversation: 'crew', queuedAt: 1 };
  await open({
    history: { isLoaded: false },
    unsent: {
      retry,
      discard,
      sends: [
        { ...send, nonce: 'a', body: 'on its way' },
        { ...send, nonce: 'b', body: 'late', failed: 'timeout' },
        { ...send, nonce: 'c', body: 'refused', failed: 'blocked' },
      ],
    },
  });
  await expect.element(page.getByText('Sending…')).toBeVisible();
  await expect.element(page.getByRole('progressbar')).toBeVisible();
  await page.getByRole('button', { name: 'Try sending late again' }).click();
  await page.getByRole('button', { name: 'Discard refused' }).click();
  expect(page.getByText('Try again').elements()).toHaveLength(1);
  expect([retry.mock.calls, discard.mock.calls]).toEqual([[['b']], [['c']]]);
});

test('an unsent message says at once that the connection is missing, and has a screen reader say that it failed', async () => {
  const conversation = sampleConversation({ history: { messages: sampleMessages(0, 3) } });
  const thread = (isOffline: boolean) => (
    <ConnectionWaitContext value={isOffline}>
      <ThreadScreen conversation={conversation} onBack={() => {}} />
    </ConnectionWaitContext>
  );
  const view = await render(thread(false));
  await pause(100);
  // All this happens sooner than any delay.
  vi.spyOn(systemClock, 'setTimer').mockReturnValue(() => {});
  const send = { conversation: 'crew', queuedAt: Date.now(), nonce: 'a', body: 'On my way' };
  conversation.set({ unsent: { sends: [send] } });
  const state = page.getByText('Sending…');
  await expect.element(state).toBeInTheDocument();
  // Screen readers skip a live region that appears together with its text.
  const line = state.element();
  const height = () => line.closest('[data-row]')?.clientHeight;
  const before = height();
  await view.rerender(thread(true));
  await expect.element(page.getByText('Waiting for connection…')).toBeInViewport();
  expect(height()).toBe(before);
  conversation.set({ unsent: { sends: [{ ...send, failed: 'timeout' }] } });
  await expect
    .poll(() => [line.ariaLive, line.textContent])
    .toEqual(['polite', expect.stringMatching(/^Couldn't send/)]);
});

test('a spinner shows only if the messages take long to load', async () => {
  const timers = vi.spyOn(systemClock, 'setTimer').mockReturnValue(() => {});
  await open({ history: { isLoaded: false } });
  const spinner = page.getByRole('progressbar');
  await expect.element(spinner).not.toBeInTheDocument();
  for (const [ms, then] of timers.mock.calls) if (ms <= 500) then();
  await expect.element(spinner).toBeVisible();
});

test('the menu opens the pinned messages, and one of them is jumped to', async () => {
  const messages = sampleMessages(0, 200).with(20, sampleMessage(20, { body: 'The address' }));
  const request = vi.fn();
  await open({ history: { messages }, pins: { records: [messages[20]!], request } });
  await page.getByRole('button', { name: 'More for Saturday crew' }).click();
  await page.getByText('Pinned messages').click();
  expect(request).toHaveBeenCalledTimes(1);
  await userEvent.click(page.getByTestId('pin-jump-m20'));
  await pause(400);
  await expect.element(page.getByText('The address')).toBeInViewport();
});

test('when selecting ends, a screen reader goes on at the message that it selected last', async () => {
  await open({ history: { messages: sampleMessages(0, 3) } });
  bubbles()[0]!.focus();
  await userEvent.keyboard('{Enter}');
  await page.getByRole('button', { name: 'Select messages' }).click();
  const last = page.getByRole('checkbox').last();
  const pressed = [last, page.getByRole('button', { name: 'Stop selecting' })];
  for (const button of pressed) {
    (button.element() as HTMLElement).focus();
    (button.element() as HTMLElement).click();
  }
  await expect.element(last).not.toBeInTheDocument();
  await expect.poll(() => document.activeElement).toBe(bubbles().at(-1));
});

test('a long press on a reaction opens the menu of its message, and changes no reaction', async () => {
  const react = vi.fn();
  await open({ history: { messages: sampleMessages(0, 5) }, actions: { react } });
  const reaction = page.getByRole('button', { name: /^👍 reaction/ });
  await reaction.click({ delay: 600 });
  await expect.element(page.getByRole('dialog', { name: 'Message actions' })).toBeVisible();
  expect(react).not.toHaveBeenCalled();
});

test('a person who may not post reads why, and an empty conversation says that it is empty', async () => {
  await open({ writing: { canPost: false } });
  await expect.element(page.getByText('No messages yet.')).toBeVisible();
  await expect.element(page.getByText(/^You don't have permission/)).toBeVisible();
});

test.each([
  ['', []],
  [', also beside a message that came in meanwhile', sampleMessages(0, 1)],
])('a history that doesn’t load can be requested again%s', async (_, messages) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  await open({ history: { isLoaded: false, messages } });
  vi.advanceTimersByTime(10_000);
  await page.getByTestId('thread-load-retry').click();
  await expect.element(page.getByTestId('thread-load-retry')).not.toBeInTheDocument();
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

test('the emoji drawer can be used by keyboard alone, and gives the focus back to its button', async () => {
  await open({});
  const opener = page.getByRole('button', { name: 'Pick an emoji' });
  (opener.element() as HTMLElement).focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('button', { name: 'Flags' })).toBeVisible();
  await userEvent.keyboard('{Tab}');
  await expect.element(page.getByRole('button', { name: 'Search emoji' })).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await expect.element(opener).toHaveFocus();
});

test('in a low window the text field stays small, and nothing pushes it away or covers it', async () => {
  await page.viewport(740, 300);
  onTestFinished(() => page.viewport(414, 896));
  const entries = ['menu', 'nap', 'order', 'throw'].map((name) => ({
    botId: 'bot',
    botName: 'Barista',
    command: { name, description: name },
  }));
  const slash = { entries, recents: [], requestRecents() {}, invoke: async () => true, dismissStatus() {} };
  await open({ writing: { slash, placeholder: 'Message Ada, Ben & 9 more '.repeat(4) } }, 300);
  const field = page.getByTestId('composer-input');
  await expect.poll(() => field.element().clientHeight).toBe(40);
  await field.fill('/');
  await expect.element(page.getByText('/menu')).toBeVisible();
  const bottom = () => page.getByTestId('composer-send').element().getBoundingClientRect().bottom;
  await expect.poll(bottom).toBeLessThanOrEqual(300);
  await field.fill('one\ntwo\nthree\nfour\nfive\nsix\nseven');
  await expect.poll(() => field.element().clientHeight).toBeLessThan(100);
  await page.getByRole('button', { name: 'Pick an emoji' }).click();
  await expect.element(page.getByTestId('emoji-search-open')).toBeVisible();
  await page.getByRole('button', { name: 'Show the keyboard' }).click();
});
