// The key pair for which media keys are encrypted: one for each session. Its secret half never leaves the device.
import { type Bytes, b64u, decodeB64, wipe } from '../../e2e/bytes';
import { WrapError } from '../../e2e/errors';
import { openCmkWrap } from '../../e2e/mediaKeys/channelKeys';
import {
  DEVICE_KEY_BYTES,
  devicePublicKey,
  generateDeviceKeyPair,
  openWrapToEnvelope,
  parseDevicePub,
  rewrap,
} from '../../e2e/mediaKeys/mediaWrap';
import type { DeviceKeyHost } from '../../media/types';
import { type CellSteps, type StoreCell, UNREADABLE } from '../../state/storeCell';
import { jsonObject } from '../../vocabulary/jsonObject';

interface DeviceKey {
  readonly sessionId: string;
  readonly secretKey: Bytes;
}

function parseDeviceKey(text: string): DeviceKey | null {
  const { sessionId, sk } = jsonObject(text) ?? {};
  const secretKey = typeof sk === 'string' ? decodeB64(sk) : null;
  return typeof sessionId === 'string' && secretKey?.length === DEVICE_KEY_BYTES
    ? { sessionId, secretKey }
    : null;
}

const serializeDeviceKey = ({ sessionId, secretKey }: DeviceKey) =>
  JSON.stringify({ sessionId, sk: b64u(secretKey) });

const publicKeyOf = (key: DeviceKey) => b64u(devicePublicKey(key.secretKey));

export interface ClearableDeviceKeyHost extends DeviceKeyHost {
  clear(): Promise<void>;
}

export function createDeviceKeyHost(cell: StoreCell): ClearableDeviceKeyHost {
  let held: DeviceKey | null = null;

  const drop = () => {
    wipe(held?.secretKey);
    held = null;
  };

  /** False when the store can't be read: a key may be there that must not be replaced. */
  async function load(steps: CellSteps): Promise<boolean> {
    if (held) return true;
    const stored = await steps.read();
    if (stored === UNREADABLE) return false;
    held = stored ? parseDeviceKey(stored) : null;
    return true;
  }

  /** Uses the key in the same step that finds it, before anything can wipe it. */
  async function withKey<T>(use: (secretKey: Bytes) => T): Promise<T | null> {
    if (!held) await cell.inTurn(load);
    return held && use(held.secretKey);
  }

  async function open<T>(work: (secretKey: Bytes) => T): Promise<T | null> {
    try {
      return await withKey(work);
    } catch (error) {
      if (error instanceof WrapError) throw error;
      return null;
    }
  }

  return {
    ensure: (sessionId) =>
      cell.inTurn(async (steps) => {
        if (!(await load(steps))) return null;
        if (held?.sessionId === sessionId) return publicKeyOf(held);
        const made: DeviceKey = { sessionId, secretKey: generateDeviceKeyPair().secretKey };
        if (!(await steps.write(serializeDeviceKey(made)))) return null;
        drop();
        held = made;
        return publicKeyOf(made);
      }),
    unwrap: (mediaId, keyId, wrap) =>
      open((secretKey) => openWrapToEnvelope(wrap, mediaId, keyId, secretKey)),
    async rewrap(mediaId, keyId, wrap, otherKeyId, otherPub) {
      const pub = parseDevicePub(otherPub);
      if (!pub) throw new Error('bad device key');
      const handedOn = await withKey((secretKey) => rewrap(wrap, mediaId, keyId, secretKey, otherKeyId, pub));
      if (handedOn === null) throw new Error('no device key');
      return handedOn;
    },
    unwrapEpoch: (channelId, epoch, keyId, wrap) =>
      open((secretKey) => openCmkWrap(wrap, channelId, epoch, keyId, secretKey)),
    clear() {
      drop();
      // Dropped once more in the queue: an `ensure` in progress may still set a key.
      return cell.inTurn(async (steps) => {
        drop();
        await steps.delete();
      });
    },
  };
}
