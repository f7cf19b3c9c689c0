import { TextInput, View } from 'react-native';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { CommandStatus } from '../../../../gateway/chats/commandSync';
import type { BotCommand } from '../../../../vocabulary/chat/botCommands';
import { type SlashEntry, slashView } from '../slashCommands';
import { FormatBar } from './FormatBar';
import { MentionBar } from './MentionBar';
import { SlashBar } from './SlashBar';

const paint: BotCommand = {
  name: 'paint',
  description: 'Paints a wall',
  options: [
    { name: 'coats', description: 'How many', type: 'integer', required: true },
    {
      name: 'colour',
      description: 'Which one',
      type: 'string',
      required: false,
      choices: [{ name: 'Red', value: 'r' }],
    },
  ],
};
const entries: SlashEntry[] = [
  { botId: 'b', botName: 'Painter', command: paint, online: false },
  { botId: 'b', botName: 'Painter', command: { name: 'ping', description: 'Answers' } },
];
const recents = [{ botId: 'b', command: 'paint', lastUsedAt: 1 }];
const handlers = () => ({
  onPick: vi.fn(),
  onChoice: vi.fn(),
  onDismissList: vi.fn(),
  onDismissStatus: vi.fn(),
});
const viewOf = (text: string) => slashView(text, text.length, entries, recents, null);

test('the bars leave the focus in the text field, so that the keyboard stays open', async () => {
  const slash = handlers();
  const onMention = vi.fn();
  const onApply = vi.fn();
  await render(
    <View>
      <SlashBar view={viewOf('/')} tried={false} {...slash} />
      <MentionBar matches={[{ userId: '1', name: 'Helper', kind: 'bot' }]} onPick={onMention} />
      <FormatBar onApply={onApply} />
      <TextInput testID="field" />
    </View>,
  );
  const field = page.getByTestId('field');
  await field.click();
  const press = async (name: string) => {
    await page.getByRole('button', { name }).click();
    await expect.element(field).toHaveFocus();
  };
  await press(
    '/paint, Paints a wall, from Painter, a bot — a program, not a person, used here recently, not running',
  );
  await press('Close the command list');
  await press('Mention Helper, a bot');
  await press('Spoiler');
  expect(slash.onPick.mock.lastCall?.[0].entry).toBe(entries[0]);
  expect(slash.onDismissList).toHaveBeenCalledOnce();
  expect(onMention).toHaveBeenCalledOnce();
  expect(onApply.mock.calls).toEqual([['spoiler']]);
});

test('the help line shows no error of the option that is being typed', async () => {
  const show = (text: string, tried = false) => (
    <SlashBar view={viewOf(text)} tried={tried} {...handlers()} />
  );
  const screen = await render(show('/paint two'));
  for (const [text, tried, help] of [
    ['/paint two', false, 'coats: How many (whole number)'],
    ['/paint two', true, 'coats must be a whole number'],
    ['/paint two ', false, 'coats must be a whole number'],
    ['/paint 2 ', false, 'colour: Which one (one of the choices: Red, optional)'],
    ['/paint 2 r ', false, 'Tap send to run /paint'],
    ['/ping ', false, 'Tap send to run /ping'],
  ] as const) {
    await screen.rerender(show(text, tried));
    await expect.element(page.getByText(help, { exact: true })).toBeVisible();
  }
});

test('the values of an option are offered, with the error of the last command above them', async () => {
  const slash = handlers();
  const show = (text: string, tone: CommandStatus['tone']) => {
    const status: CommandStatus = { tone, text: `It is ${tone}.`, at: 0, key: '' };
    return <SlashBar view={viewOf(text)} tried={false} status={status} {...slash} />;
  };
  const screen = await render(show('/paint 2 re', 'sending'));
  await expect.element(page.getByText('It is sending.')).not.toBeInTheDocument();
  await page.getByRole('button', { name: 'colour: Red' }).click();
  expect(slash.onChoice.mock.calls).toEqual([[{ label: 'Red', insert: 'r' }]]);
  await screen.rerender(show('/paint 2 re', 'error'));
  await expect.element(page.getByText('It is error.')).toBeVisible();
  await page.getByRole('button', { name: 'Dismiss' }).click();
  expect(slash.onDismissStatus).toHaveBeenCalledOnce();
});
