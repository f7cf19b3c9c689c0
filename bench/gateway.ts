import { createCallInvites } from '../src/calls/callInvites';
import { callSends } from '../src/calls/sends';
import type { Frame } from '../src/gateway/contracts';
import { createGatewaySyncs } from '../src/gateway/gatewaySyncs';
import { createHub } from '../src/gateway/hub';
import { createGatewayChannel } from '../src/gateway/line/channel';
import { batch } from '../src/state/signal';
import { createTime } from '../src/time/subsystem';
import { collectGarbage, type Figure, quickest } from './measure';
import { createTraffic, friendIds, ME, messageFrom, openCommunities, welcome } from './traffic';
import { worked } from './worked';

/** A signed-in account that takes frames as they come from the connection. */
function createAccount() {
  const channel = createGatewayChannel();
  channel.selfId = ME;
  const gateway = createGatewaySyncs(channel);
  const hub = createHub({
    ...gateway.syncs,
    calls: createCallInvites({ ...gateway, send: gateway.sender(callSends) }),
    ...createTime(gateway).synchronisers,
  });
  const take = (received: Frame) =>
    batch(() => {
      const frame = hub.read(received);
      if (!frame) throw new Error(`A ${received.type} frame was not taken`);
      hub.offer(frame);
    });
  for (const frame of [...welcome(), ...openCommunities()]) take(frame);
  return { hub, take, chat: gateway.chat };
}

function mixedFrames(): Figure {
  const texts = createTraffic(100_000);
  let frames: Frame[] = [];
  // Many rounds, because the engine has compiled all the code only after some ten.
  const works = {
    parsed: () => () => {
      frames = texts.map((text) => JSON.parse(text));
    },
    handled: () => {
      const { hub, take } = createAccount();
      return () => {
        for (const frame of frames) take(frame);
        hub.dispose();
      };
    },
  };
  // Measured in CPU time: by the clock, the parser's garbage would cost next to nothing, as other threads collect it.
  const { parsed, handled } = quickest(25, works, worked);
  return {
    name: 'handling 100,000 mixed frames / parsing them',
    ratio: handled / parsed,
    limit: 2,
    measured: `${handled.toFixed(0)} ms / ${parsed.toFixed(0)} ms`,
  };
}

const [friend = ''] = friendIds;
const messagesFrom = (userId: string, count: number) =>
  Array.from({ length: count }, () => messageFrom(userId, { toUserId: ME }));

function longThread(): Figure {
  const loaded = messagesFrom(friend, 10_000);
  const texts = messagesFrom(friend, 500).map((message) => JSON.stringify({ type: 'dm', message }));
  /** Receives new messages in a thread of this length, while a screen shows it. */
  const intoThreadOf = (length: number) => () => {
    const { hub, take } = createAccount();
    take({ type: 'dm-history', withUserId: friend, messages: loaded.slice(-length) });
    let shown = 0;
    let last = hub.apis.dms.newest.get(friend);
    hub.subscribe(() => {
      const { newest, unread } = hub.apis.dms;
      if (newest.get(friend) === last || !unread.get(friend)) return;
      last = newest.get(friend);
      shown++;
    });
    return () => {
      for (const text of texts) take(JSON.parse(text));
      if (shown !== texts.length) throw new Error(`${shown} of ${texts.length} messages were shown`);
      hub.dispose();
    };
  };
  const { long, short } = quickest(40, { long: intoThreadOf(10_000), short: intoThreadOf(100) });
  const each = (ms: number) => `${((ms / texts.length) * 1000).toFixed(1)} µs`;
  return {
    name: 'a new message in a thread of 10,000 / of 100',
    ratio: long / short,
    limit: 2,
    measured: `${each(long)} / ${each(short)}`,
  };
}

function memory(): Figure {
  const used = () => {
    collectGarbage();
    return process.memoryUsage().heapUsed;
  };
  const { hub, take, chat } = createAccount();
  const before = used();
  for (const withUserId of friendIds) {
    const page = { type: 'dm-history', withUserId, messages: messagesFrom(withUserId, 500) };
    take(JSON.parse(JSON.stringify(page)));
  }
  const megabytes = (used() - before) / 1e6;
  const lengths = friendIds.map((id) => chat({ kind: 'dm', id }).history.messages.length);
  const count = lengths.reduce((sum, length) => sum + length, 0);
  hub.dispose();
  return {
    name: `memory for ${count.toLocaleString('en')} loaded messages`,
    measured: `${megabytes.toFixed(0)} MB, ${((megabytes / count) * 1e6).toFixed(0)} bytes each`,
  };
}

/** Memory comes first, because it would include what the other benches leave behind. */
export const gateway = (): Figure[] => [memory(), mixedFrames(), longThread()];
