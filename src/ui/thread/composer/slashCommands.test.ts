import { describe, expect, test } from 'vitest';
import type { BotCommand, BotCommandOption } from '../../../vocabulary/chat/botCommands';
import type { CommunityBot } from '../../../vocabulary/community/communities';
import { parseSlashArgs } from './slashArgs';
import {
  detectSlashToken,
  rankSlashCommands,
  type SlashEntry,
  slashApplyChoice,
  slashEntriesForChannel,
  slashPicksOnSubmit,
  slashPickText,
  slashView,
} from './slashCommands';

const option = (name: string, type = 'string', more: Partial<BotCommandOption> = {}): BotCommandOption => ({
  name,
  description: '',
  type,
  required: false,
  ...more,
});
const colour = option('colour', 'string', {
  required: true,
  choices: [
    { name: 'Red', value: 'r' },
    { name: 'Sky', value: 'light blue' },
  ],
});
const remind: BotCommand = {
  name: 'remind',
  description: 'Tells you later',
  options: [
    option('minutes', 'integer', { required: true, min: 1 }),
    option('loud', 'boolean'),
    option('text', 'string', { required: true }),
  ],
};
const paint: BotCommand = {
  name: 'paint',
  description: 'Paints a wall',
  options: [colour, option('twice', 'boolean')],
};
const ping: BotCommand = { name: 'ping', description: 'Answers' };

const entry = (botName: string, command: BotCommand): SlashEntry => ({
  botId: botName.toLowerCase(),
  botName,
  command,
});

test('a channel offers the commands of the bots that take them there', () => {
  const bot = (more: Partial<CommunityBot>): CommunityBot => ({
    botId: 'b',
    name: 'Bot',
    permissions: 0,
    ...more,
  });
  const entries = slashEntriesForChannel(
    [
      bot({ commands: [ping, paint], commandChannelIds: ['c'], avatarUrl: '' }),
      bot({ commands: [ping], commandChannelIds: ['other'] }),
      bot({ commands: [ping] }),
      bot({ commands: [ping], commandChannelIds: ['c'], online: false, avatarUrl: 'https://x/y' }),
    ],
    'c',
  );
  expect(entries.map(({ command, online, botAvatarUrl }) => [command.name, online, botAvatarUrl])).toEqual([
    ['ping', undefined, undefined],
    ['paint', undefined, undefined],
    ['ping', false, 'https://x/y'],
  ]);
});

test.each([
  ['/', 1, { name: '', nameEnd: 1, inName: true }],
  ['/PING now', 5, { name: 'ping', nameEnd: 5, inName: true }],
  ['/ping now', 6, { name: 'ping', nameEnd: 5, inName: false }],
  [`/${'a'.repeat(32)}`, 0, { name: 'a'.repeat(32), nameEnd: 33, inName: true }],
  [`/${'a'.repeat(33)}`, 0, null],
  ['/ping. now', 2, null],
  ['/ping\nnow', 2, null],
  [' /ping', 2, null],
])('the command in %j', (text, caret, expected) => {
  expect(detectSlashToken(text, caret)).toEqual(expected);
});

test('commands are ranked by fit, then by what was used last here', () => {
  const entries = [entry('Zed', ping), entry('Abe', paint), entry('Abe', ping), entry('Pia', remind)];
  const ranked = (query: string, recents: Parameters<typeof rankSlashCommands>[1] = []) =>
    rankSlashCommands(entries, recents, query).map(
      ({ entry: { botName, command }, recent }) => `${botName} ${command.name}${recent ? '*' : ''}`,
    );
  expect(ranked('')).toEqual(['Abe paint', 'Abe ping', 'Pia remind', 'Zed ping']);
  expect(ranked('P')).toEqual(['Abe paint', 'Abe ping', 'Zed ping', 'Pia remind']);
  expect(ranked('wall')).toEqual(['Abe paint']);
  expect(
    ranked('', [
      { botId: 'zed', command: 'ping', lastUsedAt: 9 },
      { botId: 'abe', command: 'ping', lastUsedAt: 5 },
    ]),
  ).toEqual(['Zed ping*', 'Abe ping*', 'Abe paint', 'Pia remind']);
});

describe('the options of a command', () => {
  const args = (command: BotCommand, text: string) => {
    const parse = parseSlashArgs(command, text);
    return parse.error ?? Object.fromEntries((parse.args ?? []).map(({ name, value }) => [name, value]));
  };

  test.each([
    [remind, ' 5 no buy  "oat" milk', { minutes: 5, loud: false, text: 'buy  "oat" milk' }],
    [remind, ' 5 no "buy milk"', { minutes: 5, loud: false, text: 'buy milk' }],
    [remind, ' 5 no "buy milk" now', { minutes: 5, loud: false, text: '"buy milk" now' }],
    [remind, ' text:"buy milk" 5', { minutes: 5, text: 'buy milk' }],
    [remind, ' MINUTES:5 yes at:noon', { minutes: 5, loud: true, text: 'at:noon' }],
    [remind, ' 5 no "unclosed text', { minutes: 5, loud: false, text: 'unclosed text' }],
    [paint, ' sky', { colour: 'light blue' }],
    [ping, ' ', {}],
    [remind, ' 5 no text:a b', `/remind doesn't take "b"`],
    [ping, ' now', '/ping takes no options'],
    [remind, ' minutes:5 minutes:6 text:a', 'minutes was given twice'],
    [remind, ' minutes: 5', "minutes can't be empty"],
    [remind, ' soon', 'minutes must be a whole number'],
    [remind, ' 0 yes a', 'minutes must be at least 1'],
    [remind, ' 5', 'text is required'],
  ] as const)('%o with %j', (command, text, expected) => {
    expect(args(command, text)).toEqual(expected);
  });

  test.each([
    [' 5 no buy milk', 2, 'minutes', { start: 1, end: 2 }, '5'],
    [' 5 no buy milk', 12, 'text', { start: 6, end: 14 }, 'buy mi'],
    [' text:"a b" 5', 9, 'text', { start: 6, end: 11 }, 'a '],
    [' text:a  ', 9, 'minutes', { start: 9, end: 9 }, ''],
    [' text:a 5 yes stray', 18, null, null, ''],
    [' 5 yes a ', 9, null, null, ''],
  ])('the caret in %j at %i', (text, caret, active, activeSpan, activeQuery) => {
    expect(parseSlashArgs(remind, text, caret)).toMatchObject({ active, activeSpan, activeQuery });
  });
});

describe('what the composer shows', () => {
  const entries = [entry('Abe', paint), entry('Abe', ping), entry('Zed', ping)];
  const view = (text: string, chosen: Parameters<typeof slashView>[4] = null, caret = text.length) =>
    slashView(text, caret, entries, [], chosen);
  const choices = (text: string) => {
    const shown = view(text);
    return shown.mode === 'args' ? shown.choices.map(({ label }) => label) : shown.mode;
  };

  test('commands while the name is typed, then the options of the one that it names', () => {
    expect(view('hello').mode).toBe('none');
    expect(view('/xyz').mode).toBe('none');
    expect(view('/xyz 1').mode).toBe('none');
    expect(view('/paint').mode).toBe('pick');
    expect(view('/paint ')).toMatchObject({ mode: 'args', entry: entries[0] });
  });

  test('two bots with the same command are told apart by the pick', () => {
    expect(view('/ping ')).toMatchObject({
      mode: 'pick',
      rows: [{ entry: entries[1] }, { entry: entries[2] }],
    });
    expect(view('/ping ', { botId: 'zed', name: 'ping' })).toMatchObject({ mode: 'args', entry: entries[2] });
    expect(view('/ping ', { botId: 'zed', name: 'paint' }).mode).toBe('pick');
  });

  test('values are proposed until one is complete', () => {
    expect(choices('/paint ')).toEqual(['Red', 'Sky']);
    expect(choices('/paint s')).toEqual(['Sky']);
    expect(choices('/paint SKY')).toEqual([]);
    expect(choices('/paint r ')).toEqual([]);
    expect(choices('/paint r y')).toEqual(['Yes']);
  });

  test('a proposed value takes the place of what was typed', () => {
    const apply = (text: string, caret: number, place: number) => {
      const shown = view(text, null, caret);
      if (shown.mode !== 'args') throw new Error('no options');
      return slashApplyChoice(text, shown, shown.choices[place]!);
    };
    expect(apply('/paint ', 7, 1)).toEqual({ text: '/paint "light blue" ', caret: 20 });
    expect(apply('/paint s yes', 8, 0)).toEqual({ text: '/paint "light blue" yes', caret: 19 });
  });

  test('sending picks a command only when its name is being typed', () => {
    const picks = (text: string) => {
      const shown = view(text);
      return shown.mode === 'pick' && slashPicksOnSubmit(shown.rows[0]!, shown.token);
    };
    expect([picks('/'), picks('/pi'), picks('/wall')]).toEqual([true, true, false]);
    expect(slashPickText(entries[0]!)).toBe('/paint ');
  });
});
