import { b64u } from '../../e2e/bytes';
import { openCmkWrap } from '../../e2e/mediaKeys/channelKeys';
import {
  generateDeviceKeyPair,
  openWrapToEnvelope,
  parseDevicePub,
  rewrap,
} from '../../e2e/mediaKeys/mediaWrap';
import type { DeviceKeyHost } from '../types';

/** A device key pair in memory, for one test. */
export function createKeyHost(): DeviceKeyHost {
  const { secretKey, publicKey } = generateDeviceKeyPair();
  return {
    ensure: async () => b64u(publicKey),
    unwrap: async (mediaId, keyId, wrap) => openWrapToEnvelope(wrap, mediaId, keyId, secretKey),
    rewrap: async (mediaId, keyId, wrap, otherId, otherPub) =>
      rewrap(wrap, mediaId, keyId, secretKey, otherId, parseDevicePub(otherPub)!),
    unwrapEpoch: async (channelId, epoch, keyId, wrap) =>
      openCmkWrap(wrap, channelId, epoch, keyId, secretKey),
  };
}
