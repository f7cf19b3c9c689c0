import { type Clock, systemClock } from '../../platform/clock';
import { randomBelow } from '../../platform/crypto/random';
import { apiOf, createStore, patch } from '../../state/store';
import {
  type CommandArg,
  type CommandFailureCode,
  commandFailureLabel,
  commandSendingLabel,
  commandTimeoutLabel,
} from '../../vocabulary/chat/botCommands';
import { withKey, withoutKey } from '../../vocabulary/maps';
import { communityFrames } from '../community/frames';
import { connectionFrames } from '../line/frames';
import { KeyedTimers } from '../line/keyedTimers';
import type { Send, SentBy } from '../line/sentFrames';
import { Waiters } from '../line/waiters';
import { createSynchroniser, type Handlers } from '../synchroniser';
import {
  addPrivateReply,
  dropPrivateReply,
  keepPrivateReplies,
  type PrivateReplies,
  type PrivateReply,
} from './privateReplies';
import type { commandSends } from './sends';

const COMMAND_STATUS_LINGER_MS = 8000;
const COMMAND_LIVE_WAIT_MS = 4000;
const COMMAND_REPLY_TIMEOUT_MS = 10_000;
/** After this long without an answer, the channel's recent commands are asked for: they tell whether it ran. */
const COMMAND_DOUBT_MS = 8000;
/** Accepted commands are only remembered to name the bot if it never answers; the latest are enough. */
const MAX_TRACKED_INTERACTIONS = 32;

export interface CommandRecent {
  readonly botId: string;
  readonly command: string;
  readonly lastUsedAt: number;
}

export interface CommandStatus {
  readonly tone: 'sending' | 'error';
  readonly text: string;
  readonly at: number;
  /** Identifies the command that set this status, so that an older command doesn't clear it. */
  readonly key: string;
}

export interface CommandInvocation {
  readonly communityId: string;
  readonly channelId: string;
  readonly botId: string;
  readonly botName: string;
  /** Without the slash. */
  readonly command: string;
  readonly options: readonly CommandArg[];
}

interface InvokeResult {
  readonly interactionId?: string;
  readonly error?: CommandFailureCode | (string & {});
  readonly detail?: string;
}

interface CommandSyncOptions {
  readonly send: Send<typeof commandSends>;
  readonly awaitLive: (ms: number) => Promise<boolean>;
  readonly clock?: Clock;
}

/** Runs the slash commands of bots, and keeps what the bots answer to this person alone. */
export function createCommandSync({ send, awaitLive, clock = systemClock }: CommandSyncOptions) {
  // By channel id.
  const store = createStore({
    commandRecents: new Map() as ReadonlyMap<string, readonly CommandRecent[]>,
    commandStatus: new Map() as ReadonlyMap<string, CommandStatus>,
    privateReplies: new Map() as PrivateReplies,
  });
  const results = new Waiters<InvokeResult, SentBy<typeof commandSends>>({ send, awaitLive, clock });
  const lingering = new KeyedTimers(clock);
  /** Accepted invocations, the oldest first: they name the bot should it never answer. */
  const interactions = new Map<string, Pick<CommandInvocation, 'botName' | 'command'>>();
  /** Rises with each reset, so that commands of an earlier account change nothing. */
  let generation = 0;
  /** The last request for a channel's recent commands, until it is answered. */
  let wantsRecents: SentBy<typeof commandSends, 'command-recents-req'> | null = null;

  function show(tone: CommandStatus['tone'], channelId: string, key: string, text: string): void {
    const status: CommandStatus = { tone, text, at: clock.now(), key };
    patch(store, { commandStatus: withKey(store.get().commandStatus, channelId, status) });
  }

  function showError(channelId: string, key: string, text: string): void {
    lingering.start(channelId, COMMAND_STATUS_LINGER_MS, () => clearStatus(channelId, key));
    show('error', channelId, key, text);
  }

  function clearStatus(channelId: string, key: string): void {
    const { commandStatus } = store.get();
    if (commandStatus.get(channelId)?.key !== key) return;
    patch(store, { commandStatus: withoutKey(commandStatus, channelId) });
  }

  function remember(interactionId: string, { botName, command }: CommandInvocation): void {
    interactions.set(interactionId, { botName, command });
    const [oldest] = interactions.keys();
    if (interactions.size > MAX_TRACKED_INTERACTIONS) interactions.delete(oldest!);
  }

  /** When the person last used the command there, by the server's clock; undefined when that isn't known. */
  const lastUse = ({ channelId, botId, command }: CommandInvocation): number | undefined => {
    const recents = store.get().commandRecents.get(channelId);
    const isSame = (recent: CommandRecent) => recent.botId === botId && recent.command === command;
    return recents && (recents.find(isSame)?.lastUsedAt ?? 0);
  };

  const keepReplies = (keep: (reply: PrivateReply) => boolean) =>
    patch(store, { privateReplies: keepPrivateReplies(store.get().privateReplies, keep) });

  const actions = {
    requestCommandRecents(communityId: string, channelId: string): void {
      wantsRecents = { type: 'command-recents-req', communityId, channelId };
      send(wantsRecents);
    },
    /** False if the same text may run the command later. What went wrong shows in `commandStatus`. */
    async invokeCommand(invocation: CommandInvocation): Promise<boolean> {
      const { communityId, channelId, botId, botName, command, options } = invocation;
      const startedIn = generation;
      const nonce = clock.now().toString(36) + randomBelow(2 ** 32).toString(36);
      show('sending', channelId, nonce, commandSendingLabel(botName, command));
      const usedBefore = lastUse(invocation);
      const stopDoubting = clock.setTimer(COMMAND_DOUBT_MS, () =>
        actions.requestCommandRecents(communityId, channelId),
      );
      const { interactionId, error, detail } = await results.ask(nonce, {
        frame: { type: 'command-invoke', nonce, communityId, channelId, botId, command, options },
        liveMs: COMMAND_LIVE_WAIT_MS,
        offline: { error: 'offline' },
        replyMs: COMMAND_REPLY_TIMEOUT_MS,
        noReply: { error: 'no-reply' },
      });
      stopDoubting();
      if (generation !== startedIn) return false;
      // The server has noted a newer use of the command: it ran, and only the answer was lost.
      const isTaken =
        error === 'no-reply' && usedBefore !== undefined && (lastUse(invocation) ?? 0) > usedBefore;
      if (isTaken) {
        clearStatus(channelId, nonce);
        return true;
      }
      if (error || !interactionId) {
        const text = error && commandFailureLabel(error, botName, command, detail);
        // A newer server may give a reason that has no text here, but the status line must not stay blank.
        showError(channelId, nonce, text || commandFailureLabel('no-reply', botName, command)!);
        // What is no command any more would be posted to everybody.
        return error === 'bot-unavailable' || error === 'unknown-command';
      }
      remember(interactionId, invocation);
      clearStatus(channelId, nonce);
      return true;
    },
    dismissCommandStatus: (channelId: string) =>
      patch(store, { commandStatus: withoutKey(store.get().commandStatus, channelId) }),
    dismissPrivateReply: (channelId: string, id: string) =>
      patch(store, { privateReplies: dropPrivateReply(store.get().privateReplies, channelId, id) }),
  };

  const frames = { ...connectionFrames, ...communityFrames };
  const handlers: Handlers<typeof frames> = {
    'auth-ok'() {
      if (wantsRecents) send(wantsRecents);
    },
    'command-recents'({ channelId, recents }) {
      if (wantsRecents?.channelId === channelId) wantsRecents = null;
      patch(store, { commandRecents: withKey(store.get().commandRecents, channelId, recents) });
    },
    'command-invoke-result': (frame) => void results.end(frame.nonce, frame),
    'command-timeout'(frame) {
      const { interactionId, channelId } = frame;
      const { botName, command } = interactions.get(interactionId) ?? { ...frame, botName: 'The bot' };
      interactions.delete(interactionId);
      showError(channelId, interactionId, commandTimeoutLabel(botName, command));
    },
    'command-private-reply': ({ message }) =>
      patch(store, { privateReplies: addPrivateReply(store.get().privateReplies, message) }),
    'community-removed': ({ communityId }) => keepReplies((reply) => reply.communityId !== communityId),
    'community-list'({ communities }) {
      const channelIds = new Set(communities.flatMap(({ channels }) => channels.map(({ id }) => id)));
      keepReplies((reply) => channelIds.has(reply.channelId));
    },
    'community-upsert'({ community }) {
      const { id, channels } = community;
      keepReplies((reply) => reply.communityId !== id || channels.some((c) => c.id === reply.channelId));
    },
  };

  function reset(): void {
    generation++;
    wantsRecents = null;
    results.endAll({ error: 'offline' });
    lingering.stopAll();
    interactions.clear();
    store.reset();
  }

  const api = apiOf(store, actions, store.get);

  return createSynchroniser({
    api,
    frames,
    handlers,
    hello: () => ({ privateReplies: true }),
    reset,
    dispose: reset,
  });
}

export type CommandSync = ReturnType<typeof createCommandSync>;
