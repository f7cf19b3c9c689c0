// The addresses of media on the server, with the keys that open them.

import type { Send, SentBy } from '../../gateway/line/sentFrames';
import { Waiters } from '../../gateway/line/waiters';
import type { Clock } from '../../platform/clock';
import { remember } from '../../vocabulary/maps';
import type { mediaSends } from '../sends';
import type { MediaUrl, MediaUrlAnswer } from '../types';
import type { DeviceKeys, Opened } from './deviceKeys';
import type { LazyChannelKeys } from './lazyChannelKeys';
import type { MediaFrames } from './mediaFrames';

/** An address that expires sooner isn't used. */
const MIN_LIFE_MS = 30_000;
const MAX_LATE = 64;
const MAX_ASKED = 256;

interface MediaUrlsOptions {
  readonly send: Send<typeof mediaSends>;
  readonly awaitLive: (ms: number) => Promise<boolean>;
  readonly clock: Clock;
  readonly deviceKeys: DeviceKeys;
  readonly channelKeys: Pick<LazyChannelKeys, 'openSeal'>;
}

const RETRY: MediaUrlAnswer = { ok: false, reason: 'retry' };

export function createMediaUrls({ send, awaitLive, clock, deviceKeys, channelKeys }: MediaUrlsOptions) {
  const fetches = new Waiters<MediaUrlAnswer, SentBy<typeof mediaSends>>({ send, awaitLive, clock });
  const asked = new Map<string, true>();
  /** Responses that came after their request had timed out; each serves the next request once. */
  const late = new Map<string, MediaUrl>();
  let life = 0;

  async function openWrap(wrap: string, boundTo: string): Promise<Opened<string>> {
    const begun = deviceKeys.connection;
    const opened = await deviceKeys.unwrap(boundTo, wrap);
    if ('reason' in opened && opened.reason === 'need-key' && begun === deviceKeys.connection) {
      send({ type: 'media-key-bad', mediaId: boundTo });
    }
    return opened;
  }

  return {
    /** Requests for the same item share one response. */
    request(mediaId: string): Promise<MediaUrlAnswer> {
      const known = late.get(mediaId);
      late.delete(mediaId);
      if (known && known.expiresAt - clock.now() >= MIN_LIFE_MS)
        return Promise.resolve({ ok: true, ...known });
      remember(asked, mediaId, true, MAX_ASKED);
      return fetches.ask(mediaId, { frame: { type: 'media-fetch', mediaId }, offline: RETRY });
    },
    async onUrl({ mediaId, url, expiresAt, keyEnvelope, wrap, epoch, servedAs }: MediaFrames['media-url']) {
      const begun = life;
      const boundTo = servedAs || mediaId;
      const opened = epoch
        ? await channelKeys.openSeal(epoch, boundTo)
        : wrap
          ? await openWrap(wrap, boundTo)
          : { key: keyEnvelope };
      if (begun !== life) return;
      if ('reason' in opened) {
        fetches.end(mediaId, { ok: false, reason: opened.reason });
        return;
      }
      const found = { mediaId, url, expiresAt, keyEnvelope: opened.key, ...(servedAs ? { servedAs } : {}) };
      if (!fetches.end(mediaId, { ok: true, ...found }) && asked.has(mediaId)) {
        remember(late, mediaId, found, MAX_LATE);
      }
    },
    onUnavailable({ mediaId, reason, retryAfterMs }: MediaFrames['media-unavailable']) {
      const later = retryAfterMs === undefined ? {} : { retryAfterMs };
      fetches.end(mediaId, { ok: false, reason, ...later });
    },
    reset() {
      life++;
      asked.clear();
      late.clear();
      fetches.endAll(RETRY);
    },
  };
}
