import '../doubles/drawings';

import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { TransferView } from '../../vocabulary/files/transfers';
import { takeDrawings } from '../doubles/drawings';
import { sampleConversation, sampleMessage, sampleMessages } from './doubles/sampleThread';
import { ThreadScreen } from './ThreadScreen';

const transfer: TransferView = {
  transferId: 't',
  direction: 'incoming',
  fromUserId: 'noor',
  toUserId: 'me',
  otherUserId: 'noor',
  name: 'route.pdf',
  size: 2048,
  mime: '',
  mode: 'relay',
  phase: 'downloading',
  progress: 0.1,
  ts: sampleMessage(9999).ts,
};
const nothing = () => {};
const files = {
  running: new Set(['t']),
  onSend: nothing,
  onSave: nothing,
  onDecline: nothing,
  onCancel: nothing,
  onOpen: nothing,
  onSaveToDevice: nothing,
};

const PIECES = [
  'ThreadHeader',
  'MessageRow',
  'FileBubble',
  'SeenByStack',
  'Receipt',
  'TypingLine',
  'OpenComposer',
];

test('a change in a long thread draws only the components that show it', async () => {
  const messages = sampleMessages(0, 10_000);
  const conversation = sampleConversation({
    history: { messages },
    files: { ...files, transfers: [transfer] },
  });
  await render(
    // So low that the list needs no further rows once it knows their heights.
    <div style={{ display: 'flex', height: 500, width: 400 }}>
      <ThreadScreen conversation={conversation} onBack={nothing} />
    </div>,
  );
  const bar = page.getByRole('progressbar');
  const field = page.getByTestId('composer-input');
  await expect.element(bar).toHaveAttribute('aria-valuenow', '10');
  await expect.element(field).toHaveFocus();
  takeDrawings();
  const pieces = () => takeDrawings().filter((name) => PIECES.includes(name));

  conversation.set({ people: { typingNames: ['Ivo'] } });
  await expect.element(page.getByText('Ivo is typing…')).toBeVisible();
  expect(pieces()).toEqual(['TypingLine']);

  conversation.set({ people: { receipt: 'Delivered' } });
  await expect.element(page.getByTestId('thread-receipt')).toBeVisible();
  expect(pieces()).toEqual(['Receipt']);

  conversation.set({ people: { seenBy: [{ userId: 'ivo', displayName: 'Ivo' }], seenByAt: 'm9999' } });
  await expect.element(page.getByTestId('thread-seen-by')).toBeVisible();
  expect(pieces()).toEqual(['SeenByStack', 'Receipt']);

  conversation.set({ files: { ...files, transfers: [{ ...transfer, progress: 0.2 }] } });
  await expect.element(bar).toHaveAttribute('aria-valuenow', '20');
  expect(pieces()).toEqual(['FileBubble', 'Receipt']);

  conversation.set({
    history: { messages: [...messages, sampleMessage(10_000, { body: 'News' })] },
    people: { receipt: undefined },
  });
  await expect.element(page.getByText('News')).toBeInViewport();
  // With a place for its readers
  expect(pieces()).toEqual(['MessageRow', 'SeenByStack']);

  await userEvent.keyboard('S');
  await expect.element(field).toHaveValue('S');
  expect(new Set(pieces())).toEqual(new Set(['OpenComposer']));

  // A change of the account that has nothing to do with the conversation.
  conversation.set({});
  await userEvent.keyboard('e');
  await expect.element(field).toHaveValue('Se');
  expect(new Set(pieces())).toEqual(new Set(['OpenComposer']));
});
