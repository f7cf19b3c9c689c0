// Requests the records that a screen about working time needs and the phone doesn't hold, until they arrive.
import type { Clock } from '../platform/clock';
import { createStore } from '../state/store';
import type { TimeGateway } from './timeGateway';

/** Between two attempts to request the same records. */
const REASK_MS = 4000;
/** Attempts after the first one; then the read has failed. */
const REASK_TRIES = 5;

/** The missing records by name, each with the function that requests them. */
export type Needs = ReadonlyMap<string, () => void>;

/** Keeps the needs whose condition is true. */
export const needsOf = (...needs: readonly (readonly [boolean, string, () => void])[]): Needs =>
  new Map(needs.flatMap(([missing, name, ask]) => (missing ? [[name, ask] as const] : [])));

/**
 * Requests newly missing records at once, and those still missing every few seconds. A new connection starts over,
 * since requests sent on the old one are lost. Nothing is requested of a company that the member has left: its refusals
 * would be shown to them.
 */
export function createAskCycle(
  gateway: Pick<TimeGateway, 'authed' | 'communities'>,
  communityId: string,
  clock: Pick<Clock, 'setTimer'>,
  missing: () => Needs,
) {
  const failed = createStore(false);
  let needs: Needs = new Map();
  let online = false;
  let cancel = () => {};

  /** Sends these requests, and after a pause those for all that is still missing. */
  function attempt(wanted: Needs, tries = 0): void {
    cancel();
    const isOver = needs.size === 0 || tries === REASK_TRIES;
    cancel = isOver ? () => {} : clock.setTimer(REASK_MS, () => attempt(needs, tries + 1));
    failed.set(tries === REASK_TRIES);
    if (online) for (const send of wanted.values()) send();
  }

  return {
    /** Something was still missing when the last attempt was made. */
    failed,
    subscribe: failed.subscribe,
    follow() {
      const next = missing();
      const canAsk = gateway.authed && gateway.communities.all.has(communityId);
      const isBack = canAsk && !online;
      const fresh = new Map([...next].filter(([name]) => isBack || !needs.has(name)));
      online = canAsk;
      needs = next;
      if (fresh.size > 0 || next.size === 0) attempt(fresh);
    },
    retry: () => attempt(needs),
    stop() {
      needs = new Map();
      online = false;
      attempt(needs);
    },
  };
}
