import { createFakeClock } from '../../platform/doubles/clock';
import { openNodeSocket } from '../../platform/doubles/nodeSocket';
import type { OutboxEntry } from '../contracts';
import { createGatewaySyncs } from '../hub';
import { createGatewayChannel } from '../line/channel';
import { createGatewayConnection } from '../line/connection';

/** What a phone keeps when its app ends. */
export interface Kept {
  token: string | null;
  outbox: readonly OutboxEntry[];
}

/** A phone's whole gateway on a real socket, but with time in the hands of the test. */
export function startDevice(url: string, kept: Kept) {
  const clock = createFakeClock(Date.now());
  const channel = createGatewayChannel();
  const syncs = createGatewaySyncs(channel, {}, clock);
  /** "in" for each sign-in, and the reason of each sign-out. */
  const account: string[] = [];
  const adapter = {
    platform: 'android',
    stunServers: [],
    getSessionToken: async () => kept.token,
    outbox: {
      load: async () => kept.outbox,
      save(entries: readonly OutboxEntry[]) {
        kept.outbox = entries;
      },
    },
  };
  const onAuth = (self: object | null, reason = '') => {
    account.push(self ? 'in' : reason);
    if (!self) kept.token = null;
  };
  const engine = createGatewayConnection(
    channel,
    { adapter, syncs, onAuth },
    { clock, openSocket: openNodeSocket },
  );
  engine.connect(url, 1);
  return {
    clock,
    channel,
    syncs,
    account,
    get isAuthed() {
      return engine.api.authed;
    },
    /** The app ends; another can start with what it kept. */
    end() {
      engine.dispose();
      syncs.dispose();
    },
  };
}

export type Device = ReturnType<typeof startDevice>;
