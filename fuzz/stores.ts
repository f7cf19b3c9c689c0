// The doors for data stored on the device: another version may have written it, a disk damaged it or somebody changed
// it.
import { fittingEntries, readPersistedOutbox } from '../src/account/outboxFiles';
import { parseStoredPin } from '../src/e2e/roster/pin';
import { createGatewaySyncs } from '../src/gateway/gatewaySyncs';
import { createHub } from '../src/gateway/hub';
import { createGatewayChannel } from '../src/gateway/line/channel';
import { Outbox } from '../src/gateway/line/outbox';
import { createFakeClock } from '../src/platform/doubles/clock';
import { DEFAULT_PREFS, parsePrefs } from '../src/vocabulary/prefs';
import type { Door } from './fuzz';

const clock = createFakeClock();
const text = { body: 'Hi', clientNonce: 'n1', mentions: [{ userId: 'ann', name: 'Ann' }] };

const outbox: Door = {
  name: 'the saved outbox',
  samples: [
    [
      { msg: { type: 'dm-send', toUserId: 'ann', ...text }, queuedAt: clock.now(), writtenAt: clock.now() },
      { msg: { type: 'group-send', groupId: 'g', ...text }, queuedAt: clock.now(), failed: 'timeout' },
      { msg: { type: 'channel-send', communityId: 'c', channelId: 'ch', ...text }, queuedAt: clock.now() },
      { msg: { type: 'dm-read', withUserId: 'ann', upToTs: 5 }, queuedAt: clock.now() },
    ],
  ],
  enter(thing, timed) {
    const channel = createGatewayChannel();
    const { syncs } = createGatewaySyncs(channel, {}, clock);
    const hub = createHub(syncs);
    const kept = new Outbox({ clock, sentFrames: channel.sentFrames });
    timed(() => kept.restore(readPersistedOutbox(thing)));
    hub.restoreOutbox(kept.open);
    kept.flush(() => true);
    fittingEntries(kept.open);
    hub.dispose();
    return undefined;
  },
};

const records: Door = {
  name: 'a stored record',
  samples: [JSON.stringify(DEFAULT_PREFS), JSON.stringify({ v: 1, userId: 'ann', pinnedAt: 5, epoch: 1 })],
  enter(thing, timed) {
    timed(() => parsePrefs(String(thing)));
    timed(() => parseStoredPin(String(thing), 'ann', clock.now()));
    return undefined;
  },
};

export const storeDoors: readonly Door[] = [outbox, records];
