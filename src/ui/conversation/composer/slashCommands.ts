// Bot commands in the composer: when its text is one, which ones to offer, and what its options hold so far.

import type { CommandRecent } from '../../../gateway/commandSync';
import { compareText } from '../../../platform/locale';
import {
  type ArgValue,
  type BotCommand,
  type BotCommandOption,
  type CommandArg,
  coerceArg,
  spellArgValue,
  validateCommandArgs,
} from '../../../vocabulary/botCommands';
import type { CommunityBot } from '../../../vocabulary/communities';
import { MAX_BOT_COMMAND_NAME_LEN } from '../../../vocabulary/limits';
import type { SlashEntry } from '../threadTypes';
import type { CaretText, TextSpan } from './fieldText';

export const SLASH_PICK_LIMIT = 25;

/** The "/name" at the start of the composer's text. */
export interface SlashToken {
  /** In lower case; may be empty. */
  readonly name: string;
  /** The place just past the name. */
  readonly nameEnd: number;
  /** The caret still touches the name. */
  readonly inName: boolean;
}

export interface SlashPickRow {
  readonly entry: SlashEntry;
  /** Used in this channel before. */
  readonly recent: boolean;
}

/** One piece of the text after the name. */
export interface SlashArgToken extends TextSpan {
  readonly valueStart: number;
  /** The option that the text names itself, as in "option:value". */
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

/** Places count from the end of the command's name. */
export interface SlashParse {
  /** One for each option, in their order. */
  readonly slots: readonly SlashSlot[];
  /** The option that the caret is in. */
  readonly active: string | null;
  readonly activeSpan: TextSpan | null;
  /** The active value up to the caret. */
  readonly activeQuery: string;
  readonly error?: string;
  /** What to invoke the command with; absent while there is an error. */
  readonly args?: readonly CommandArg[];
}

export interface SlashChoiceRow {
  readonly label: string;
  readonly insert: string;
}

/** The command last picked from the list: two bots may offer the same name. */
export interface ChosenCommand {
  readonly botId: string;
  readonly name: string;
}

export interface SlashPickView {
  readonly mode: 'pick';
  readonly token: SlashToken;
  readonly rows: readonly SlashPickRow[];
}

export interface SlashArgsView {
  readonly mode: 'args';
  readonly token: SlashToken;
  readonly entry: SlashEntry;
  readonly parse: SlashParse;
  readonly choices: readonly SlashChoiceRow[];
}

export type SlashViewState = { readonly mode: 'none' } | SlashPickView | SlashArgsView;

export const NO_SLASH_VIEW: SlashViewState = { mode: 'none' };

export function slashEntriesForChannel(
  bots: readonly CommunityBot[] | undefined,
  channelId: string,
): readonly SlashEntry[] {
  return (bots ?? [])
    .filter((bot) => bot.commandChannelIds?.includes(channelId))
    .flatMap((bot) =>
      (bot.commands ?? []).map((command) => ({
        botId: bot.botId,
        botName: bot.name,
        botAvatarAccent: bot.avatarAccent,
        ...(bot.avatarUrl ? { botAvatarUrl: bot.avatarUrl } : {}),
        ...(bot.online === undefined ? {} : { online: bot.online }),
        command,
      })),
    );
}

export function detectSlashToken(text: string, caret: number): SlashToken | null {
  const name = /^\/([\w-]*)(?!\S)/.exec(text)?.[1];
  if (name === undefined || name.length > MAX_BOT_COMMAND_NAME_LEN || text.includes('\n')) return null;
  const nameEnd = name.length + 1;
  return { name: name.toLowerCase(), nameEnd, inName: caret <= nameEnd };
}

/** How well an entry fits what was typed, 0 being best; null when it doesn't. */
function tierOf({ command, botName }: SlashEntry, query: string): number | null {
  if (command.name.startsWith(query)) return 0;
  if (command.name.includes(query)) return 1;
  if (command.description.toLowerCase().includes(query)) return 2;
  return botName.toLowerCase().startsWith(query) ? 3 : null;
}

/** Best fit first; among equals, the bots and commands used last in this channel. */
export function rankSlashCommands(
  entries: readonly SlashEntry[],
  recents: readonly CommandRecent[],
  query: string,
  limit = SLASH_PICK_LIMIT,
): readonly SlashPickRow[] {
  const botUsedAt = new Map<string, number>();
  const usedAt = new Map<string, number>();
  const commandKey = (botId: string, name: string) => `${name}:${botId}`;
  for (const { botId, command, lastUsedAt } of recents) {
    botUsedAt.set(botId, Math.max(botUsedAt.get(botId) ?? 0, lastUsedAt));
    usedAt.set(commandKey(botId, command), lastUsedAt);
  }
  const wanted = query.toLowerCase();
  const ranked = entries.flatMap((entry) => {
    const tier = tierOf(entry, wanted);
    if (tier === null) return [];
    const used = usedAt.get(commandKey(entry.botId, entry.command.name)) ?? 0;
    return { entry, tier, used, botUsed: botUsedAt.get(entry.botId) ?? 0 };
  });
  ranked.sort(
    (a, b) =>
      a.tier - b.tier ||
      b.botUsed - a.botUsed ||
      b.used - a.used ||
      compareText(a.entry.botName, b.entry.botName) ||
      compareText(a.entry.botId, b.entry.botId) ||
      compareText(a.entry.command.name, b.entry.command.name),
  );
  return ranked.slice(0, limit).map(({ entry, used }) => ({ entry, recent: used > 0 }));
}

/** The end of the run of such characters that begins at `from`. */
function runEnd(characters: RegExp, text: string, from: number): number {
  characters.lastIndex = from;
  return characters.test(text) ? characters.lastIndex : from;
}
const NAME_RUN = /[\w-]+/y;
const BLANK_RUN = /\s+/y;
const WORD_RUN = /\S+/y;

/** Cuts the text after a command's name into values, "in quotes" and with their option's name or not. */
export function tokenize(argText: string, optionNames: ReadonlySet<string>): readonly SlashArgToken[] {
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

/** A token and the option that it fills; none when it is one too many. */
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
      // A text at the end takes all the words that follow, as they were typed.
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

const YES_NO: readonly SlashChoiceRow[] = [
  { label: 'Yes', insert: 'true' },
  { label: 'No', insert: 'false' },
];

/** The values to propose for an option; none for one that takes free text or numbers. */
export function slashChoiceRows(option: BotCommandOption, query: string): readonly SlashChoiceRow[] {
  const rows = option.choices?.length
    ? option.choices.map(({ name, value }) => ({ label: name, insert: spellArgValue(value) }))
    : option.type === 'boolean'
      ? YES_NO
      : [];
  const wanted = query.trim().toLowerCase();
  return rows.filter(
    ({ label, insert }) => label.toLowerCase().startsWith(wanted) || insert.toLowerCase().startsWith(wanted),
  );
}

function choicesFor({ slots, active, activeQuery }: SlashParse): readonly SlashChoiceRow[] {
  const option = slots.find((slot) => slot.option.name === active)?.option;
  const wanted = activeQuery.trim().toLowerCase();
  if (!option || !(option.required || wanted)) return [];
  const rows = slashChoiceRows(option, activeQuery);
  const complete = rows.some(
    ({ label, insert }) => label.toLowerCase() === wanted || insert.toLowerCase() === wanted,
  );
  return complete ? [] : rows;
}

/** What the composer shows for its text: nothing, commands to pick from, or the options of one. */
export function slashView(
  text: string,
  caret: number,
  entries: readonly SlashEntry[],
  recents: readonly CommandRecent[],
  chosen: ChosenCommand | null,
): SlashViewState {
  const token = entries.length > 0 ? detectSlashToken(text, caret) : null;
  if (!token) return NO_SLASH_VIEW;
  const pickFrom = (offered: readonly SlashEntry[]): SlashViewState => {
    const rows = rankSlashCommands(offered, recents, token.name);
    return rows.length > 0 ? { mode: 'pick', token, rows } : NO_SLASH_VIEW;
  };
  if (token.inName) return pickFrom(entries);

  const named = entries.filter(({ command }) => command.name === token.name);
  const entry =
    (chosen?.name === token.name ? named.find(({ botId }) => botId === chosen.botId) : undefined) ??
    (named.length === 1 ? named[0] : undefined);
  if (!entry) return pickFrom(named);
  const parse = parseSlashArgs(entry.command, text.slice(token.nameEnd), Math.max(0, caret - token.nameEnd));
  return { mode: 'args', token, entry, parse, choices: choicesFor(parse) };
}

/** Whether sending picks the row, rather than posting the text as a message. */
export const slashPicksOnSubmit = (row: SlashPickRow, token: SlashToken, forced = false): boolean =>
  forced || row.entry.command.name.startsWith(token.name);

export const slashPickText = ({ command }: SlashEntry): string => `/${command.name} `;

/** Puts a proposed value in place of what the active option holds. */
export function slashApplyChoice(text: string, view: SlashArgsView, choice: SlashChoiceRow): CaretText {
  const span = view.parse.activeSpan;
  if (!span) return { text, caret: text.length };
  const { nameEnd } = view.token;
  const after = text.slice(nameEnd + span.end);
  const before = text.slice(0, nameEnd + span.start) + choice.insert + (after.startsWith(' ') ? '' : ' ');
  return { text: before + after, caret: before.length };
}
