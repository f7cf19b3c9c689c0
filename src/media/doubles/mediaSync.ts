import type { Frame } from '../../gateway/contracts';
import { createFakeClock } from '../../platform/doubles/clock';
import { createMediaSync, type MediaSyncOptions } from '../sync/mediaSync';
import type { DeviceKeyHost, EvidenceHost, MediaHolder } from '../types';

/** The media synchroniser alone; the test plays the server, the hosts and the clock. */
export function startMediaSync(options: Partial<MediaSyncOptions> = {}) {
  const clock = createFakeClock();
  const sent: Frame[] = [];
  const deviceKeys: DeviceKeyHost = {
    ensure: async () => 'pub',
    unwrap: async (mediaId, _keyId, wrap) => `${mediaId}:${wrap}`,
    rewrap: async (_mediaId, _keyId, wrap, otherId) => `${wrap} for ${otherId}`,
    unwrapEpoch: async () => null,
  };
  const holder: MediaHolder = { has: async () => true, encryptAndPut: async () => 'defer' };
  const evidence: EvidenceHost = { readVerified: async () => null, encryptAndPut: async () => null };
  const sync = createMediaSync({
    send: (frame) => sent.push(frame) > 0,
    awaitLive: async () => true,
    clock,
    selfId: () => 'me',
    deviceKeys,
    holder,
    evidence,
    onMediaUnsent: () => {},
    ...options,
  });
  const deliver = async (type: string, fields: object = {}) => {
    sync.handle({ type, ...fields });
    await clock.advance(0);
  };
  return {
    api: sync.api,
    clock,
    deliver,
    reset: sync.reset,
    /** The frames sent since the last call. */
    take: () => sent.splice(0),
    connect: (fields: object = {}) =>
      deliver('auth-ok', { sessionId: 's', features: { deviceKeys: true }, ...fields }),
  };
}
