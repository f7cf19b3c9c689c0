// Parses the text after a command's name into values for its options.
import {
  type ArgValue,
  type BotCommand,
  type BotCommandOption,
  type CommandArg,
  coerceArg,
  validateCommandArgs,
} from '../../../vocabulary/chat/botCommands';
import type { TextSpan } from './fieldText';

/** One value in the text after the command's name. */
interface SlashArgToken extends TextSpan {
  readonly valueStart: number;
  /** The option's name, if the text contains it, as in "option:value". */
  readonly key?: string;
  /** The value without its quotes. */
  readonly raw: string;
}

export interface SlashSlot {
  readonly option: BotCommandOption;
  /** Absent until the text gives the option a value. */
  readonly raw?: string;
  readonly value?: ArgValue;
  readonly error?: string;
}

/** Positions are counted from the end of the command's name. */
export interface SlashParse {
  /** One slot for each option, in the order of the options. */
  readonly slots: readonly SlashSlot[];
  /** The option that the caret is in. */
  readonly active: string | null;
  readonly activeSpan: TextSpan | null;
  /** The value of the active option, up to the caret. */
  readonly activeQuery: string;
  readonly error?: string;
  /** What to invoke the command with; absent while there is an error. */
  readonly args?: readonly CommandArg[];
}

/** Where a run of characters that match `characters` ends, if it begins at `from`. */
function runEnd(characters: RegExp, text: string, from: number): number {
  characters.lastIndex = from;
  return characters.test(text) ? characters.lastIndex : from;
}
const NAME_RUN = /[\w-]+/y;
const BLANK_RUN = /\s+/y;
const WORD_RUN = /\S+/y;

/** Splits the text after a command's name into values. They may be in quotes, and follow the name of their option. */
function tokenize(argText: string, optionNames: ReadonlySet<string>): readonly SlashArgToken[] {
  const tokens: SlashArgToken[] = [];
  let at = runEnd(BLANK_RUN, argText, 0);
  while (at < argText.length) {
    const start = at;
    const keyEnd = runEnd(NAME_RUN, argText, start);
    const key = argText.slice(start, keyEnd).toLowerCase();
    const named = argText.charAt(keyEnd) === ':' && optionNames.has(key);
    const valueStart = named ? keyEnd + 1 : start;
    let end: number;
    let raw: string;
    if (argText.charAt(valueStart) === '"') {
      const closing = argText.indexOf('"', valueStart + 1);
      end = closing < 0 ? argText.length : closing + 1;
      raw = argText.slice(valueStart + 1, closing < 0 ? end : closing);
    } else {
      end = runEnd(WORD_RUN, argText, valueStart);
      raw = argText.slice(valueStart, end);
    }
    tokens.push({ start, end, valueStart, raw, ...(named ? { key } : {}) });
    at = runEnd(BLANK_RUN, argText, end);
  }
  return tokens;
}

/** A token and the option that it fills; no option if there are too many values. */
interface Placed {
  readonly token: SlashArgToken;
  readonly option?: BotCommandOption;
}

/** Named values go to their option, the others to the first free ones. */
function placeTokens(options: readonly BotCommandOption[], argText: string) {
  const byName = new Map(options.map((option) => [option.name, option]));
  const tokens = tokenize(argText, new Set(byName.keys()));
  const raws = new Map<BotCommandOption, string>();
  const placed: Placed[] = [];
  let twice: string | undefined;
  for (const token of tokens) {
    const option = token.key === undefined ? undefined : byName.get(token.key);
    if (!option) continue;
    if (raws.has(option)) twice ??= option.name;
    raws.set(option, token.raw);
    placed.push({ token, option });
  }

  const last = options.at(-1);
  const greedy = last?.type === 'string' && !last.choices?.length ? last : undefined;
  const free = options.filter((option) => !raws.has(option));
  let stray: string | undefined;
  for (let i = 0; i < tokens.length; i++) {
    let token = tokens[i]!;
    if (token.key !== undefined) continue;
    const option = free.shift();
    if (!option) stray ??= token.raw;
    else if (option === greedy) {
      // If the last option is a text, it takes all remaining words as they were typed.
      let end = token.end;
      for (let next = tokens[i + 1]; next && next.key === undefined; next = tokens[i + 1]) {
        end = next.end;
        i++;
      }
      if (end > token.end) token = { ...token, end, raw: argText.slice(token.start, end) };
    }
    if (option) raws.set(option, token.raw);
    placed.push({ token, option });
  }
  return { placed, raws, twice, stray };
}

function fillSlot(option: BotCommandOption, raw: string | undefined): SlashSlot {
  if (raw === undefined) return { option };
  const result = coerceArg(option, raw);
  return result.ok ? { option, raw, value: result.value } : { option, raw, error: result.error };
}

type Active = Pick<SlashParse, 'active' | 'activeSpan' | 'activeQuery'>;

function activeOption(
  placed: readonly Placed[],
  slots: readonly SlashSlot[],
  argText: string,
  caret: number,
): Active {
  const at = placed.find(({ token }) => token.start <= caret && caret <= token.end);
  if (!at) {
    const next = slots.find(({ raw }) => raw === undefined);
    return {
      active: next?.option.name ?? null,
      activeSpan: next ? { start: caret, end: caret } : null,
      activeQuery: '',
    };
  }
  if (!at.option) return { active: null, activeSpan: null, activeQuery: '' };
  const { valueStart, end } = at.token;
  return {
    active: at.option.name,
    activeSpan: { start: valueStart, end },
    activeQuery: argText.slice(valueStart, Math.max(valueStart, caret)).replace(/^"/, ''),
  };
}

export function parseSlashArgs(command: BotCommand, argText: string, caret = argText.length): SlashParse {
  const options = command.options ?? [];
  const { placed, raws, twice, stray } = placeTokens(options, argText);
  const slots = options.map((option) => fillSlot(option, raws.get(option)));
  const parse = { slots, ...activeOption(placed, slots, argText, caret) };
  const fail = (error: string): SlashParse => ({ ...parse, error });

  if (stray !== undefined) {
    return fail(
      options.length > 0 ? `/${command.name} doesn't take "${stray}"` : `/${command.name} takes no options`,
    );
  }
  if (twice !== undefined) return fail(`${twice} was given twice`);
  const wrong = slots.find(({ error }) => error !== undefined)?.error;
  if (wrong !== undefined) return fail(wrong);
  const missing = slots.find(({ option, raw }) => option.required && raw === undefined);
  if (missing) return fail(`${missing.option.name} is required`);
  const given = slots.flatMap(({ option, value }) =>
    value === undefined ? [] : { name: option.name, value },
  );
  const checked = validateCommandArgs(command, given);
  return checked.ok ? { ...parse, args: checked.args } : fail(checked.error);
}
