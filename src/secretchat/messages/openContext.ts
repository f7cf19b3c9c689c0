// How the vault opens a message: the key for this device, or one of the account's hidden keys.
import { fromB64 } from '../../e2e/bytes';
import { orNull } from '../../e2e/errors';
import { SECRET_KEY_BYTES } from '../../e2e/keys';
import type { SecretOpenContext } from '../../e2e/message/openMessage';
import type { HkContext, SecretHost } from '../vault/types';

const keyIn = (text: string | null): Uint8Array | null =>
  text === null ? null : orNull(() => fromB64(text, SECRET_KEY_BYTES, 'content key'));

export const unwrapsOf = (
  host: SecretHost,
  userId: string,
  hk: HkContext | null,
): Pick<SecretOpenContext, 'unwrap' | 'hk'> => ({
  unwrap: async (request) => keyIn(await host.openMessageKey(userId, request).catch(() => null)),
  ...(hk && {
    hk: {
      held: new Set(hk.held),
      listed: new Set(hk.listed),
      unwrap: async (request) => keyIn(await host.openMessageHkKey(userId, request).catch(() => null)),
    },
  }),
});
