// This device's key pair, registered with the server on each connection. Media keys come wrapped for it, and this
// device wraps them for others that lack one.

import type { MediaKeyNotice } from '../../e2e/mediaKeys/keyNotices';
import type { Send } from '../../gateway/line/sentFrames';
import { type Clock, pause } from '../../platform/clock';
import { log } from '../../platform/log';
import type { MediaUnavailableReason } from '../../vocabulary/files/media';
import type { mediaSends } from '../sends';
import type { DeviceKeyHost } from '../types';
import type { MediaFrames } from './mediaFrames';

interface DeviceKeysOptions {
  readonly send: Send<typeof mediaSends>;
  readonly clock: Pick<Clock, 'setTimer'>;
  readonly host: DeviceKeyHost;
  readonly onNotice: (notice: MediaKeyNotice) => void;
  /** Called once the key is registered: media that didn't open before may open now. */
  readonly onReady: () => void;
}

/**
 * Why a key can't be opened: for the moment ("retry"), because its wrap is bad ("need-key"), or because this device has
 * no key.
 */
type Unopened = Extract<MediaUnavailableReason, 'retry' | 'need-key' | 'key-unavailable'>;

export type Opened<T> = { readonly key: T } | { readonly reason: Unopened };
export const unopened = (reason: Unopened): { readonly reason: Unopened } => ({ reason });

export type DeviceKeys = ReturnType<typeof createDeviceKeys>;

export function createDeviceKeys({ send, clock, host, onNotice, onReady }: DeviceKeysOptions) {
  /** The server's name for this device's key. */
  let keyId: string | null = null;
  /** Whether the server has confirmed the key on this connection: then a wrap that doesn't open is itself bad. */
  let confirmed = false;
  /** The session that the key pair belongs to; null when no key can be registered. */
  let sessionId: string | null = null;
  let registering = false;
  let connection = 0;

  async function register(session: string): Promise<void> {
    const begun = connection;
    registering = true;
    const pub = await host.ensure(session).catch((error) => {
      log.warn('[media] device key unavailable:', error);
      return null;
    });
    if (begun !== connection) return;
    if (pub) {
      send({ type: 'device-key-register', pub, epochs: true, rerequest: true });
      return;
    }
    registering = false;
    keyId = null;
  }

  function begin(session: string | null, knownKeyId: string | null): void {
    connection++;
    sessionId = session;
    keyId = knownKeyId;
    confirmed = false;
    registering = false;
    if (session) void register(session);
  }

  /** The secure store may have failed for a moment only, so the key is registered again when it is needed. */
  function withoutKey(): Opened<never> {
    if (!sessionId) return unopened('key-unavailable');
    if (!registering) void register(sessionId);
    return unopened('retry');
  }

  async function open<T>(work: (keyId: string) => Promise<T | null>): Promise<Opened<T>> {
    if (!keyId) return withoutKey();
    const begun = connection;
    try {
      const key = await work(keyId);
      return key === null ? unopened('retry') : { key };
    } catch {
      return unopened(confirmed && begun === connection ? 'need-key' : 'retry');
    }
  }

  return {
    /** Rises with each connection: work begun on an earlier one must not send its result on the next. */
    get connection() {
      return connection;
    },
    get hasKey() {
      return keyId !== null;
    },
    onAuthOk({ sessionId: session, deviceKeyId, features }: MediaFrames['auth-ok']) {
      begin((features.deviceKeys && session) || null, deviceKeyId ?? null);
    },
    onRegistered({ keyId: given, refused }: MediaFrames['device-key-registered']) {
      registering = false;
      keyId = given ?? null;
      confirmed = keyId !== null;
      if (refused) {
        log.warn(`[media] device key not registered: ${refused}`);
        sessionId = null;
      }
      if (refused === 'conflict') onNotice({ kind: 'conflict' });
      if (confirmed) onReady();
    },
    /** The key envelope of an item, from its wrap for this device. */
    unwrap: (id: string, wrap: string) => open((key) => host.unwrap(id, key, wrap)),
    unwrapEpoch: (channelId: string, epoch: number, wrap: string) =>
      open((key) => host.unwrapEpoch(channelId, epoch, key, wrap)),
    async rewrap({ mediaId, ownWrap, forKeyId, forPub }: MediaFrames['media-key-needed']['items'][number]) {
      if (!keyId) return null;
      const wrap = await host.rewrap(mediaId, keyId, ownWrap, forKeyId, forPub).catch(() => null);
      return wrap && { mediaId, forKeyId, wrap };
    },
    /**
     * Wraps keys for other devices one by one, with a pause for the app in between. The first is sent at once, so that
     * the device which asked needn't wait for the rest.
     */
    async answerNeeds<Item, Wrapped>(
      type: 'media-key-wrap' | 'chan-epoch-wrap',
      needs: readonly Item[],
      wrapOne: (need: Item) => Promise<Wrapped | null>,
    ): Promise<void> {
      const begun = connection;
      let wrapped: Wrapped[] = [];
      for (const [index, need] of needs.entries()) {
        if (index > 0) await pause(clock, 0);
        if (!keyId || begun !== connection) return;
        const made = await wrapOne(need);
        if (begun !== connection) return;
        if (made) wrapped.push(made);
        const last = index === needs.length - 1;
        if (wrapped.length === 0 || !(last || index === 0)) continue;
        send({ type, items: wrapped });
        wrapped = [];
      }
    },
    reset: () => begin(null, null),
  };
}
