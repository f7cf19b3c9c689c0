import { MAX_BOT_COMMAND_NAME_LEN, MAX_COMMAND_ARG_TEXT_LEN } from '../limits';
import { botDisplayLabel } from '../people/names';

const BOT_COMMAND_OPTION_TYPES = ['string', 'integer', 'number', 'boolean'] as const;

type BotCommandOptionType = (typeof BOT_COMMAND_OPTION_TYPES)[number];

export interface BotCommandOption {
  readonly name: string;
  readonly description: string;
  /** One of `BOT_COMMAND_OPTION_TYPES`, or a type that this app doesn't know yet. */
  readonly type: BotCommandOptionType | (string & {});
  readonly required: boolean;
  readonly min?: number;
  readonly max?: number;
  readonly choices?: readonly { readonly name: string; readonly value: string | number }[];
}

export interface BotCommand {
  readonly name: string;
  readonly description: string;
  /** In the order in which the command takes its arguments. */
  readonly options?: readonly BotCommandOption[];
}

export type ArgValue = string | number | boolean;

export interface CommandArg {
  readonly name: string;
  readonly value: ArgValue;
}

type ArgResult<V extends ArgValue = ArgValue> =
  { readonly ok: true; readonly value: V } | { readonly ok: false; readonly error: string };

type CommandArgsResult =
  | { readonly ok: true; readonly args: readonly CommandArg[] }
  | { readonly ok: false; readonly error: string };

const BOT_COMMAND_NAME_RE = new RegExp(`^[a-z0-9_-]{1,${MAX_BOT_COMMAND_NAME_LEN}}$`);

export const isBotCommandName = (name: string): boolean => BOT_COMMAND_NAME_RE.test(name);

function rangeLabel({ min, max }: BotCommandOption): string {
  if (min !== undefined && max !== undefined) return `, ${min}–${max}`;
  if (min !== undefined) return `, at least ${min}`;
  return max === undefined ? '' : `, at most ${max}`;
}

const choicesOf = (option: BotCommandOption) => (option.choices?.length ? option.choices : undefined);

export function optionTypeLabel(option: BotCommandOption): string | undefined {
  if (choicesOf(option)) return 'one of the choices';
  switch (option.type) {
    case 'string':
      return 'text';
    case 'integer':
      return `whole number${rangeLabel(option)}`;
    case 'number':
      return `number${rangeLabel(option)}`;
    case 'boolean':
      return 'yes or no';
    default:
      return undefined;
  }
}

const refuse = (error: string) => ({ ok: false, error }) as const;

const notAChoice = ({ name, choices = [] }: BotCommandOption) =>
  refuse(`${name} must be one of: ${choices.map((c) => c.name).join(', ')}`);

function checkValue(option: BotCommandOption, value: ArgValue): ArgResult {
  const { name, min, max } = option;
  if (typeof value === 'number') {
    if (min !== undefined && value < min) return refuse(`${name} must be at least ${min}`);
    if (max !== undefined && value > max) return refuse(`${name} must be at most ${max}`);
  }
  if (typeof value === 'string') {
    if (value.trim() === '') return refuse(`${name} can't be empty`);
    if (value.length > MAX_COMMAND_ARG_TEXT_LEN) {
      return refuse(`${name} is too long (${MAX_COMMAND_ARG_TEXT_LEN} characters at most)`);
    }
  }
  const choices = choicesOf(option);
  return choices?.every((c) => c.value !== value) ? notAChoice(option) : { ok: true, value };
}

const INTEGER = /^[+-]?\d+$/;
const NUMBER = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i;
const YES = ['true', 'yes', 'on', 'y', '1'];
const NO = ['false', 'no', 'off', 'n', '0'];

/** Parses the text that a person typed for an option. An option of an unknown type refuses everything. */
export function coerceArg(option: BotCommandOption, typed: string): ArgResult {
  const { name } = option;
  const text = typed.trim();
  if (text === '') return refuse(`${name} can't be empty`);
  const word = text.toLowerCase();
  const choices = choicesOf(option);
  if (choices) {
    const choice = choices.find(
      (c) => String(c.value).toLowerCase() === word || c.name.toLowerCase() === word,
    );
    return choice ? checkValue(option, choice.value) : notAChoice(option);
  }
  switch (option.type) {
    case 'string':
      return checkValue(option, text);
    case 'integer': {
      const value = INTEGER.test(text) ? Number(text) : Number.NaN;
      return Number.isSafeInteger(value)
        ? checkValue(option, value)
        : refuse(`${name} must be a whole number`);
    }
    case 'number': {
      const value = NUMBER.test(text) ? Number(text) : Number.NaN;
      return Number.isFinite(value) ? checkValue(option, value) : refuse(`${name} must be a number`);
    }
    case 'boolean':
      if (YES.includes(word)) return { ok: true, value: true };
      return NO.includes(word) ? { ok: true, value: false } : refuse(`${name} must be yes or no`);
    default:
      return refuse(wrongType(option));
  }
}

const wrongType = (option: BotCommandOption) =>
  `${option.name} has the wrong type (${optionTypeLabel(option) ?? option.type})`;

function isOfType(type: string, value: ArgValue): boolean {
  switch (type) {
    case 'string':
    case 'boolean':
      return typeof value === type;
    case 'integer':
      return Number.isSafeInteger(value);
    case 'number':
      return Number.isFinite(value);
    default:
      return false;
  }
}

/** Checks the given arguments and returns them in the order of the command's options. */
export function validateCommandArgs(command: BotCommand, given: readonly CommandArg[]): CommandArgsResult {
  const options = command.options ?? [];
  const values = new Map<string, ArgValue>();
  for (const { name, value } of given) {
    const shown = String(name).slice(0, 40);
    if (!options.some((o) => o.name === name)) {
      return refuse(`/${command.name} has no option called ${shown}`);
    }
    if (values.has(name)) return refuse(`${shown} was given twice`);
    values.set(name, value);
  }
  const args: CommandArg[] = [];
  for (const option of options) {
    const value = values.get(option.name);
    if (value === undefined) {
      if (option.required) return refuse(`${option.name} is required`);
      continue;
    }
    if (!isOfType(option.type, value)) return refuse(wrongType(option));
    const checked = checkValue(option, value);
    if (!checked.ok) return checked;
    args.push({ name: option.name, value: checked.value });
  }
  return { ok: true, args };
}

export const commandUsage = ({ name, options = [] }: BotCommand): string =>
  [`/${name}`, ...options.map((o) => (o.required ? `<${o.name}>` : `[${o.name}]`))].join(' ');

export function spellArgValue(value: ArgValue): string {
  const text = String(value);
  return text === '' || /[\s"]/.test(text) ? `"${text.replaceAll('"', "'")}"` : text;
}

/** A command with its arguments as text, such as `/roll sides:6`; shown with the bot's answer. */
export const formatInvocation = (command: string, args: readonly CommandArg[] = []): string =>
  [`/${command}`, ...args.map((a) => `${a.name}:${spellArgValue(a.value)}`)].join(' ');

const COMMAND_FAILURE_CODES = [
  'invalid-options',
  'bot-offline',
  'bot-unavailable',
  'unknown-command',
  'forbidden',
  'no-such-channel',
  'rate-limited',
  'offline',
  'no-reply',
] as const;

/** "offline" and "no-reply" are found out by this device; the server sends the other codes. */
export type CommandFailureCode = (typeof COMMAND_FAILURE_CODES)[number];

export function commandFailureLabel(
  code: CommandFailureCode | (string & {}),
  botName: string,
  command: string,
  detail?: string,
): string | undefined {
  const bot = botDisplayLabel(botName);
  switch (code) {
    case 'invalid-options':
      return detail ? `/${command}: ${detail}` : `/${command} didn't accept those options.`;
    case 'bot-offline':
      return `${bot} isn't running right now, so /${command} wasn't sent.`;
    case 'bot-unavailable':
      return `${bot} can't answer commands in this channel.`;
    case 'unknown-command':
      return `${bot} doesn't have /${command} any more.`;
    case 'forbidden':
      return "You can't send messages in this channel.";
    case 'no-such-channel':
      return 'This channel is gone.';
    case 'rate-limited':
      return 'Slow down: try that again in a moment.';
    case 'offline':
      return `You're offline, so /${command} wasn't sent.`;
    case 'no-reply':
      return `The server didn't answer. /${command} may not have gone through.`;
    default:
      return undefined;
  }
}

export const commandSendingLabel = (botName: string, command: string): string =>
  `Sending /${command} to ${botDisplayLabel(botName)}…`;

export const commandTimeoutLabel = (botName: string, command: string): string =>
  `${botDisplayLabel(botName)} didn't respond to /${command} in time.`;

export const PRIVATE_REPLY_NOTE = 'Only you can see this';
export const PRIVATE_REPLY_DISMISS = 'Dismiss';
