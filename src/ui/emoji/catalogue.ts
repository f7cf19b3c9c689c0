// The emoji that the app offers, with their names and search words. Heavy: screens reach it through
// `useEmojiCatalogue` or `loadEmojiCatalogue`, which keep it in a chunk of its own.
import { EMOJI_GROUPS, GENERATED_EMOJI } from './generated/emojiTable';
import { SHORTCODE_ROWS } from './generated/shortcodeTable';

export { EMOJI_GROUPS };

export type EmojiEntry = {
  readonly char: string;
  readonly group: number;
  /** Never empty; the first is spoken and shown. */
  readonly names: readonly string[];
  readonly keywords: readonly string[];
};

const words = (text: string, by: string) => text.split(by).filter(Boolean);

function build(): EmojiEntry[] {
  const shortcodes = new Map(SHORTCODE_ROWS.map((row) => [row[0], row]));
  return GENERATED_EMOJI.map(([char, group, name]) => {
    const row = shortcodes.get(char);
    return {
      char,
      group,
      names: [...new Set([...words(row?.[1] ?? '', ' '), name])],
      keywords: [...new Set([...words(name, '_'), ...words(row?.[2] ?? '', ' ')])],
    };
  });
}

export const EMOJIS: readonly EmojiEntry[] = build();
export const EMOJIS_BY_GROUP: readonly (readonly EmojiEntry[])[] = EMOJI_GROUPS.map((_, group) =>
  EMOJIS.filter((entry) => entry.group === group),
);
export const EMOJI_BY_CHAR: ReadonlyMap<string, EmojiEntry> = new Map(
  EMOJIS.map((entry) => [entry.char, entry]),
);

type Found = { entry: EmojiEntry; score: number; length: number };

/** Names before keywords, beginnings before the rest, short terms before long ones. */
function scoreEntry(entry: EmojiEntry, query: string): Found | null {
  let score = 4;
  let length = 0;
  const weigh = (terms: readonly string[], prefixScore: number) => {
    for (const term of terms) {
      const at = term.indexOf(query);
      if (at < 0) continue;
      const own = at === 0 ? prefixScore : prefixScore + 1;
      if (own < score || (own === score && term.length < length)) {
        score = own;
        length = term.length;
      }
    }
  };
  weigh(entry.names, 0);
  if (score > 1) weigh(entry.keywords, 2);
  return score < 4 ? { entry, score, length } : null;
}

export function searchEmoji(query: string, limit = 8): readonly EmojiEntry[] {
  const wanted = query.trim().toLowerCase();
  if (!wanted) return [];
  return EMOJIS.flatMap((entry) => scoreEntry(entry, wanted) ?? [])
    .sort(
      (a, b) =>
        a.score - b.score || a.length - b.length || a.entry.names[0]!.length - b.entry.names[0]!.length,
    )
    .slice(0, limit)
    .map((found) => found.entry);
}
