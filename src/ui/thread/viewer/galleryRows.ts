import type { GalleryEntry, GallerySection } from '../../../vocabulary/files/media';
import { squareRows, type TileRow } from '../media/albumGrid';

export type GalleryRow =
  | { readonly kind: 'month'; readonly key: string; readonly label: string }
  | { readonly kind: 'pictures'; readonly key: string; readonly row: TileRow<GalleryCell> };

/** `index` is the position among all pictures. */
interface GalleryCell {
  readonly entry: GalleryEntry;
  readonly index: number;
}

export const galleryRows = (sections: readonly GallerySection[], columns: number): GalleryRow[] =>
  sections.flatMap(({ label, entries }, at): GalleryRow[] => [
    { kind: 'month', key: `month:${at}:${label}`, label },
    ...squareRows(entries, columns).map((row) => {
      const { messageId, att } = row.tiles[0]!.item.entry;
      return { kind: 'pictures' as const, key: `${messageId}:${att.mediaId}`, row };
    }),
  ]);
