// The emoji that the app offers, with their names and search words. Heavy, so components load it through
// `useEmojiCatalogue`, as a chunk of its own.
import { EMOJI_GROUPS, GENERATED_EMOJI } from './generated/emojiTable';
import { SHORTCODE_ROWS } from './generated/shortcodeTable';

export { EMOJI_GROUPS };

export type EmojiEntry = {
  readonly char: string;
  readonly group: number;
  /** Never empty. The first name is the one that screen readers say. */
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

const NO_MATCH = 4;

/**
 * The best match as one number, the lower the better: names before keywords, word beginnings before the rest, then
 * short words.
 */
function scoreEntry({ names, keywords }: EmojiEntry, query: string): number {
  let best = NO_MATCH * 256;
  const weigh = (terms: readonly string[], prefixScore: number) => {
    for (const term of terms) {
      const at = term.indexOf(query);
      if (at >= 0) best = Math.min(best, (at === 0 ? prefixScore : prefixScore + 1) * 256 + term.length);
    }
  };
  weigh(names, 0);
  if (best >= 2 * 256) weigh(keywords, 2);
  return best;
}

/** The emoji that match each of the words, the best first. */
function matchesOf(words: readonly string[], limit: number): readonly EmojiEntry[] {
  // Sorts plain numbers, many times faster than records: a single letter matches nearly every emoji. The digits of a
  // number are the score, the length of the matched word, that of the first name, and the place in the table.
  const found = new Float64Array(EMOJIS.length);
  let count = 0;
  EMOJIS.forEach((entry, place) => {
    let score = 0;
    for (const word of words) if (score < NO_MATCH * 256) score = Math.max(score, scoreEntry(entry, word));
    if (score < NO_MATCH * 256) found[count++] = (score * 256 + entry.names[0]!.length) * 4096 + place;
  });
  return Array.from(found.subarray(0, count).sort().subarray(0, limit), (key) => EMOJIS[key % 4096]!);
}

export function searchEmoji(query: string, limit = 8): readonly EmojiEntry[] {
  const words = query.toLowerCase().match(/\S+/g);
  if (!words) return [];
  // "High five" stands in the table as one term, "happy" and "birthday" as two.
  const asOne = matchesOf([words.join('_')], limit);
  return asOne.length > 0 ? asOne : matchesOf(words, limit);
}
