// How the vault opens a message: the key for this device, or one of the account's hidden keys.
import { fromB64 } from '../../e2e/bytes';
import { orNull } from '../../e2e/errors';
import { SECRET_KEY_BYTES } from '../../e2e/keys';
import type { SecretOpenContext } from '../../e2e/message/openMessage';
import type { SecretVault } from '../vault';
import type { HkContext } from '../vault/types';

const keyIn = (text: string | null): Uint8Array | null =>
  text === null ? null : orNull(() => fromB64(text, SECRET_KEY_BYTES, 'content key'));

export const unwrapsOf = (
  vault: SecretVault,
  userId: string,
  hk: HkContext | null,
): Pick<SecretOpenContext, 'unwrap' | 'hk'> => ({
  unwrap: async (request) => keyIn(await vault.openMessageKey(userId, request).catch(() => null)),
  ...(hk && {
    hk: {
      held: new Set([...hk.held, ...hk.old]),
      listed: new Set(hk.listed),
      unwrap: async (request) => keyIn(await vault.openMessageHkKey(userId, request).catch(() => null)),
    },
  }),
});
