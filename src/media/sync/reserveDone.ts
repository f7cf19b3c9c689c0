import { orNull } from '../../e2e/errors';
import { MEDIA_WRAPS_MAX_PER_OBJECT } from '../../e2e/mediaKeys/mediaWrap';
import { type ChannelEpochKey, sealEpochSeals, sealSendWraps } from '../../e2e/mediaKeys/sendKeys';
import type { MediaFrames } from './mediaFrames';

export type ReserveGrant = MediaFrames['media-reserve-grant'];

/**
 * The frame that tells the server how to open a picture that was uploaded again; null when its key can't be wrapped as
 * the grant demands.
 */
export function reserveDoneFrame(
  { mediaId, reserveId, epoch, devices = [] }: ReserveGrant,
  keyEnvelope: string,
  epochKey: ChannelEpochKey | null,
) {
  const frame = { type: 'media-reserve-done', mediaId, reserveId } as const;
  // The new copy and its key are bound to the id of this upload, not to that of the first one.
  const keys = [{ mediaId: reserveId, keyEnvelope }];
  return orNull(() => {
    if (epoch) {
      if (epochKey?.channelId !== epoch.channelId || epochKey.epoch !== epoch.epoch) return null;
      const [sealed] = sealEpochSeals(keys, epochKey);
      return sealed ? { ...frame, seal: { epoch: sealed.epoch, seal: sealed.seal } } : null;
    }
    if (devices.length === 0 || devices.length > MEDIA_WRAPS_MAX_PER_OBJECT) return null;
    const wraps = sealSendWraps(keys, devices).map(({ keyId, wrap }) => ({ keyId, wrap }));
    return wraps.length > 0 ? { ...frame, wraps } : null;
  });
}
