import { expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { ChatMessage } from '../../../vocabulary/chat/messages';
import { fullDate } from '../../../vocabulary/dates/timeLabels';
import { emojiRecents, setEmojiSkinTone } from '../../emoji/picker/emojiStore';
import { AttachSheet } from '../attach/AttachSheet';
import { MessageActionsSheet } from './MessageActionsSheet';
import { PinnedSheet } from './PinnedSheet';

const button = (name: string) => page.getByRole('button', { name, exact: true });

test('the sheet of a message closes before the chosen action runs', async () => {
  const log = vi.fn();
  const reply = { key: 'reply', label: 'Reply', icon: 'reply', onPress: () => log('reply') } as const;
  await render(<MessageActionsSheet onClose={() => log('close')} actions={[reply]} />);
  await expect.element(button('Pick another emoji')).not.toBeInTheDocument();
  await page.getByTestId('msg-action-reply').click();
  expect(log.mock.calls).toEqual([['close'], ['reply']]);
});

test('a reaction has the chosen skin tone, and back closes the open picker first', async () => {
  setEmojiSkinTone(5);
  const onReact = vi.fn();
  const onClose = vi.fn();
  await render(<MessageActionsSheet onReact={onReact} onClose={onClose} />);
  await button('Pick another emoji').click();
  await expect.element(page.getByPlaceholder('Search emoji')).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByPlaceholder('Search emoji')).not.toBeInTheDocument();
  expect(onClose).not.toHaveBeenCalled();
  await button('🙏🏿').click();
  expect([onReact.mock.calls, onClose.mock.calls.length, emojiRecents()[0]]).toEqual([[['🙏🏿']], 1, '🙏']);
  await userEvent.keyboard('{Escape}');
  expect(onClose).toHaveBeenCalledTimes(2);
});

test('on a small phone, all eight quick reactions stand beside the button for more', async () => {
  onTestFinished(() => page.viewport(414, 896));
  await page.viewport(320, 640);
  await render(<MessageActionsSheet onReact={() => {}} onClose={() => {}} />);
  const edges = page
    .getByRole('button', { name: /^\p{Extended_Pictographic}|Pick another emoji/u })
    .elements()
    .map((element) => element.getBoundingClientRect());
  expect(edges).toHaveLength(9);
  for (const [at, { left, right }] of edges.entries()) {
    expect(left).toBeGreaterThanOrEqual(edges[at - 1]?.right ?? 0);
    expect(right).toBeLessThanOrEqual(320);
  }
});

test('a pinned message names its author, and that of a blocked person shows nothing more', async () => {
  const log = vi.fn();
  const pin = (id: string, fromUserId: string, body: string): ChatMessage => ({
    id,
    fromUserId,
    body,
    ts: 0,
  });
  const sheet = (records?: readonly ChatMessage[]) => (
    <PinnedSheet
      records={records}
      selfUserId="me"
      resolveAuthor={(id) => (id === 'bot' ? { name: 'Helper', isBot: true } : null)}
      blockedIds={new Set(['bad'])}
      canUnpin
      onUnpin={(id) => log('unpin', id)}
      onJump={(id) => log('jump', id)}
      onClose={() => log('close')}
    />
  );
  const screen = await render(sheet());
  await expect.element(page.getByText('Loading…')).toBeVisible();
  await screen.rerender(sheet([]));
  await expect.element(page.getByTestId('pins-empty')).toBeVisible();
  await screen.rerender(sheet([pin('1', 'bot', ' '), pin('2', 'bad', 'rude'), pin('3', 'gone', 'hello')]));
  await expect.element(page.getByTestId('pin-row-1')).toHaveTextContent('Attachment');
  await expect.element(page.getByTestId('pin-row-2')).toHaveTextContent(/^Blocked message$/);
  await expect.element(page.getByTestId('pin-row-3')).toHaveTextContent(`Someone${fullDate(0)}hello`);
  await button('Unpin a blocked message').click();
  await button('Jump to the message from Helper (bot)').click();
  expect(log.mock.calls).toEqual([['unpin', '2'], ['close'], ['jump', '1']]);
});

test('a full message takes no more attachments, but a file transfer is still possible', async () => {
  const onPick = vi.fn();
  const transfer = { key: 'file', fileMode: 'transfer' } as const;
  await render(
    <AttachSheet
      actions={[{ key: 'gallery' }, transfer]}
      disabled
      videos={false}
      onPick={onPick}
      onClose={() => {}}
    />,
  );
  await expect.element(page.getByRole('menuitem', { name: 'Photos' })).toBeDisabled();
  await page.getByRole('menuitem', { name: 'Send a file' }).click();
  expect(onPick.mock.calls).toEqual([[transfer]]);
});
