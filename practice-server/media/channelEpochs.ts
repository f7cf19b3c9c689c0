// The pictures of a channel are encrypted with one key, which its members' devices pass on to one another. A member who
// leaves still has that key, so the next picture begins a new epoch with a new key.
import { isCmkWrapShape, isKcvShape } from '../../src/e2e/mediaKeys/channelKeys';
import { locateRef, type Place } from '../chats/threadFrames';
import type { Concern } from '../concern';
import { number, objects, text } from '../fields';
import type { Client, Hub } from '../hub';
import type { Session } from '../people/sessions';
import { part, type World } from '../world';
import { devicesOf } from './deviceKeys';
import { holdsKey, type Locked, replaceWrap, requestWrap, takeWrap } from './keyRequests';

export interface Epoch {
  readonly channelId: string;
  readonly epoch: number;
  /** Everybody who could see the channel since the epoch began. */
  readonly members: Set<string>;
  /** The check value of its key, once a device has made one. */
  kcv?: string;
  readonly lock: Locked;
}

const epochsIn = part((_: World) => new Map<string, Epoch[]>());

function newEpoch(channelId: string, epoch: number): Epoch {
  const name = { channelId, epoch };
  const made: Epoch = {
    ...name,
    members: new Set(),
    lock: {
      wraps: new Map(),
      askType: 'chan-epoch-needed',
      get name() {
        return { ...name, kcv: made.kcv };
      },
      mayOpen: (account, hub) => !!locateRef(account, `chan:${channelId}`, hub),
      tell: (client, wrap) => client.send({ type: 'chan-epoch-key', ...name, kcv: made.kcv, wrap }),
    },
  };
  return made;
}

/** Whether new pictures can use the epoch: nobody with its key has left, and a connected device can pass it on. */
const serves = ({ kcv, members, lock }: Epoch, audience: readonly string[], hub: Hub): boolean =>
  !kcv ||
  ([...members].every((id) => audience.includes(id)) &&
    [...hub.clients].some((client) => holdsKey(lock, client, hub)));

/** The epoch that new pictures of a channel belong to. */
export function currentEpoch({ names, audience }: Place, hub: Hub): Epoch {
  const { channelId = '' } = names('');
  const epochs = epochsIn(hub.world).get(channelId) ?? [];
  epochsIn(hub.world).set(channelId, epochs);
  const last = epochs.at(-1);
  const current = last && serves(last, audience, hub) ? last : newEpoch(channelId, epochs.length);
  if (current !== last) epochs.push(current);
  for (const id of audience) current.members.add(id);
  return current;
}

const wrapFor = ({ lock }: Epoch, { deviceKey }: Session): string | undefined =>
  deviceKey && lock.wraps.get(deviceKey.keyId);

/** The epoch for a device that encrypts a picture: with its wrapped key, or the devices for which to make one. */
export function epochFor(epoch: Epoch, { session }: Client, hub: Hub) {
  const { channelId, kcv } = epoch;
  const about = { channelId, epoch: epoch.epoch };
  if (!kcv) return { ...about, devices: devicesOf(epoch.members, hub) };
  const wrap = wrapFor(epoch, session);
  if (!wrap) requestWrap(epoch.lock, session, hub);
  return { ...about, kcv, ...(wrap ? { wrap } : {}) };
}

const epochNamed = (frame: object, hub: Hub): Epoch | undefined => {
  const { channelId, epoch } = frame as { channelId?: unknown; epoch?: unknown };
  return epochsIn(hub.world)
    .get(String(channelId))
    ?.find((e) => e.epoch === epoch);
};

export const channelEpochs: Concern = {
  frames: {
    'chan-epoch-commit'(from, frame, hub) {
      const epoch = epochNamed(frame, hub);
      const about = { channelId: text(frame, 'channelId'), epoch: number(frame, 'epoch') };
      const answer = (accepted: boolean) =>
        from.send({
          type: 'chan-epoch-committed',
          ...about,
          accepted,
          ...(epoch?.kcv ? { kcv: epoch.kcv, wrap: wrapFor(epoch, from.session) } : {}),
        });
      if (!epoch?.lock.mayOpen(from.account, hub) || epoch.kcv) return answer(false);
      const allowed = new Set(devicesOf(epoch.members, hub).map(({ keyId }) => keyId));
      const wraps = objects(frame, 'wraps').flatMap(({ keyId, wrap }) =>
        typeof keyId === 'string' && allowed.has(keyId) && isCmkWrapShape(wrap)
          ? [[keyId, wrap] as const]
          : [],
      );
      const kcv = text(frame, 'kcv');
      // A key that not even its maker can open again would lock the channel.
      if (!isKcvShape(kcv) || !wraps.some(([keyId]) => keyId === from.session.deviceKey?.keyId)) {
        return answer(false);
      }
      epoch.kcv = kcv;
      for (const [keyId, wrap] of wraps) epoch.lock.wraps.set(keyId, wrap);
      answer(true);
    },
    'chan-epoch-wrap'(from, frame, hub) {
      for (const item of objects(frame, 'items')) {
        const epoch = epochNamed(item, hub);
        const wrap = text(item, 'wrap');
        if (epoch && isCmkWrapShape(wrap)) takeWrap(epoch.lock, from, text(item, 'forKeyId'), wrap, hub);
      }
    },
    'chan-epoch-bad'(from, frame, hub) {
      const epoch = epochNamed(frame, hub);
      if (epoch?.lock.mayOpen(from.account, hub)) replaceWrap(epoch.lock, from.session, hub);
    },
  },
  features: { mediaEpochs: true },
};
