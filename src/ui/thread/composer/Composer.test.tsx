import { View } from 'react-native';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type Locator, page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { LongTextApi } from '../../../gateway/chats/longTextSync';
import { systemClock } from '../../../platform/clock';
import { clipboard } from '../../../platform/input/clipboard';
import { DraftStore } from '../../../state/stores/drafts';
import { ConnectionWaitContext } from '../../controls/connectionWait';
import { AlertHost } from '../../overlays/AlertHost';
import type { ThreadMessage } from '../conversation';
import {
  type ConversationChange,
  type SampleConversation,
  sampleConversation,
} from '../doubles/sampleThread';
import { ThreadScreen } from '../ThreadScreen';

const ann = { userId: 'ann', name: 'Ann' };
const nameOf = (userId: string) => ({ name: userId === 'ann' ? 'Ann' : 'Me', isBot: false });
const whole = `${'whole '.repeat(500)}end`;
const messages: ThreadMessage[] = [
  { id: '1', ts: 1, fromUserId: 'ann', body: 'A question' },
  { id: '2', ts: 2, fromUserId: 'me', body: 'An answer' },
  { id: '3', ts: 3, fromUserId: 'me', body: 'whole whole', fullLen: whole.length },
];

const createHandlers = () => ({
  send: vi.fn(),
  sendTyping: vi.fn(),
  edit: vi.fn(),
  remove: vi.fn(),
  forward: vi.fn(),
});
let drafts: DraftStore;
let handlers: ReturnType<typeof createHandlers>;

function conversationWith(change: ConversationChange = {}): SampleConversation {
  const { send, sendTyping, edit, remove, forward } = handlers;
  const conversation = sampleConversation({
    ref: 'dm:ann',
    history: { messages },
    people: { resolveAuthor: nameOf },
    writing: { mentionCandidates: [ann], send, sendTyping },
    actions: { edit, remove, forward },
  });
  conversation.set({ drafts, ...change });
  return conversation;
}

const Thread = ({ conversation }: { conversation: SampleConversation }) => (
  <View style={{ height: 900 }}>
    <ThreadScreen key={conversation.ref} conversation={conversation} onBack={() => {}} />
    <AlertHost />
  </View>
);

async function open(change?: ConversationChange) {
  const conversation = conversationWith(change);
  return { conversation, view: await render(<Thread conversation={conversation} />) };
}

const NO_DRAFT = {
  picked: [],
  tray: [],
  retention: null,
  uploadError: null,
  uploadRefusal: null,
};

const field = page.getByTestId('composer-input');
const sendButton = page.getByTestId('composer-send');

async function act(text: string, action: string) {
  const shown = page.getByText(text, { exact: true }).first();
  await expect.element(shown).toBeVisible();
  const bubble = shown.element();
  bubble.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }));
  await page.getByTestId(`msg-action-${action}`).click();
}

beforeEach(() => {
  drafts = new DraftStore(systemClock);
  handlers = createHandlers();
});
afterEach(() => {
  vi.restoreAllMocks();
});

test('a message is written with a mention and a reply, and typing draws no other message again', async () => {
  const drawn = vi.fn(nameOf);
  await open({ people: { senderAuthor: drawn } });
  await act('A question', 'reply');
  await expect.element(page.getByText('Replying to Ann')).toBeVisible();
  await expect.element(field).toHaveFocus();
  drawn.mockClear();
  await userEvent.keyboard('Dear @an');
  await page.getByTestId('mention-Ann').click();
  await userEvent.keyboard('{Shift>}{Enter}{/Shift}hello');
  await expect.element(field).toHaveValue('Dear @Ann \nhello');
  expect(drawn).not.toHaveBeenCalled();
  expect(handlers.sendTyping.mock.calls).toEqual([[true]]);

  await userEvent.keyboard('{Enter}');
  const options = { replyToId: '1', mentions: [ann] };
  expect(handlers.send).toHaveBeenCalledExactlyOnceWith('Dear @Ann \nhello', options);
  await expect.element(field).toHaveValue('');
  // A second tap on the button, which is disabled by now, leaves the focus in the field.
  await expect.element(sendButton).toBeDisabled();
  await sendButton.click({ force: true });
  await expect.element(field).toHaveFocus();
  await expect.element(page.getByText('Replying to Ann')).not.toBeInTheDocument();
  expect(handlers.sendTyping).toHaveBeenLastCalledWith(false);
});

test('after a screen reader has chosen a name or pressed Send, it goes on in the field', async () => {
  await open();
  await field.fill('Hello @an');
  const press = (button: Locator) => {
    const element = button.element() as HTMLElement;
    element.focus();
    element.click();
  };
  press(page.getByTestId('mention-Ann'));
  await expect.element(field).toHaveValue('Hello @Ann ');
  await expect.element(field).toHaveFocus();
  press(sendButton);
  await expect.element(sendButton).toBeDisabled();
  await expect.element(field).toHaveFocus();
});

test('markup and emoji go where the caret is, and typing goes on behind them', async () => {
  await open();
  await field.fill('one two');
  await field.click();
  await userEvent.keyboard('{Home}{Shift>}{ArrowRight}{ArrowRight}{ArrowRight}{/Shift}');
  await page.getByTestId('composer-format').click();
  await page.getByRole('button', { name: 'Bold' }).click();
  await userEvent.keyboard('{ArrowRight}{ArrowRight}{ArrowRight}!');
  await expect.element(field).toHaveValue('**one**! two');
  await page.getByTestId('composer-emoji').click();
  await page.getByText('😀', { exact: true }).last().click();
  await userEvent.keyboard('?');
  await page.getByRole('button', { name: 'Show the keyboard' }).click();
  await userEvent.keyboard('?');
  await expect.element(field).toHaveValue('**one**!😀?? two');
  // Back closes the emoji first, then the format bar.
  await page.getByTestId('composer-emoji').click();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByTestId('emoji-search-open')).not.toBeInTheDocument();
  await expect.element(page.getByRole('button', { name: 'Bold' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('button', { name: 'Bold' })).not.toBeInTheDocument();
});

test('the composer works by keyboard alone: mentions, editing a message, and leaving that edit', async () => {
  await open();
  await expect.element(field).toHaveFocus();
  await field.clear();
  await userEvent.keyboard('Hi @an{Tab}');
  await expect.element(field).toHaveValue('Hi @Ann ');

  const bubble = page.getByText('An answer', { exact: true }).element().closest('[tabindex="0"]');
  (bubble as HTMLElement).focus();
  await userEvent.keyboard('{Enter}');
  await page.getByTestId('msg-action-edit').click();
  await expect.element(field).toHaveValue('An answer');
  await expect.element(field).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await expect.element(field).toHaveValue('Hi @Ann ');
});

test('Enter sends what is typed, unless the arrow keys have chosen one of the names', async () => {
  const ben = (userId: string, tag: string) => ({ userId, name: 'Ben', tag });
  await open({ writing: { mentionCandidates: [ben('b1', '#0001'), ben('b2', '#0002')] } });
  await expect.element(field).toHaveFocus();
  await userEvent.keyboard('@be{Enter}');
  expect(handlers.send).toHaveBeenLastCalledWith('@be', undefined);
  await userEvent.keyboard('@be{ArrowDown}{Escape}{Enter}');
  expect(handlers.send).toHaveBeenLastCalledWith('@be', undefined);

  await userEvent.keyboard('@be{ArrowDown}{ArrowDown}');
  await expect.element(page.getByRole('button', { name: 'Mention Ben, #0002' })).toBeVisible();
  await userEvent.keyboard('{Enter}');
  await expect.element(field).toHaveValue('@Ben ');
  expect(handlers.send).toHaveBeenCalledTimes(2);
  await userEvent.keyboard('{Enter}');
  const mentions = [{ userId: 'b2', name: 'Ben' }];
  expect(handlers.send).toHaveBeenLastCalledWith('@Ben', { mentions });
});

test('Escape closes the suggested names first, and leaves the reply and the edit', async () => {
  await open();
  await act('A question', 'reply');
  await expect.element(field).toHaveFocus();
  await userEvent.keyboard('Ask @an{Escape}');
  await expect.element(page.getByTestId('mention-Ann')).not.toBeInTheDocument();
  await expect.element(page.getByText('Replying to Ann')).toBeVisible();
  await userEvent.keyboard('n');
  await expect.element(page.getByTestId('mention-Ann')).toBeVisible();
  await act('An answer', 'edit');
  await expect.element(field).toHaveFocus();
  await userEvent.keyboard(' @an{Escape}');
  await expect.element(field).toHaveValue('An answer @an');
  await userEvent.keyboard('{Escape}');
  await expect.element(field).toHaveValue('Ask @ann');
});

test('the arrow keys also choose a name in a draft that has just returned', async () => {
  drafts.handBack('me|dm:ann', { ...NO_DRAFT, text: '@an' });
  await open();
  await expect.element(field).toHaveValue('@an');
  await expect.element(field).toHaveFocus();
  await userEvent.keyboard('{ArrowDown}{Enter}');
  await expect.element(field).toHaveValue('@Ann ');
  expect(handlers.send).not.toHaveBeenCalled();
});

test.each([
  ['the tick', () => sendButton.dblClick()],
  ['Enter', () => userEvent.keyboard('{Enter}{Enter}')],
])('%s pressed twice saves an edit, and leaves the draft beneath it unsent', async (_, pressTwice) => {
  await open();
  await field.fill('Half a thou');
  await act('An answer', 'edit');
  await expect.element(field).toHaveFocus();
  await field.fill('A better answer');
  await pressTwice();
  await expect.element(field).toHaveValue('Half a thou');
  expect(handlers.edit).toHaveBeenCalledOnce();
  expect(handlers.send).not.toHaveBeenCalled();
  await userEvent.keyboard('ght{Enter}');
  expect(handlers.send).toHaveBeenCalledExactlyOnceWith('Half a thought', undefined);
});

test('unsent text is kept in its conversation, and an unfinished edit at its message', async () => {
  const { conversation, view } = await open();
  await field.fill('For Ann');
  await act('An answer', 'edit');
  await field.fill('A better answer');
  await act('A question', 'reply');
  await expect.element(field).toHaveValue('For Ann');
  await page.getByText('Edit again').click();
  await expect.element(field).toHaveValue('A better answer');
  await view.rerender(<Thread conversation={conversationWith({ ref: 'dm:bob' })} />);
  await expect.element(field).toHaveValue('');
  await expect.element(page.getByText('Edit again')).not.toBeInTheDocument();
  drafts.handBack('me|dm:ann', { ...NO_DRAFT, text: 'Unsent' });
  await view.rerender(<Thread conversation={conversation} />);
  await expect.element(field).toHaveValue('For Ann\nUnsent');
  drafts.handBack('me|dm:ann', { ...NO_DRAFT, text: 'Another' });
  await expect.element(field).toHaveValue('For Ann\nUnsent\nAnother');
  await page.getByText('Edit again').click();
  await expect.element(field).toHaveValue('A better answer');
});

test('a text that returns from a failed send does not interrupt the one being typed', async () => {
  await open();
  await field.fill('On my way');
  drafts.handBack('me|dm:ann', { ...NO_DRAFT, text: 'Unsent' });
  await expect.element(field).toHaveValue('On my way\nUnsent');
  await userEvent.keyboard(' now');
  await expect.element(field).toHaveValue('On my way now\nUnsent');
});

test('an unfinished reply still belongs to its message when the thread is opened again, unless that is gone', async () => {
  const { conversation, view } = await open();
  const elsewhere = <Thread conversation={conversationWith({ ref: 'dm:bob' })} />;
  await act('A question', 'reply');
  await field.fill('Half');
  await view.rerender(elsewhere);
  await expect.element(field).toHaveValue('');
  await expect.element(page.getByText('Replying to Ann')).not.toBeInTheDocument();
  await view.rerender(<Thread conversation={conversation} />);
  await expect.element(page.getByText('Replying to Ann')).toBeVisible();
  const [question, ...others] = messages;
  conversation.set({ history: { messages: [{ ...question!, body: 'What now?' }, ...others] } });
  await expect.poll(() => page.getByText('What now?', { exact: true }).elements()).toHaveLength(2);

  await view.rerender(elsewhere);
  conversation.set({ history: { messages: messages.slice(1) } });
  await view.rerender(<Thread conversation={conversation} />);
  await expect.element(field).toHaveValue('Half');
  await expect.element(page.getByText('Replying to Ann')).not.toBeInTheDocument();
  await sendButton.click();
  expect(handlers.send).toHaveBeenCalledExactlyOnceWith('Half', undefined);
});

test('a long message is loaded completely to be edited, and its rejected edit returns', async () => {
  let answer = (_text: string | null) => {};
  const longText = {
    editRejections: new Map<string, string>(),
    clearEditRejection: vi.fn(),
    fullText: () => null,
    awaitsEdit: () => true,
    cachedVersion: () => 7,
    fetchFull: () => new Promise<string | null>((done) => (answer = done)),
  } as unknown as LongTextApi;
  const { conversation } = await open({ longText, writing: { textCap: 50_000 } });
  await field.fill('A draft');
  await act('whole whole', 'edit');
  await expect.element(page.getByText('Loading the full message…')).toBeVisible();
  await expect.element(field).toHaveAttribute('readonly');
  answer(whole);
  await expect.element(field).toHaveValue(whole);
  await userEvent.keyboard('!{Enter}');
  expect(handlers.edit).toHaveBeenCalledExactlyOnceWith('3', `${whole}!`, [], 7);
  await expect.element(field).toHaveValue('A draft');

  const editRejections = new Map([['3', 'stale']]);
  conversation.set({ longText: { ...longText, editRejections } });
  await expect.element(page.getByText('Your edit wasn’t saved', { exact: true })).toBeVisible();
  await expect.element(field).toHaveValue('A draft');
  await page.getByText('Edit again').click();
  await expect.element(field).toHaveValue(`${whole}!`);
  await expect.element(page.getByText('Edited elsewhere — send to replace that edit')).toBeVisible();
  await page.getByRole('button', { name: 'Cancel edit' }).click();
  await expect.element(field).toHaveValue('A draft');
});

test('an edit that is rejected after its thread was closed is reported, and returns', async () => {
  const longTextWith = (editRejections: ReadonlyMap<string, string>) =>
    ({
      editRejections,
      clearEditRejection: () => conversation.set({ longText: longTextWith(new Map()) }),
      awaitsEdit: () => true,
      cachedVersion: () => null,
      fullText: () => whole,
    }) as unknown as LongTextApi;
  const conversation = conversationWith();
  conversation.set({ longText: longTextWith(new Map()) });
  const view = await render(<Thread conversation={conversation} />);
  await act('An answer', 'edit');
  await field.fill('A better answer');
  await sendButton.click();
  await act('whole whole', 'edit');
  await field.fill('Half an edit');
  await view.rerender(<Thread conversation={conversationWith({ ref: 'dm:bob' })} />);
  conversation.set({ longText: longTextWith(new Map([['2', 'stale']])) });
  expect(page.getByTestId('toast').element().textContent).toBe(
    'Saturday crew: An edit couldn’t be saved. It waits at its message.',
  );
  await view.rerender(<Thread conversation={conversation} />);
  await expect.element(field).toHaveValue('A better answer');
  await page.getByRole('button', { name: 'Go on with the edit Half an edit' }).click();
  await expect.element(field).toHaveValue('Half an edit');
});

test('if an edited message is deleted after its thread was closed, this is reported and the text is kept', async () => {
  const { conversation, view } = await open();
  await act('An answer', 'edit');
  await field.fill('A better answer');
  await sendButton.click();
  await view.rerender(<Thread conversation={conversationWith({ ref: 'dm:bob' })} />);
  conversation.set({ history: { messages: messages.toSpliced(1, 1) } });
  expect(page.getByTestId('toast').element().textContent).toMatch(/deleted. Your text is kept as a draft.$/);
  await view.rerender(<Thread conversation={conversation} />);
  await expect.element(field).toHaveValue('A better answer');
});

test('an edit that is stored after its thread was closed is settled: the next one begins with the newest text', async () => {
  const { conversation, view } = await open();
  await act('An answer', 'edit');
  await field.fill('A better answer');
  await sendButton.click();
  await view.rerender(<Thread conversation={conversationWith({ ref: 'dm:bob' })} />);
  for (const [editedAt, body] of [[5, 'A better answer'] as const, [6, 'The best answer'] as const]) {
    conversation.set({ history: { messages: messages.with(1, { ...messages[1]!, body, editedAt }) } });
  }
  await view.rerender(<Thread conversation={conversation} />);
  await act('The best answer', 'edit');
  await expect.element(field).toHaveValue('The best answer');
});

test('an edit saved without a connection says that it waits, until the server has it', async () => {
  const conversation = conversationWith();
  await render(
    <ConnectionWaitContext value={true}>
      <Thread conversation={conversation} />
    </ConnectionWaitContext>,
  );
  await act('An answer', 'edit');
  await field.fill('A better answer');
  await sendButton.click();
  const waits = page.getByText('Edited · Waiting for connection…');
  await expect.element(waits).toBeVisible();
  // The next edit replaces the first one at once, since the app may be closed before there is a connection.
  await act('An answer', 'edit');
  await field.fill('The best answer');
  await sendButton.click();
  expect(handlers.edit.mock.calls).toEqual([
    ['2', 'A better answer', [], 0],
    ['2', 'The best answer', [], 0],
  ]);
  const stored = { ...messages[1]!, body: 'The best answer', editedAt: 5 };
  conversation.set({ history: { messages: messages.with(1, stored) } });
  await expect.element(waits).not.toBeInTheDocument();
});

test('an edit whose response takes long says that it is being saved', async () => {
  const conversation = conversationWith();
  await render(<Thread conversation={conversation} />);
  await act('An answer', 'edit');
  await field.fill('A better answer');
  await sendButton.click();
  const saving = page.getByText('Saving your edit…');
  await expect.element(saving, { timeout: 5000 }).toBeVisible();
  const saved = vi.fn(() => drafts.writtenDrafts());
  drafts.onWriting(saved);
  const stored = { ...messages[1]!, body: 'A better answer', editedAt: 5 };
  conversation.set({ history: { messages: messages.with(1, stored) } });
  await expect.element(saving).not.toBeInTheDocument();
  // Or the edit would come back when the app restarts.
  expect(saved).toHaveLastReturnedWith([]);
});

test.each([false, true])(
  'a second edit without a connection does not conflict with the first, thread closed: %s',
  async (isClosed) => {
    const conversation = conversationWith();
    const shown = (one: typeof conversation) => (
      <ConnectionWaitContext value={true}>
        <Thread conversation={one} />
      </ConnectionWaitContext>
    );
    const view = await render(shown(conversation));
    for (const text of ['A better answer', 'The best answer']) {
      await act('An answer', 'edit');
      await field.fill(text);
      await sendButton.click();
    }
    if (isClosed) await view.rerender(shown(conversationWith({ ref: 'dm:bob' })));
    // The server has stored the first edit; only the response was lost.
    const stored = { ...messages[1]!, body: 'A better answer', editedAt: 5 };
    const clearEditRejection = vi.fn();
    const longText = {
      editRejections: new Map([['2', 'stale']]),
      clearEditRejection,
    } as unknown as LongTextApi;
    conversation.set({ history: { messages: messages.with(1, stored) }, longText });
    await expect.poll(() => handlers.edit.mock.calls.slice(2)).toEqual([['2', 'The best answer', [], 5]]);
    expect(clearEditRejection).toHaveBeenCalledWith('2');
  },
);

test('a secret message can be edited again before its first edit has arrived', async () => {
  await open({ isSecret: true });
  for (const text of ['A better answer', 'The best answer']) {
    await act('An answer', 'edit');
    await field.fill(text);
    await sendButton.click();
  }
  expect(handlers.edit.mock.calls.map(([, text]) => text)).toEqual(['A better answer', 'The best answer']);
});

const command = '/remind Buy milk';

/** A bot with the command "remind". `answer` says whether the server has taken the last one. */
function reminder() {
  let answer = (_isTaken: boolean) => {};
  const remind = {
    name: 'remind',
    description: '',
    options: [{ name: 'what', description: '', type: 'string' }],
  };
  const slash = {
    entries: [{ botId: 'b', botName: 'Bot', command: { ...remind, options: remind.options as [] } }],
    recents: [],
    requestRecents: () => {},
    dismissStatus: () => {},
    invoke: vi.fn(() => new Promise<boolean>((done) => (answer = done))),
  };
  return { slash, answer: (isTaken: boolean) => answer(isTaken) };
}

test('a command that the server rejected returns to an empty field, one that it took does not', async () => {
  const { slash, answer } = reminder();
  const { conversation, view } = await open({ writing: { slash } });
  for (const [isTaken, typed, left] of [
    [false, '', command],
    [false, 'On my way', 'On my way'],
    [true, '', ''],
  ] as const) {
    await field.fill(command);
    await sendButton.click();
    await expect.element(field).toHaveValue('');
    await field.fill(typed);
    answer(isTaken);
    await expect.element(field).toHaveValue(left);
  }
  await field.fill(command);
  await sendButton.click();
  await view.rerender(<Thread conversation={conversationWith({ ref: 'dm:bob' })} />);
  answer(false);
  await view.rerender(<Thread conversation={conversation} />);
  await expect.element(field).toHaveValue(command);
  expect(slash.invoke).toHaveBeenCalledTimes(4);
});

test('a text over the limit is not sent and says why', async () => {
  await open({ writing: { textCap: 5 } });
  await field.fill('123456');
  await expect
    .element(page.getByTestId('composer-limit'))
    .toHaveTextContent(/^Too long by 1 character —.*6 \/ 5$/);
  await expect.element(sendButton).toBeDisabled();
  await field.fill('12345 ');
  await sendButton.click();
  expect(handlers.send).toHaveBeenCalledExactlyOnceWith('12345', undefined);
});

test('a long message is forwarded and copied completely, or the person is told that it can’t be', async () => {
  const copied = vi.spyOn(clipboard, 'setText').mockResolvedValue();
  const fetchFull = vi.fn(async (): Promise<string | null> => whole);
  const longText = { editRejections: new Map(), fullText: () => null, fetchFull } as unknown as LongTextApi;
  const { conversation } = await open({ longText });
  await act('whole whole', 'forward');
  await expect.poll(() => handlers.forward.mock.calls).toMatchObject([[{ messageId: '3', body: whole }]]);
  const { refusal } = handlers.forward.mock.lastCall![0];
  expect(refusal()).toBeNull();
  conversation.set({ history: { messages: messages.slice(0, 2) } });
  expect(refusal()).toMatch(/was deleted/);
  conversation.set({ history: { messages } });

  fetchFull.mockResolvedValue(null);
  await act('whole whole', 'forward');
  await expect.element(page.getByTestId('toast')).toHaveTextContent(/^Couldn’t load the whole message/);
  expect(handlers.forward).toHaveBeenCalledTimes(1);

  await act('whole whole', 'select');
  await page.getByRole('checkbox').first().click();
  await expect.element(page.getByText('2 selected')).toBeVisible();
  await page.getByRole('button', { name: 'Copy 2 messages' }).click();
  await expect.element(page.getByTestId('toast')).toHaveTextContent('2 messages copied — 1 not in full');
  expect(copied.mock.lastCall?.[0]).toMatch(
    /^Ann — .*\nA question\n\nYou — .*\nwhole whole\n\[…message continues/,
  );
});

test('deleting the message being edited gives the draft back', async () => {
  await open();
  await field.fill('A draft');
  await act('An answer', 'edit');
  await act('An answer', 'delete');
  await page.getByRole('button', { name: 'Delete', exact: true }).click();
  expect(handlers.remove).toHaveBeenCalledExactlyOnceWith('2');
  await expect.element(field).toHaveValue('A draft');
});

test('each paragraph has its own text direction, which is looked for only where they may differ', async () => {
  await open();
  const bidi = () => getComputedStyle(field.element()).unicodeBidi;
  await userEvent.fill(field, 'Hello 👋\nבוקר טוב');
  expect(bidi()).toBe('plaintext');
  await userEvent.fill(field, 'Hello 👋\nGood morning');
  expect(bidi()).toBe('isolate');
});

test('with text at twice its size there is room to write', async () => {
  await page.viewport(206, 457);
  onTestFinished(() => page.viewport(414, 896));
  await open();
  await expect.element(field).toBeVisible();
  expect(field.element().getBoundingClientRect().width).toBeGreaterThan(90);
});

test('a name tapped twice mentions that person, not the one who is suggested next', async () => {
  const miller = { userId: 'b2', name: 'Ben Miller' };
  await open({ writing: { mentionCandidates: [{ userId: 'b1', name: 'Ben' }, miller] } });
  await field.fill('@be');
  await page.getByRole('button', { name: 'Mention Ben', exact: true }).dblClick();
  await expect.element(page.getByRole('button', { name: 'Mention Ben Miller' })).toBeVisible();
  await expect.element(field).toHaveValue('@Ben ');
});
