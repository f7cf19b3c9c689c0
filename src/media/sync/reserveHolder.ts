// Uploads pictures again that the server has lost: it names those it wants, and a device that has one asks for its
// turn, uploads the picture and tells how to open it.

import type { ChannelEpochKey } from '../../e2e/mediaKeys/sendKeys';
import { KeyedTimers } from '../../gateway/line/keyedTimers';
import type { Send, SentBy } from '../../gateway/line/sentFrames';
import type { Clock } from '../../platform/clock';
import { LIVE_WAIT_MS, WAITER_TIMEOUT_MS } from '../../vocabulary/chat/timing';
import { MEDIA_RESERVE_MAX_CONCURRENT } from '../../vocabulary/files/media';
import {
  isPlausibleMediaSize,
  isSha256,
  MEDIA_ID_RE,
  mediaOriginFor,
  PREPARABLE_MIMES,
} from '../../vocabulary/files/mediaFiles';
import { remember } from '../../vocabulary/maps';
import type { mediaSends } from '../sends';
import type { ChannelEpochRef, HeldItem, MediaHolder } from '../types';
import type { MediaFrames } from './mediaFrames';
import { createRecents } from './recents';
import type { ReserveGrant } from './reserveDone';

export const RESERVE_BUSY_RETRY_MS = 5000;
const BUSY_RETRIES = 3;
export const RESERVE_DEFER_RETRY_MS = 30_000;
const MEMORY = { most: 256, lifeMs: 300_000 };

type WantedItem = MediaFrames['media-wanted']['items'][number];

interface ReserveHolderOptions {
  readonly send: Send<typeof mediaSends>;
  readonly awaitLive: (ms: number) => Promise<boolean>;
  readonly clock: Clock;
  readonly holder: MediaHolder;
  readonly selfId: () => string | null;
  /** Whether this device has a registered key, without which it can't make a copy that others can open. */
  readonly hasKey: () => boolean;
  /** Rises with each connection, and at a sign-out. */
  readonly connection: () => number;
  readonly prepareChannelEpoch: (epoch: ChannelEpochRef) => Promise<ChannelEpochKey | null>;
}

/** One picture that is being uploaded again. */
interface Slot {
  readonly item: HeldItem;
  grant: ReserveGrant | null;
  running: boolean;
  /** The frame to send once the upload is complete. */
  done: Done | null;
}

/** The frame that reports a finished upload. */
type Done = SentBy<typeof mediaSends, 'media-reserve-done'>;

interface Known {
  readonly item: HeldItem;
  readonly requested?: boolean;
  /** The frame that reported its last upload, in case the server repeats the grant. */
  readonly done?: Done;
}

/** Only pictures are uploaded again, and only those that could be sent today. */
const wantedItemServable = ({ mediaId, mime, sha256, bytes }: Omit<WantedItem, 'senderId'>): boolean =>
  MEDIA_ID_RE.test(mediaId) && PREPARABLE_MIMES.has(mime) && isPlausibleMediaSize(bytes) && isSha256(sha256);

export function createReserveHolder(options: ReserveHolderOptions) {
  const { send, awaitLive, clock, holder, selfId, hasKey, connection, prepareChannelEpoch } = options;
  const slots = new Map<string, Slot>();
  let queue: HeldItem[] = [];
  const busy = new Map<string, number>();
  const known = createRecents<Known>(clock, MEMORY);
  /** Timeouts of the slots, by media id: a slot is released when the server says nothing more about it. */
  const ends = new KeyedTimers(clock);
  const retries = new KeyedTimers(clock);
  let stopWaiting: (() => void) | null = null;
  /** What the server wanted while this device couldn't check its store. */
  const unseen = new Map<string, WantedItem>();

  const holds = (slot: Slot): boolean => slots.get(slot.item.mediaId) === slot;

  function release({ item: { mediaId } }: Slot): void {
    slots.delete(mediaId);
    ends.stop(mediaId);
    retries.stop(mediaId);
  }

  function giveUpAfter(slot: Slot, ms: number): void {
    ends.start(slot.item.mediaId, ms, () => {
      if (slot.running || !holds(slot)) return;
      release(slot);
      fillSlots();
    });
  }

  function openSlot(item: HeldItem, done: Done | null = null): Slot {
    const slot: Slot = { item, grant: null, running: false, done };
    slots.set(item.mediaId, slot);
    return slot;
  }

  function fillSlots(): void {
    while (slots.size < MEDIA_RESERVE_MAX_CONCURRENT) {
      const item = queue.shift();
      if (!item) return;
      if (slots.has(item.mediaId)) continue;
      giveUpAfter(openSlot(item), WAITER_TIMEOUT_MS);
      known.set(item.mediaId, { item, requested: true });
      send({ type: 'media-reserve-request', mediaId: item.mediaId });
    }
  }

  function enqueue(item: HeldItem): void {
    queue.push(item);
    fillSlots();
  }

  const sayWithout = (mediaIds: readonly string[]): void => {
    if (mediaIds.length > 0) send({ type: 'media-have', mediaIds, has: false });
  };

  async function deliver(slot: Slot): Promise<void> {
    const { done, item } = slot;
    const live = done && (await awaitLive(LIVE_WAIT_MS));
    // Without a connection, the frame is sent after the next one, or when the server repeats its grant.
    if (!live || !holds(slot) || slot.done !== done) return;
    send(done);
    known.set(item.mediaId, { item, requested: true, done });
    release(slot);
    fillSlots();
  }

  function refuse(slot: Slot): void {
    const { mediaId } = slot.item;
    release(slot);
    known.delete(mediaId);
    sayWithout([mediaId]);
    fillSlots();
  }

  function resumeAll(): void {
    stopWaiting?.();
    stopWaiting = null;
    for (const slot of slots.values()) void serve(slot);
    const items = [...unseen.values()];
    unseen.clear();
    if (items.length > 0) void onWanted({ items });
  }

  const waitForForeground = (): void => {
    stopWaiting ??= holder.onServable?.(resumeAll) ?? null;
  };

  function postpone(slot: Slot): void {
    if (!slot.grant || slot.grant.expiresAt <= clock.now()) {
      release(slot);
      fillSlots();
      return;
    }
    retries.start(slot.item.mediaId, RESERVE_DEFER_RETRY_MS, () => void serve(slot));
    waitForForeground();
  }

  /**
   * Gives the frame that reports the upload; null when this device can't serve the picture, "defer" when it can't now.
   */
  async function upload(slot: Slot, grant: ReserveGrant): Promise<Done | null | 'defer'> {
    const epochKey = grant.epoch ? await prepareChannelEpoch(grant.epoch) : null;
    if (!holds(slot)) return 'defer';
    if (grant.epoch && !epochKey) return 'defer';
    if (!grant.epoch && !grant.devices?.length) return null;
    try {
      const { reserveDoneFrame } = await import('./reserveDone');
      const put = await holder.encryptAndPut(grant.reserveId, slot.item, grant);
      return put === 'defer' ? put : put && reserveDoneFrame(grant, put.keyEnvelope, epochKey);
    } catch {
      return 'defer';
    }
  }

  async function serve(slot: Slot): Promise<void> {
    if (slot.running || slot.done || !slot.grant) return;
    slot.running = true;
    retries.stop(slot.item.mediaId);
    let grant = slot.grant;
    let outcome = await upload(slot, grant);
    // The server may have sent another grant meanwhile, and only the newest counts.
    while (
      holds(slot) &&
      slot.grant !== grant &&
      (outcome === 'defer' || slot.grant.reserveId !== grant.reserveId)
    ) {
      grant = slot.grant;
      outcome = await upload(slot, grant);
    }
    slot.running = false;
    if (!holds(slot)) return;
    if (outcome === null) refuse(slot);
    else if (outcome === 'defer') postpone(slot);
    else {
      slot.done = outcome;
      void deliver(slot);
    }
  }

  function heldItem({ senderId, mediaId, mime, sha256, bytes }: WantedItem): HeldItem {
    return { mediaId, kind: 'image', mime, sha256, bytes, origin: mediaOriginFor(senderId, selfId()) };
  }

  async function onWanted({ items }: MediaFrames['media-wanted']): Promise<void> {
    // `has: false` is final, so a device that is only waiting for its key says nothing.
    if (!hasKey()) return;
    const begun = connection();
    const without: string[] = [];
    for (const wanted of items) {
      const { mediaId } = wanted;
      if (slots.has(mediaId) || queue.some((item) => item.mediaId === mediaId)) continue;
      const item = heldItem(wanted);
      const has =
        wantedItemServable(wanted) &&
        (known.get(mediaId) ? true : await holder.has(item).catch(() => 'defer'));
      if (begun !== connection()) return;
      if (has === true) {
        if (!known.get(mediaId)) known.set(mediaId, { item });
        enqueue(item);
      } else if (has === false) without.push(mediaId);
      else {
        remember(unseen, mediaId, wanted, MEMORY.most);
        waitForForeground();
      }
    }
    sayWithout(without);
  }

  return {
    onWanted,
    onGrant(grant: MediaFrames['media-reserve-grant']): void {
      const { mediaId, reserveId, expiresAt } = grant;
      const earlier = known.get(mediaId);
      const repeated = earlier?.done?.reserveId === reserveId ? earlier.done : null;
      const slot = slots.get(mediaId) ?? (earlier?.requested ? openSlot(earlier.item, repeated) : null);
      if (!slot) return;
      if (slot.done?.reserveId !== reserveId) slot.done = null;
      slot.grant = grant;
      giveUpAfter(slot, Math.max(WAITER_TIMEOUT_MS, expiresAt - clock.now()));
      void (slot.done ? deliver(slot) : serve(slot));
    },
    onRefused({ mediaId, reason }: MediaFrames['media-reserve-refused']): void {
      const slot = slots.get(mediaId);
      if (!slot || slot.grant) return;
      release(slot);
      const refusals = (busy.get(mediaId) ?? 0) + 1;
      if (reason === 'busy' && refusals <= BUSY_RETRIES) {
        busy.set(mediaId, refusals);
        retries.start(mediaId, RESERVE_BUSY_RETRY_MS, () => enqueue(slot.item));
      } else known.set(mediaId, { item: slot.item });
      fillSlots();
    },
    onAuthOk(): void {
      queue = [];
      busy.clear();
      retries.stopAll();
      for (const slot of [...slots.values()]) {
        if (!slot.grant) release(slot);
        else void (slot.done ? deliver(slot) : serve(slot));
      }
    },
    reset(): void {
      ends.stopAll();
      retries.stopAll();
      slots.clear();
      busy.clear();
      known.clear();
      queue = [];
      unseen.clear();
      stopWaiting?.();
      stopWaiting = null;
    },
  };
}
