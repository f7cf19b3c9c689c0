// The keys under which a channel's pictures are sealed, one for each epoch. Whoever sends the first picture into an
// epoch makes its key; everybody else gets it wrapped.

import { type Bytes, wipe } from '../../e2e/bytes';
import { orNull } from '../../e2e/errors';
import {
  cmkKcv,
  cmkMatchesKcv,
  cmkWrapForDevice,
  generateCmk,
  openContentKeyToEnvelope,
} from '../../e2e/mediaKeys/channelKeys';
import { parseDevicePub } from '../../e2e/mediaKeys/mediaWrap';
import { type ChannelEpochKey, mintEpochWraps } from '../../e2e/mediaKeys/sendKeys';
import type { Send, SentBy } from '../../gateway/line/sentFrames';
import { Waiters } from '../../gateway/line/waiters';
import type { Clock } from '../../platform/clock';
import type { mediaSends } from '../sends';
import type { ChannelEpochRef } from '../types';
import { type DeviceKeys, type Opened, unopened } from './deviceKeys';
import type { MediaFrames } from './mediaFrames';

type Named = Pick<ChannelEpochRef, 'channelId' | 'epoch'>;
type Committed = Omit<MediaFrames['chan-epoch-committed'], keyof Named>;
type Sealed = NonNullable<MediaFrames['media-url']['epoch']>;
type Wrapped = Required<Pick<ChannelEpochRef, 'kcv' | 'wrap'>>;

export interface ChannelKeysOptions {
  readonly send: Send<typeof mediaSends>;
  readonly awaitLive: (ms: number) => Promise<boolean>;
  readonly clock: Clock;
  readonly deviceKeys: DeviceKeys;
}

const nameOf = ({ channelId, epoch }: Named): string => `${channelId}:${epoch}`;

const isMeant = (cmk: Bytes, { channelId, epoch }: Named, kcv: string): boolean =>
  orNull(() => cmkMatchesKcv(cmk, channelId, epoch, kcv)) === true;

/** Whether the wrap is unusable, so that only another one helps. */
const needsOther = (opened: Opened<Bytes>): boolean => 'reason' in opened && opened.reason === 'need-key';

const keyOrNull = (opened: Opened<Bytes>): Bytes | null => ('key' in opened ? opened.key : null);

export function createChannelKeys({ send, awaitLive, clock, deviceKeys }: ChannelKeysOptions) {
  const held = new Map<string, Bytes>();
  /** Wraps being opened, by epoch and wrap: a page of pictures needs the same one many times at once. */
  const opening = new Map<string, Promise<Opened<Bytes>>>();
  const reported = new Set<string>();
  /** Wraps that the server sent without a request, the newest of each epoch. */
  const delivered = new Map<string, string>();
  /** Keys being created, by epoch: of two pictures sent into a new epoch, only one may create its key. */
  const making = new Map<string, Promise<Bytes | null>>();
  const commits = new Waiters<Committed | null, SentBy<typeof mediaSends>>({ send, awaitLive, clock });
  const deliveries = new Waiters<Wrapped | null, SentBy<typeof mediaSends>>({ send, awaitLive, clock });
  let life = 0;

  /** The key in memory, if it has the check value that the server gave. */
  function heldKey(named: Named, kcv: string): Bytes | null {
    const cmk = held.get(nameOf(named));
    if (!cmk) return null;
    if (isMeant(cmk, named, kcv)) return cmk;
    held.delete(nameOf(named));
    return null;
  }

  async function unwrap(named: Named, { kcv, wrap }: Wrapped): Promise<Opened<Bytes>> {
    const begun = life;
    const opened = await deviceKeys.unwrapEpoch(named.channelId, named.epoch, wrap);
    if (begun !== life) return unopened('retry');
    if ('reason' in opened) return opened;
    if (!isMeant(opened.key, named, kcv)) return unopened('need-key');
    held.set(nameOf(named), opened.key);
    return opened;
  }

  /** Asks the server to replace a wrap that this device can't open, once for each connection. */
  function reportBad(named: Named, wrap: string): void {
    const { channelId, epoch } = named;
    const id = `${nameOf(named)}:${wrap}`;
    if (reported.has(id)) return;
    reported.add(id);
    send({ type: 'chan-epoch-bad', channelId, epoch });
  }

  async function open(named: Named, wrapped: Wrapped): Promise<Opened<Bytes>> {
    const known = heldKey(named, wrapped.kcv);
    if (known) return { key: known };
    const id = `${nameOf(named)}:${wrapped.wrap}`;
    const running = opening.get(id) ?? unwrap(named, wrapped);
    opening.set(id, running);
    const begun = deviceKeys.connection;
    const opened = await running;
    if (opening.get(id) === running) opening.delete(id);
    if (needsOther(opened) && begun === deviceKeys.connection) reportBad(named, wrapped.wrap);
    return opened;
  }

  /** The key of an epoch that has one: from its wrap, or once another device has wrapped it for this one. */
  async function obtain(named: Named, kcv: string, given?: string): Promise<Bytes | null> {
    const begun = deviceKeys.connection;
    const wrap = given ?? delivered.get(nameOf(named));
    if (wrap) {
      const opened = await open(named, { kcv, wrap });
      if (!needsOther(opened)) return keyOrNull(opened);
      if (begun !== deviceKeys.connection) return null;
    }
    const known = heldKey(named, kcv);
    if (known) return known;
    const late = await deliveries.ask(nameOf(named), { offline: null });
    return late && keyOrNull(await open(named, late));
  }

  async function make({ channelId, epoch, devices = [] }: ChannelEpochRef): Promise<Bytes | null> {
    const named = { channelId, epoch };
    const begun = life;
    const cmk = generateCmk();
    const wraps = mintEpochWraps({ ...named, cmk }, devices);
    if (wraps.length === 0) return null;
    const kcv = cmkKcv(cmk, channelId, epoch);
    const answer = await commits.ask(nameOf(named), {
      frame: { type: 'chan-epoch-commit', ...named, kcv, wraps },
      offline: null,
    });
    if (begun !== life) return null;
    if (answer?.accepted && answer.kcv === kcv) {
      held.set(nameOf(named), cmk);
      return cmk;
    }
    // Another device created the key first, and that one counts.
    wipe(cmk);
    return answer?.kcv ? obtain(named, answer.kcv, answer.wrap) : null;
  }

  function makeOnce(ref: ChannelEpochRef): Promise<Bytes | null> {
    const name = nameOf(ref);
    const running = making.get(name);
    if (running) return running;
    const made = make(ref).finally(() => {
      if (making.get(name) === made) making.delete(name);
    });
    making.set(name, made);
    return made;
  }

  return {
    /** The key envelope of an item, sealed under its channel's key. */
    async openSeal(sealed: Sealed, boundTo: string): Promise<Opened<string>> {
      const cmk = await open(sealed, sealed);
      if ('reason' in cmk) return cmk;
      const { channelId, epoch, seal } = sealed;
      const key = orNull(() => openContentKeyToEnvelope(seal, cmk.key, channelId, epoch, boundTo));
      return key === null ? unopened('key-unavailable') : { key };
    },
    /** The key to encrypt new media with; null when it can't be had now. */
    async prepare(ref: ChannelEpochRef): Promise<ChannelEpochKey | null> {
      if (!deviceKeys.hasKey) return null;
      const { channelId, epoch, kcv, wrap } = ref;
      const begun = life;
      const cmk = await (kcv === undefined ? makeOnce(ref) : obtain(ref, kcv, wrap));
      return cmk && begun === life ? { channelId, epoch, cmk } : null;
    },
    /** Wraps an epoch's key for a device that lacks it. */
    async rewrap(need: MediaFrames['chan-epoch-needed']['items'][number]) {
      const { channelId, epoch, kcv, ownWrap, forKeyId, forPub } = need;
      const cmk = keyOrNull(await open(need, { kcv, wrap: ownWrap }));
      const pub = parseDevicePub(forPub);
      if (!cmk || !pub) return null;
      const wrap = orNull(() => cmkWrapForDevice(cmk, channelId, epoch, forKeyId, pub));
      return wrap && { channelId, epoch, forKeyId, wrap };
    },
    onCommitted: (frame: MediaFrames['chan-epoch-committed']) => commits.end(nameOf(frame), frame),
    onKey(frame: MediaFrames['chan-epoch-key']) {
      delivered.set(nameOf(frame), frame.wrap);
      deliveries.end(nameOf(frame), frame);
    },
    onAuthOk() {
      opening.clear();
      reported.clear();
    },
    reset() {
      life++;
      for (const memory of [held, opening, reported, delivered, making]) memory.clear();
      commits.endAll(null);
      deliveries.endAll(null);
    },
  };
}

export type ChannelKeys = ReturnType<typeof createChannelKeys>;
