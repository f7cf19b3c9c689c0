// Avatars and community icons. Unlike media in messages, everybody who has the address can see them.
import type { Frame } from '../../src/vocabulary/chat/outbox';
import { MAX_AVATAR_BYTES } from '../../src/vocabulary/limits';
import type { Concern } from '../concern';
import { number, text } from '../fields';
import { newId } from '../ids';
import { ownAddress } from '../sockets';
import { part, type World } from '../world';
import { uploadLink } from './links';

const WEBP = 'image/webp';
const PATH = '/avatars/';

const picturesIn = part((_: World) => new Map<string, Blob>());
/** A picture that was uploaded for a person or a community, but isn't in use yet. */
const broughtFor = part((_: object): { picture?: Blob } => ({}));

/** Whether a picture begins as a WebP file does: "RIFF", a length, "WEBP". */
async function isWebp(picture: Blob): Promise<boolean> {
  const start = Buffer.from(await picture.slice(0, 12).arrayBuffer()).toString('latin1');
  return start.startsWith('RIFF') && start.endsWith('WEBP');
}

/** The upload link for a picture; undefined when the announced file can't be one. */
export function grantFor(owner: object, frame: Frame, world: World) {
  const size = number(frame, 'size') ?? 0;
  if (text(frame, 'mime') !== WEBP || size <= 0 || size > MAX_AVATAR_BYTES) return undefined;
  const link = uploadLink(world, size, (picture) => {
    broughtFor(owner).picture = picture;
    return true;
  });
  return { ...link, headers: { ...link.headers, 'Content-Type': WEBP } };
}

/** Takes the picture that was uploaded last; a second call gets none. */
export async function takeBrought(owner: object): Promise<Blob | undefined> {
  const { picture } = broughtFor(owner);
  delete broughtFor(owner).picture;
  return picture && (await isWebp(picture)) ? new Blob([picture], { type: WEBP }) : undefined;
}

/** Returns the address of the new picture. Each picture has its own, so that it can be cached for good. */
export function replacePicture(old: string | undefined, picture: Blob | undefined, world: World) {
  const pictures = picturesIn(world);
  if (old) pictures.delete(old.slice(old.lastIndexOf('/') + 1));
  if (!picture) return undefined;
  const id = newId();
  pictures.set(id, picture);
  return ownAddress(PATH + id);
}

export const facePictures: Concern = {
  routes: {
    [`GET ${PATH}:id`]({ params }, { world }) {
      const body = picturesIn(world).get(params.id ?? '');
      const headers = { 'Cache-Control': 'public, max-age=31536000, immutable' };
      return body ? { status: 200, headers, body } : { status: 404 };
    },
  },
};
