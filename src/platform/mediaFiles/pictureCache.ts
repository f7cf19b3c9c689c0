// Pictures that were shown lately. While they are held, the browser keeps them loaded, so that they are there at once
// when a screen shows them again.

/** The sum of their files: dozens of ordinary pictures, and little for a phone's memory. */
const MOST_BYTES = 16 * 1024 * 1024;

interface Held {
  readonly image: HTMLImageElement;
  readonly bytes: number;
}

/** By media id, and those that are about to be sent by their file. What was shown last comes last. */
const held = new Map<string | Blob, Held>();
let heldBytes = 0;

function load(picture: Blob): Held {
  const image = new Image();
  image.src = URL.createObjectURL(picture);
  return { image, bytes: picture.size };
}

function put(key: string | Blob, one: Held): void {
  held.set(key, one);
  heldBytes += one.bytes;
}

function take(key: string | Blob): Held | undefined {
  const one = held.get(key);
  if (held.delete(key)) heldBytes -= one!.bytes;
  return one;
}

function release({ image }: Held): void {
  const revoke = () => URL.revokeObjectURL(image.src);
  // A screen may still be loading the picture from its URL.
  if (image.complete) revoke();
  else image.onload = image.onerror = revoke;
}

/** The URL of a picture if it is held. */
export const heldPicture = (key: string | Blob): string | null => held.get(key)?.image.src ?? null;

/** Holds a picture, and gives its URL. */
export function holdPicture(key: string | Blob, picture: Blob): string {
  let one = take(key);
  if (one?.image.complete && one.image.naturalWidth === 0) {
    // Its file was gone before it had loaded.
    release(one);
    one = undefined;
  }
  one ??= load(picture);
  put(key, one);
  for (const oldest of held.keys()) {
    if (heldBytes <= MOST_BYTES) break;
    release(take(oldest)!);
  }
  return one.image.src;
}

/** From now on, a picture that was held by its file is found by its media id. */
export function nameHeldPicture(picture: Blob, mediaId: string): void {
  const one = take(picture);
  if (one) put(mediaId, one);
}

export function releasePictures(): void {
  for (const key of [...held.keys()]) release(take(key)!);
}
