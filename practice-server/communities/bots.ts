import { type CommandArg, validateCommandArgs } from '../../src/vocabulary/chat/botCommands';
import { BOT_ALLOWED_PERMS, PERM } from '../../src/vocabulary/community/permissions';
import { BOTS, type Bot, findBot, sleepingBotsIn } from '../chats/botCatalogue';
import { locateRef, post } from '../chats/threadFrames';
import type { Concern } from '../concern';
import { number, text, texts } from '../fields';
import type { Client, Hub } from '../hub';
import { newId } from '../ids';
import { part, type World } from '../world';
import { announce, change, tellMembers } from './communityFrames';
import { communitiesIn, takesCommands } from './communityRecords';

/** How long the person waits to hear that a bot doesn't answer. */
const ANSWER_TIMEOUT_MS = 1500;
/** How long a bot is offline after it didn't answer. */
const SLEEP_MS = 60_000;
const MAX_RECENTS = 5;

const botRecord = ({ id, name, commands }: Bot, hub: Hub) => ({
  id,
  name,
  commands,
  online: !sleepingBotsIn(hub.world).has(id),
  permissions: PERM.VIEW | PERM.POST,
});

/** Tells everybody who sees the bot whether it is awake. */
function tellStatus(botId: string, hub: Hub): void {
  const online = !sleepingBotsIn(hub.world).has(botId);
  for (const community of communitiesIn(hub.world).values()) {
    if (!community.bots.has(botId)) continue;
    const communityId = community.id;
    tellMembers(community, { type: 'community-bot-status', communityId, botId, online }, hub);
  }
}

function readArgs(value: unknown): CommandArg[] {
  if (!Array.isArray(value)) return [];
  return value.filter(
    (arg): arg is CommandArg =>
      typeof arg?.name === 'string' && ['string', 'number', 'boolean'].includes(typeof arg.value),
  );
}

interface UsedCommand {
  readonly botId: string;
  readonly command: string;
  readonly lastUsedAt: number;
}

/** Recently used commands by person and channel, the latest first. */
const commandRecentsIn = part((_: World) => new Map<string, readonly UsedCommand[]>());

const recentsKey = (userId: string, channelId: string): string => `${userId}:${channelId}`;

function remember(from: Client, channelId: string, botId: string, command: string, hub: Hub): void {
  const key = recentsKey(from.account.id, channelId);
  const others = commandRecentsIn(hub.world)
    .get(key)
    ?.filter((r) => r.botId !== botId || r.command !== command);
  const recents = [{ botId, command, lastUsedAt: hub.world.now() }, ...(others ?? [])].slice(0, MAX_RECENTS);
  commandRecentsIn(hub.world).set(key, recents);
  hub.push([from.account.id], { type: 'command-recents', channelId, recents });
}

export const bots: Concern = {
  frames: {
    'bot-list-req': (from, _frame, hub) =>
      from.send({ type: 'bot-list', bots: BOTS.map((bot) => botRecord(bot, hub)) }),
    'bot-peek-req'(from, frame, hub) {
      const bot = findBot(text(frame, 'botId'));
      if (bot) from.send({ type: 'bot-peek', botId: bot.id, bot: botRecord(bot, hub) });
    },
    'community-bot-install': change(PERM.MANAGE_COMMUNITY, (community, _from, frame, hub) => {
      const botId = text(frame, 'botId');
      if (!findBot(botId)) return 'There is no such bot.';
      community.bots.set(botId, {
        permissions: (number(frame, 'permissions') ?? 0) & BOT_ALLOWED_PERMS,
        ...(Array.isArray(frame.channelIds) ? { channelIds: texts(frame, 'channelIds') } : {}),
      });
      announce(community, hub);
      return undefined;
    }),
    'community-bot-uninstall': change(PERM.MANAGE_COMMUNITY, (community, _from, frame, hub) => {
      community.bots.delete(text(frame, 'botId'));
      announce(community, hub);
      return undefined;
    }),
    'command-recents-req'(from, frame, hub) {
      const channelId = text(frame, 'channelId');
      const recents = commandRecentsIn(hub.world).get(recentsKey(from.account.id, channelId)) ?? [];
      from.send({ type: 'command-recents', channelId, recents });
    },
    'command-invoke'(from, frame, hub) {
      const nonce = text(frame, 'nonce');
      const refuse = (error: string, detail?: string) =>
        from.send({ type: 'command-invoke-result', nonce, error, ...(detail ? { detail } : {}) });
      const [channelId, botId] = [text(frame, 'channelId'), text(frame, 'botId')];
      const place = locateRef(from.account, `chan:${channelId}`, hub);
      const community = communitiesIn(hub.world).get(place?.messageFields.communityId ?? '');
      const channel = community?.channels.find((c) => c.id === channelId);
      if (!place || !community || !channel) return refuse('no-such-channel');
      if (!place.may.post) return refuse('forbidden');
      const bot = findBot(botId);
      if (!bot || !takesCommands(community, botId, channel)) return refuse('bot-unavailable');
      if (sleepingBotsIn(hub.world).has(botId)) return refuse('bot-offline');
      const command = bot.commands.find((c) => c.name === frame.command);
      if (!command) return refuse('unknown-command');
      const checked = validateCommandArgs(command, readArgs(frame.options));
      if (!checked.ok) return refuse('invalid-options', checked.error);

      const interactionId = newId();
      from.send({ type: 'command-invoke-result', nonce, interactionId });
      remember(from, channelId, botId, command.name, hub);
      const args = Object.fromEntries(checked.args.map((a) => [a.name, a.value]));
      const answer = bot.answer(command.name, args, from.account.displayName);
      if (!answer) {
        const late = { type: 'command-timeout', interactionId, channelId, command: command.name };
        setTimeout(() => from.send(late), ANSWER_TIMEOUT_MS);
        sleepingBotsIn(hub.world).set(botId, hub.world.now() + SLEEP_MS);
        return tellStatus(botId, hub);
      }
      const { private: onlyForAsker, ...content } = answer;
      const userId = from.account.id;
      const interaction = { userId, command: command.name, options: checked.args };
      const message = { fromUserId: botId, fromKind: 'bot' as const, ...content, interaction };
      if (!onlyForAsker) return void post(place, message, hub);
      const reply = { ...message, ...place.messageFields, id: newId(), ts: hub.world.now() };
      hub.push([userId], { type: 'command-private-reply', message: reply });
    },
  },
  tick(hub, _since, now) {
    const sleeping = sleepingBotsIn(hub.world);
    for (const [botId, until] of sleeping) {
      if (until > now) continue;
      sleeping.delete(botId);
      tellStatus(botId, hub);
    }
  },
};
