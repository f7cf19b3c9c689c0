// How everything of working time is asked for that a screen needs and the phone doesn't hold.
import type { Clock } from '../platform/clock';
import { createStore } from '../state/store';
import type { TimeGateway } from './timeGateway';

/** Between two requests for the same thing. */
const REASK_MS = 4000;
/** How many requests may follow the first before the read has failed. */
export const REASK_TRIES = 5;

/** What is missing, by a name of its own, and how to ask for it. */
export type Needs = ReadonlyMap<string, () => void>;

/** The needs whose condition holds. */
export const needsOf = (...needs: readonly (readonly [boolean, string, () => void])[]): Needs =>
  new Map(needs.flatMap(([missing, name, ask]) => (missing ? [[name, ask] as const] : [])));

/**
 * Asks at once for what is newly missing, and every few seconds for what is missing still. A connection that
 * comes back starts the cycle over: what was asked on the old one is lost. A company that the member has left is
 * asked nothing: its refusals would be shown to them.
 */
export function createAskCycle(
  gateway: Pick<TimeGateway, 'authed' | 'communities'>,
  communityId: string,
  clock: Pick<Clock, 'setTimer'>,
) {
  const tries = createStore(0);
  let needs: Needs = new Map();
  let online = false;
  let cancel = () => {};

  const ask = (wanted: Needs) => {
    if (online) for (const send of wanted.values()) send();
  };
  const arm = () => {
    cancel();
    if (needs.size === 0 || tries.get() >= REASK_TRIES) return;
    cancel = clock.setTimer(REASK_MS, () => {
      tries.set(tries.get() + 1);
      arm();
      ask(needs);
    });
  };
  const begin = (wanted: Needs) => {
    tries.set(0);
    arm();
    ask(wanted);
  };

  return {
    /** How often it was asked again; at `REASK_TRIES` the read has failed. */
    tries,
    follow(next: Needs) {
      const canAsk = gateway.authed && gateway.communities.all.has(communityId);
      const isBack = canAsk && !online;
      const fresh = new Map([...next].filter(([name]) => isBack || !needs.has(name)));
      online = canAsk;
      needs = next;
      if (fresh.size > 0 || next.size === 0) begin(fresh);
    },
    retry: () => begin(needs),
    stop() {
      needs = new Map();
      online = false;
      begin(needs);
    },
  };
}
