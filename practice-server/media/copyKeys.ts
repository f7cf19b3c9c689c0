import { isCmkSealShape } from '../../src/e2e/mediaKeys/channelKeys';
import { isWrapShape } from '../../src/e2e/mediaKeys/mediaWrap';
import type { Frame } from '../../src/vocabulary/chat/outbox';
import { objects, text } from '../fields';
import type { Locked } from './keyRequests';
import type { CopyKey, Media } from './mediaRecords';

/** The key of a server copy, wrapped for each device. */
export function lockOf(media: Media, copyId: string, wraps: Locked['wraps']): Locked {
  return {
    wraps,
    askType: 'media-key-needed',
    name: { mediaId: copyId },
    mayOpen: (account, hub) => !!media.placeFor(account, hub),
    tell: (client) => client.send({ type: 'media-key', mediaIds: [media.id] }),
  };
}

/** Wrapped keys by the id of the device key; malformed ones are left out. */
export const readWraps = (items: readonly Frame[]): Locked['wraps'] =>
  new Map(
    items.flatMap(({ keyId, wrap }) =>
      typeof keyId === 'string' && isWrapShape(wrap) ? [[keyId, wrap] as const] : [],
    ),
  );

/** The key of one attachment as the message carries it, in the form that the upload grant asked for. */
export function readKey(media: Media, frame: Frame): CopyKey | undefined {
  const own = (field: string) => objects(frame, field).filter((item) => item.mediaId === media.id);
  if (media.epoch) {
    const [{ epoch, seal } = {}] = own('mediaSeals') as { epoch?: unknown; seal?: unknown }[];
    return epoch === media.epoch.epoch && isCmkSealShape(seal)
      ? { kind: 'seal', epoch: media.epoch, seal }
      : undefined;
  }
  if (media.tier === 'legacy') {
    const keyEnvelope = own('mediaKeys').map((item) => text(item, 'keyEnvelope'))[0];
    return keyEnvelope ? { kind: 'plain', keyEnvelope } : undefined;
  }
  const wraps = readWraps(own('mediaWraps'));
  return wraps.size ? { kind: 'wraps', lock: lockOf(media, media.id, wraps) } : undefined;
}
