import type { Clock } from '../platform/clock';
import { beginRequest } from '../vocabulary/chat/timing';
import type { TimeGateway } from './timeGateway';

// When each request was last sent, for each account: two screens that show the same list request it once.
const asked = new WeakMap<TimeGateway, Map<string, number>>();

/** Skips a request that was sent a moment ago. `forget` allows it again at once, such as after its answer. */
export function createAskOnce(gateway: TimeGateway, clock: Pick<Clock, 'now'>) {
  const times = asked.get(gateway) ?? new Map<string, number>();
  asked.set(gateway, times);
  return {
    /** Requests sent on a broken connection are lost, so they may be sent again. */
    followLine() {
      if (!gateway.authed) times.clear();
    },
    ask(name: string, send: () => void) {
      if (beginRequest(times, name, clock.now())) send();
    },
    forget: (name: string) => void times.delete(name),
  };
}
