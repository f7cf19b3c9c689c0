// Bot commands in the composer: recognises them, and suggests commands and the values of their options.

import type { CommandRecent } from '../../../gateway/chats/commandSync';
import { compareText } from '../../../platform/locale';
import { type BotCommand, type BotCommandOption, spellArgValue } from '../../../vocabulary/chat/botCommands';
import type { CommunityBot } from '../../../vocabulary/community/communities';
import { MAX_BOT_COMMAND_NAME_LEN } from '../../../vocabulary/limits';
import type { CaretText } from './fieldText';
import { parseSlashArgs, type SlashParse } from './slashArgs';

const SLASH_PICK_LIMIT = 25;

/** A command that a bot offers in the conversation. */
export interface SlashEntry {
  readonly botId: string;
  readonly botName: string;
  readonly botAvatarAccent?: string;
  readonly botAvatarUrl?: string;
  readonly online?: boolean;
  readonly command: BotCommand;
}

/** The "/name" at the start of the composer's text. */
interface SlashToken {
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

export interface SlashChoiceRow {
  readonly label: string;
  readonly insert: string;
}

/** The command last picked from the list. Two bots may have commands of the same name. */
export interface ChosenCommand {
  readonly botId: string;
  readonly name: string;
}

interface SlashPickView {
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
  if (name === undefined || name.length > MAX_BOT_COMMAND_NAME_LEN || text.trimEnd().includes('\n'))
    return null;
  const nameEnd = name.length + 1;
  // On a phone, Enter begins a new line. Pressed right after the name, it was meant to accept the command.
  const isEntered = text.includes('\n') && text.trimEnd().length === nameEnd;
  return { name: name.toLowerCase(), nameEnd, inName: caret <= nameEnd || isEntered };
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

const YES_NO: readonly SlashChoiceRow[] = [
  { label: 'Yes', insert: 'true' },
  { label: 'No', insert: 'false' },
];

/** The values to propose for an option; none for one that takes free text or numbers. */
function slashChoiceRows(option: BotCommandOption, query: string): readonly SlashChoiceRow[] {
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

/** Replaces the value of the active option by a proposed one. */
export function slashApplyChoice(text: string, view: SlashArgsView, choice: SlashChoiceRow): CaretText {
  const span = view.parse.activeSpan;
  if (!span) return { text, caret: text.length };
  const { nameEnd } = view.token;
  const after = text.slice(nameEnd + span.end);
  const before = text.slice(0, nameEnd + span.start) + choice.insert + (after.startsWith(' ') ? '' : ' ');
  return { text: before + after, caret: before.length };
}
