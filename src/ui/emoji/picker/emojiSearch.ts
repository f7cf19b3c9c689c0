import type { EmojiEntry } from '../catalogue';
import { SEARCH_LIMIT } from '../pickerIcons';
import type { EmojiCatalogue } from '../useEmojiCatalogue';

/** The entries of these emoji. Those that the catalogue doesn't have are left out. */
export const resolveEmojiChars = (
  catalogue: Pick<EmojiCatalogue, 'EMOJI_BY_CHAR'>,
  chars: readonly string[],
): readonly EmojiEntry[] => chars.flatMap((char) => catalogue.EMOJI_BY_CHAR.get(char) ?? []);

export interface EmojiSearchRow {
  readonly kind: 'results' | 'recent' | 'popular';
  readonly entries: readonly EmojiEntry[];
}

export function emojiSearchRow(
  catalogue: EmojiCatalogue,
  query: string,
  recents: readonly string[],
): EmojiSearchRow {
  const wanted = query.trim();
  if (wanted) return { kind: 'results', entries: catalogue.searchEmoji(wanted, SEARCH_LIMIT) };
  const recent = resolveEmojiChars(catalogue, recents);
  if (recent.length > 0) return { kind: 'recent', entries: recent.slice(0, SEARCH_LIMIT) };
  return { kind: 'popular', entries: catalogue.EMOJIS_BY_GROUP[0]?.slice(0, SEARCH_LIMIT) ?? [] };
}
