import type { Clock } from '../platform/clock';
import { rosterRequestBlocks } from '../vocabulary/chat/timing';
import type { TimeGateway } from './timeGateway';

// Of each account, so that two screens that show the same thing ask for it once.
const asked = new WeakMap<TimeGateway, Map<string, number>>();

/** Leaves out what somebody has just asked for; `forget`, also for what was answered, lets it be asked again at once. */
export function createAskOnce(gateway: TimeGateway, clock: Pick<Clock, 'now'>) {
  const times = asked.get(gateway) ?? new Map<string, number>();
  asked.set(gateway, times);
  return {
    /** Whatever was asked on a line that broke is lost with it. */
    followLine() {
      if (!gateway.authed) times.clear();
    },
    ask(name: string, send: () => void) {
      const now = clock.now();
      if (rosterRequestBlocks(times.get(name), now)) return;
      times.set(name, now);
      send();
    },
    forget: (name: string) => void times.delete(name),
  };
}
