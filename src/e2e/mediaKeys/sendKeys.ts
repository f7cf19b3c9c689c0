// How the content keys of a message's media reach its readers: sealed to the channel's epoch, wrapped to each
// device, or, where the server still asks for it, handed to the server.
import { wipe } from '../bytes';
import { orNull } from '../errors';
import { type WrapEphemeral, wrapEphemeralFor } from '../sealedBox';
import { CMK_BYTES, cmkWrapForDevice, sealContentKey } from './channelKeys';
import type { ContentKey } from './contentKey';
import { envelopeToKey, parseDevicePub, sealWrap } from './mediaWrap';

export interface MediaKeyEntry {
  readonly mediaId: string;
  readonly keyEnvelope: string;
}

export interface MediaDeviceKey {
  readonly keyId: string;
  readonly pub: string;
}

export interface ChannelEpochKey {
  readonly channelId: string;
  readonly epoch: number;
  readonly cmk: Uint8Array;
}

/** What the upload grant says about delivering keys. */
export interface MediaSendTarget {
  readonly epoch?: { readonly channelId: string; readonly epoch: number };
  readonly devices?: readonly MediaDeviceKey[];
  readonly tier?: string;
  /** Only `false` allows wraps to devices. */
  readonly legacy?: boolean;
}

interface MediaSeal {
  readonly mediaId: string;
  readonly epoch: number;
  readonly seal: string;
}

interface MediaWrap {
  readonly mediaId: string;
  readonly keyId: string;
  readonly wrap: string;
}

/** At most one member is present; none when there is no media. */
export interface MediaSendKeys {
  readonly mediaSeals?: readonly MediaSeal[];
  readonly mediaWraps?: readonly MediaWrap[];
  readonly mediaKeys?: readonly MediaKeyEntry[];
}

function withContentKey<T>({ keyEnvelope }: MediaKeyEntry, use: (contentKey: ContentKey) => T): T {
  const contentKey = envelopeToKey(keyEnvelope);
  try {
    return use(contentKey);
  } finally {
    wipe(contentKey.key);
  }
}

export function sealEpochSeals(
  mediaKeys: readonly MediaKeyEntry[],
  { channelId, epoch, cmk }: ChannelEpochKey,
): MediaSeal[] {
  if (cmk.length !== CMK_BYTES) throw new Error('not a channel media key');
  return mediaKeys.map((entry) =>
    withContentKey(entry, (contentKey) => ({
      mediaId: entry.mediaId,
      epoch,
      seal: sealContentKey(contentKey, cmk, channelId, epoch, entry.mediaId),
    })),
  );
}

/** Skips devices with an unusable key: one of them must not keep the pictures from all others. */
export function sealSendWraps(
  mediaKeys: readonly MediaKeyEntry[],
  devices: readonly MediaDeviceKey[],
): MediaWrap[] {
  // One key agreement with a device serves all its wraps; each wrap still has a key and nonce of its own.
  const prepared: { keyId: string; ephemeral: WrapEphemeral }[] = [];
  try {
    for (const { keyId, pub } of devices) {
      const devicePub = parseDevicePub(pub);
      if (devicePub) prepared.push({ keyId, ephemeral: wrapEphemeralFor(devicePub) });
    }
    return mediaKeys.flatMap((entry) =>
      withContentKey(entry, (contentKey) =>
        prepared.map(({ keyId, ephemeral }) => ({
          mediaId: entry.mediaId,
          keyId,
          wrap: sealWrap(contentKey, entry.mediaId, keyId, ephemeral),
        })),
      ),
    );
  } finally {
    for (const { ephemeral } of prepared) wipe(ephemeral.shared);
  }
}

/** Wraps a new epoch's key to every device whose key is usable. */
export function mintEpochWraps(
  { channelId, epoch, cmk }: ChannelEpochKey,
  devices: readonly MediaDeviceKey[],
): { keyId: string; wrap: string }[] {
  return devices.flatMap(({ keyId, pub }) => {
    const devicePub = parseDevicePub(pub);
    return devicePub ? [{ keyId, wrap: cmkWrapForDevice(cmk, channelId, epoch, keyId, devicePub) }] : [];
  });
}

/**
 * Null when the keys can't be delivered as the target demands; the message must not be sent then. `pause` is awaited
 * after each device: a large group has many, and sealing for one takes a phone a good part of a frame.
 */
export async function sendKeysFor(
  target: MediaSendTarget,
  mediaKeys: readonly MediaKeyEntry[],
  epochKey?: ChannelEpochKey | null,
  pause?: () => Promise<void>,
): Promise<MediaSendKeys | null> {
  if (mediaKeys.length === 0) return {};
  const { epoch, devices = [], tier } = target;
  if (epoch) {
    if (epochKey?.channelId !== epoch.channelId || epochKey.epoch !== epoch.epoch) return null;
    return orNull(() => ({ mediaSeals: sealEpochSeals(mediaKeys, epochKey) }));
  }
  const wraps: MediaWrap[] = [];
  for (const device of target.legacy === false ? devices : []) {
    wraps.push(...(orNull(() => sealSendWraps(mediaKeys, [device])) ?? []));
    await pause?.();
  }
  const mediaWraps = mediaKeys.flatMap(({ mediaId }) => wraps.filter((wrap) => wrap.mediaId === mediaId));
  if (mediaWraps.length > 0) return { mediaWraps };
  // Only the legacy tier may fall back to keys that the server can read.
  return tier !== undefined && tier !== 'legacy' ? null : { mediaKeys };
}
