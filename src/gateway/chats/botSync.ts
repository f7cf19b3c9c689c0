import { type Clock, systemClock } from '../../platform/clock';
import { apiOf, createStore, patch } from '../../state/store';
import { communityFrames } from '../community/frames';
import { connectionFrames } from '../line/frames';
import type { Send } from '../line/sentFrames';
import { createSynchroniser, type Handlers } from '../synchroniser';
import type { botSends } from './sends';

/** A bot as the server describes it; everything but the id is handed on as it came. */
interface BotRecord {
  readonly id: string;
  readonly [field: string]: unknown;
}

type BotList = readonly BotRecord[] | null;

function applyBotUpsert(bots: BotList, bot: BotRecord): BotList {
  if (!bots) return bots;
  const at = bots.findIndex(({ id }) => id === bot.id);
  return at < 0 ? [...bots, bot] : bots.with(at, bot);
}

const applyBotRemoval = (bots: BotList, botId: string): BotList =>
  bots?.some(({ id }) => id === botId) ? bots.filter(({ id }) => id !== botId) : bots;

interface BotSyncOptions {
  readonly send: Send<typeof botSends>;
  readonly clock?: Pick<Clock, 'now'>;
}

/** The bots of the account, kept current while a screen shows them. */
export function createBotSync({ send, clock = systemClock }: BotSyncOptions) {
  const store = createStore({ bots: null as BotList, botsFetchedAt: null as number | null });
  let wanted = false;

  const ask = () => void send({ type: 'bot-list-req' });

  const api = apiOf(
    store,
    {
      requestBots() {
        wanted = true;
        ask();
      },
      releaseBots() {
        wanted = false;
      },
    },
    store.get,
  );

  const frames = { ...connectionFrames, ...communityFrames };
  const handlers: Handlers<typeof frames> = {
    'auth-ok'() {
      if (wanted) ask();
    },
    'bot-list': ({ bots }) => patch(store, { bots, botsFetchedAt: clock.now() }),
    'bot-upsert': ({ bot }) => patch(store, { bots: applyBotUpsert(store.get().bots, bot) }),
    'bot-removed': ({ botId }) => patch(store, { bots: applyBotRemoval(store.get().bots, botId) }),
  };

  return createSynchroniser({
    api,
    frames,
    handlers,
    reset() {
      wanted = false;
      store.reset();
    },
  });
}
