import { MAX_AVATAR_BYTES } from '../../src/vocabulary/limits';
import type { Concern } from '../concern';
import { number, text } from '../fields';
import type { Hub } from '../hub';
import { newId } from '../ids';
import type { Account } from '../people/accounts';
import { announceCard, tellSelf } from '../people/presence';
import { ownAddress } from '../sockets';
import { part, type World } from '../world';
import { uploadLink } from './links';

const WEBP = 'image/webp';

const picturesIn = part((_: World) => new Map<string, Blob>());
/** Brought, but not yet taken as the person's picture. */
const broughtBy = part((_: Account): { picture?: Blob } => ({}));

/** Whether it begins as a WebP file does: "RIFF", a length, "WEBP". */
async function isWebp(picture: Blob): Promise<boolean> {
  const start = Buffer.from(await picture.slice(0, 12).arrayBuffer()).toString('latin1');
  return start.startsWith('RIFF') && start.endsWith('WEBP');
}

function setPicture(account: Account, picture: Blob | undefined, hub: Hub): void {
  const pictures = picturesIn(hub.world);
  const { avatarUrl: old = '', ...profile } = account.profile;
  pictures.delete(old.slice(old.lastIndexOf('/') + 1));
  const id = newId();
  if (picture) pictures.set(id, picture);
  account.profile = picture ? { ...profile, avatarUrl: ownAddress(`/avatars/${id}`) } : profile;
  tellSelf(account, hub);
  announceCard(account, hub);
}

export const avatars: Concern = {
  frames: {
    'avatar-upload-request'({ account, send }, frame, { world }) {
      const size = number(frame, 'size') ?? 0;
      if (text(frame, 'mime') !== WEBP || size <= 0 || size > MAX_AVATAR_BYTES) return;
      const link = uploadLink(world, size, (picture) => {
        broughtBy(account).picture = picture;
        return true;
      });
      send({
        type: 'avatar-upload-grant',
        ...link,
        headers: { ...link.headers, 'Content-Type': WEBP },
      });
    },
    async 'avatar-commit'({ account }, _frame, hub) {
      const { picture } = broughtBy(account);
      delete broughtBy(account).picture;
      if (picture && (await isWebp(picture))) setPicture(account, new Blob([picture], { type: WEBP }), hub);
    },
    'avatar-clear': ({ account }, _frame, hub) => setPicture(account, undefined, hub),
  },
  routes: {
    'GET /avatars/:id'({ params }, { world }) {
      const body = picturesIn(world).get(params.id ?? '');
      // Another picture gets another address.
      const headers = { 'Cache-Control': 'public, max-age=31536000, immutable' };
      return body ? { status: 200, headers, body } : { status: 404 };
    },
  },
  features: { avatars: true },
};
