// The server's notifications arrive sealed under a key that this device made, so that the push service which
// carries them can't read them.

import { randomBytes } from '../../platform/crypto/crypto';
import { secureStore } from '../../platform/storage/secureStore';
import { createStoreCell, UNREADABLE } from '../../state/storeCell';
import { base64ToBytes, bytesToBase64 } from '../../vocabulary/base64';
import { jsonObject } from '../../vocabulary/jsonObject';
import { openSealed, SEAL_KEY_BYTES } from '../sealed';
import type { NotificationTag } from './notificationTags';

const FORMAT_VERSION = 1;

/** The contents of a decrypted notification, with the field names of its format. */
interface NotifBlob {
  /** The notification's tag; `t` is its title and `b` its body. */
  readonly c: NotificationTag;
  readonly t: string;
  readonly b: string;
  /** The kind of a time notice. */
  readonly k?: string;
}

const keyCell = createStoreCell(secureStore, 'rozerivu.notifKey');

const keyBytes = (text: unknown) => {
  const key = base64ToBytes(text);
  return key?.length === SEAL_KEY_BYTES ? key : undefined;
};

/** The key in base64; null if the secure store fails. */
export const getOrCreateNotifKey = (): Promise<string | null> =>
  keyCell.inTurn(async ({ read, write }) => {
    const stored = await read();
    if (stored === UNREADABLE) return null;
    if (stored !== null && keyBytes(stored)) return stored;
    const made = bytesToBase64(randomBytes(SEAL_KEY_BYTES));
    return (await write(made)) ? made : null;
  });

export async function clearNotifKey(): Promise<void> {
  await keyCell.delete();
}

function parsePayload(plain: Uint8Array): NotifBlob | null {
  const { v, c, t, b, k } = jsonObject(new TextDecoder().decode(plain)) ?? {};
  if (v !== FORMAT_VERSION || typeof c !== 'string' || typeof t !== 'string' || typeof b !== 'string') {
    return null;
  }
  return { c, t, b, ...(typeof k === 'string' && { k }) };
}

/** Null if this device can't decrypt the text. */
export async function decryptNotifBlob(text: string): Promise<NotifBlob | null> {
  const key = keyBytes(await keyCell.read());
  const sealed = base64ToBytes(text);
  const plain = key && sealed && openSealed(key, sealed);
  return plain ? parsePayload(plain) : null;
}
