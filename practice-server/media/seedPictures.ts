import { createHash } from 'node:crypto';
import { rgbaToThumbHash } from 'thumbhash';
import { createEncryptor } from '../../src/media/file/envelope';
import { type Place, placesOf, samePlace } from '../chats/threadFrames';
import { replace, type StoredMessage } from '../chats/threads';
import { communitiesIn } from '../communities/communityRecords';
import type { Hub } from '../hub';
import { newId } from '../ids';
import { setIcon } from './communityIcons';
import { frozenLake, png } from './drawnPicture';
import { lifeOf, mediaIn } from './mediaRecords';

const [W, H] = [720, 480];
const ICON = 128;

function placeholder(): string {
  const [w, h] = [W / 10, H / 10];
  const pixels = Array.from({ length: w * h }, (_, i) => [
    ...frozenLake((i % w) / w, Math.floor(i / w) / h),
    255,
  ]);
  return Buffer.from(rgbaToThumbHash(w, h, pixels.flat())).toString('base64');
}

/**
 * Adds a picture to an existing message. The server has its key, so every device can open it without another's help.
 */
async function illustrate({ ref, thread, ...place }: Place, message: StoredMessage, hub: Hub): Promise<void> {
  const picture = new Uint8Array(png(W, H, (x, y) => frozenLake(x / W, y / H)));
  const id = newId();
  const { keyEnvelope, nextLength, encryptChunk } = createEncryptor(id, picture.length);
  const sealed: Uint8Array<ArrayBuffer>[] = [];
  let at = 0;
  for (let length = nextLength(); length !== null; length = nextLength()) {
    sealed.push(await encryptChunk(picture.slice(at, at + length)));
    at += length;
  }
  const content = new Blob(sealed);
  const sha256 = createHash('sha256').update(picture).digest('hex');
  const facts = { kind: 'image', mime: 'image/png', bytes: picture.length, sha256 } as const;
  const now = hub.world.now();
  mediaIn(hub.world).set(id, {
    id,
    item: { ...facts, cipherSize: content.size },
    ownerId: message.fromUserId,
    thread,
    ref,
    placeFor: samePlace({ ref, thread, ...place }),
    tier: 'legacy',
    createdAt: now,
    message: { id: message.id, ts: message.ts },
    copy: { id, content, until: now + lifeOf('legacy'), key: { kind: 'plain', keyEnvelope } },
  });
  const attachment = { mediaId: id, ...facts, name: 'Frozen lake.png', w: W, h: H, blurhash: placeholder() };
  replace(thread, { ...message, attachments: [attachment] });
}

/** Adds pictures to the seeded messages that speak of the lake, and an icon to the club. */
export async function seedPictures(hub: Hub): Promise<void> {
  const club = [...communitiesIn(hub.world).values()].find(({ name }) => name === 'Lakeside Club');
  const lake = png(ICON, ICON, (x, y) => frozenLake(0.4 + (0.5 * x) / ICON, 0.25 + (0.5 * y) / ICON));
  if (club) setIcon(club, new Blob([new Uint8Array(lake)], { type: 'image/png' }), hub);
  for (const account of hub.world.accounts.values()) {
    for (const place of placesOf(account, hub)) {
      const message = place.thread.messages.find(
        (m) => m.fromUserId === account.id && m.body.startsWith('The lake'),
      );
      if (message) await illustrate(place, message, hub);
    }
  }
}
