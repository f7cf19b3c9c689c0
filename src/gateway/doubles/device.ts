import { createFakeClock } from '../../platform/doubles/clock';
import { openNodeSocket } from '../../platform/doubles/nodeSocket';
import type { Community } from '../../vocabulary/community/communities';
import type { OutboxEntry } from '../contracts';
import { createGatewaySyncs, type Gateway } from '../gatewaySyncs';
import { createHub } from '../hub';
import { createGatewayChannel } from '../line/channel';
import { createGatewayConnection } from '../line/connection';
import type { Synchronisers } from '../subsystem';

/** What a phone keeps when its app ends. */
export interface Kept {
  token: string | null;
  outbox: readonly OutboxEntry[];
}

/** A phone's whole gateway on a real socket, with a fake clock. `more` makes the synchronisers of subsystems. */
export function startDevice<More extends Synchronisers = Record<never, never>>(
  url: string,
  kept: Kept,
  more?: (gateway: Gateway) => More,
) {
  const clock = createFakeClock(Date.now());
  const channel = createGatewayChannel();
  /** Every notice that the person was shown; "in X" says that they are now a member of community X. */
  const notices: string[] = [];
  const news = {
    onCommunityCreated: ({ name }: Community) => void notices.push(`in ${name}`),
    onCommunityError: (error: string) => void notices.push(error),
    onTooLate: (text: string) => void notices.push(text),
  };
  const gateway = createGatewaySyncs(channel, news, clock);
  const hub = createHub({ ...gateway.syncs, ...(more?.(gateway) as More) });
  /** "in" for each sign-in, and the reason of each sign-out. */
  const account: string[] = [];
  let isOpen = false;
  const adapter = {
    platform: 'android',
    stunServers: [],
    getSessionToken: async () => kept.token,
    outbox: {
      async open() {
        isOpen = true;
        return kept.outbox;
      },
      save(entries: readonly OutboxEntry[]) {
        if (isOpen) kept.outbox = entries;
      },
    },
  };
  const onAuth = (self: object | null, reason = '') => {
    account.push(self ? 'in' : reason);
    if (!self) kept.token = null;
  };
  const engine = createGatewayConnection(
    channel,
    { adapterFor: () => adapter, syncs: hub, onAuth },
    { clock, openSocket: openNodeSocket },
  );
  engine.connect(url, 1);
  return {
    clock,
    channel,
    syncs: hub.apis,
    chat: gateway.chat,
    account,
    notices,
    get isAuthed() {
      return engine.api.authed;
    },
    /** Ends the app; another one can start with the same `kept`. */
    end() {
      engine.dispose();
      hub.dispose();
    },
  };
}

export type Device = ReturnType<typeof startDevice>;
