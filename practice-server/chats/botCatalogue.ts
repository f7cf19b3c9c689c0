import { randomInt } from 'node:crypto';
import type { ArgValue, BotCommand } from '../../src/vocabulary/chat/botCommands';
import { DICE_KIND_LABEL, DICE_RANGE, type DiceKind } from '../../src/vocabulary/chat/dice';
import type { ChatMessage } from '../../src/vocabulary/chat/messages';
import { part, type World } from '../world';

interface BotAnswer extends Pick<ChatMessage, 'body' | 'dice'> {
  /** Only the person who asked sees it. */
  readonly private?: boolean;
}

export interface Bot {
  readonly id: string;
  readonly name: string;
  readonly commands: readonly BotCommand[];
  /** Undefined when the bot fails to answer. */
  answer(command: string, args: Readonly<Record<string, ArgValue>>, asker: string): BotAnswer | undefined;
}

const DRINKS = [
  { name: 'Espresso', value: 'espresso' },
  { name: 'Flat white', value: 'flat-white' },
  { name: 'Mint tea', value: 'mint-tea' },
];

const barista: Bot = {
  id: 'bot-barista',
  name: 'Barista',
  commands: [
    {
      name: 'order',
      description: 'Order something to drink',
      options: [
        { name: 'drink', description: 'What it should be', type: 'string', required: true, choices: DRINKS },
        { name: 'cups', description: 'How many', type: 'integer', required: true, min: 1, max: 12 },
        { name: 'sugar', description: 'Spoons in each cup', type: 'number', required: false, min: 0, max: 5 },
        { name: 'to-go', description: 'In a paper cup', type: 'boolean', required: false },
        { name: 'note', description: 'Anything else', type: 'string', required: false },
      ],
    },
    { name: 'menu', description: 'See what there is, just for you' },
    { name: 'nap', description: 'Send the barista to sleep for a minute' },
  ],
  answer(command, args, asker) {
    if (command === 'menu') {
      return { body: DRINKS.map((d) => `- ${d.name}`).join('\n'), private: true };
    }
    if (command !== 'order') return undefined;
    const drink = DRINKS.find((d) => d.value === args.drink)?.name;
    const extras = [
      args.sugar ? `with sugar (${args.sugar})` : '',
      args['to-go'] ? 'to go' : '',
      args.note ? `“${args.note}”` : '',
    ].filter(Boolean);
    return { body: [`${args.cups} × **${drink}** for ${asker}`, ...extras].join(', ') };
  },
};

const croupier: Bot = {
  id: 'bot-croupier',
  name: 'Croupier',
  commands: [
    {
      name: 'throw',
      description: 'Throw a die, a dart or a ball, or spin the slots',
      options: [
        {
          name: 'game',
          description: 'A die when left out',
          type: 'string',
          required: false,
          choices: Object.entries(DICE_KIND_LABEL).map(([value, name]) => ({ name, value })),
        },
      ],
    },
  ],
  answer(_command, { game = 'die' }) {
    const kind = game as DiceKind;
    const [min, max] = DICE_RANGE[kind];
    return { body: '', dice: { kind, value: randomInt(min, max + 1) } };
  },
};

export const BOTS: readonly Bot[] = [barista, croupier];

/** Bots that take no commands at the moment, by id, with the time at which they will again. */
export const sleepingBotsIn = part((_: World) => new Map<string, number>());

export const findBot = (id: string): Bot | undefined => BOTS.find((bot) => bot.id === id);
