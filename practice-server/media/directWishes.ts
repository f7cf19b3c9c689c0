import type { Client } from '../hub';
import { part } from '../world';
import type { Media } from './mediaRecords';

/** The state of a device that doesn't have a Direct-only item. */
interface Wish {
  /** The person asked for the item. */
  requested: boolean;
  /** The device doesn't take the item by itself. */
  declined: boolean;
  failures: number;
  notBefore: number;
}

/** By session id. */
const wishesFor = part((_: Media) => new Map<string, Wish>());

export function wishOf(media: Media, { session }: Client): Wish {
  const wishes = wishesFor(media);
  const wish = wishes.get(session.id) ?? {
    requested: false,
    declined: media.item.kind === 'file',
    failures: 0,
    notBefore: 0,
  };
  wishes.set(session.id, wish);
  return wish;
}

export const dropWish = (media: Media, { session }: Client): void => {
  wishesFor(media).delete(session.id);
};

/** Whether the item is handed over only when the person asks for it. */
export const waitsForTap = (media: Media, client: Client): boolean => {
  const { declined, requested } = wishOf(media, client);
  return declined && !requested;
};
