// Writes src/ui/emoji/generated from the emojibase data set. Run: npx tsx scripts/generateEmoji.ts
import { writeFileSync } from 'node:fs';
import data from 'emojibase-data/en/data.json' with { type: 'json' };
import github from 'emojibase-data/en/shortcodes/github.json' with { type: 'json' };
import groupsMeta from 'emojibase-data/meta/groups.json' with { type: 'json' };

type Skin = { emoji: string; version: number; tone?: number | number[] };
type Row = {
  emoji: string;
  label: string;
  hexcode: string;
  version: number;
  order?: number;
  group?: number;
  subgroup?: number;
  tags?: string[];
  skins?: Skin[];
};

/** Many phones in use can't draw newer emoji, and the picker would have holes in their places. */
const NEWEST_OFFERED = 15.1;
const isOffered = ({ version }: Row | Skin) => version <= NEWEST_OFFERED;

const OUT = new URL('../src/ui/emoji/generated/', import.meta.url);
const MODIFIERS = ['\u{1F3FB}', '\u{1F3FC}', '\u{1F3FD}', '\u{1F3FE}', '\u{1F3FF}'];

// The picker's groups in its order. The data set's group of bare skin tones and hair styles is left out.
const GROUPS: [key: string, title: string][] = [
  ['smileys-emotion', 'Smileys & emotion'],
  ['people-body', 'People & body'],
  ['animals-nature', 'Animals & nature'],
  ['food-drink', 'Food & drink'],
  ['activities', 'Activities'],
  ['travel-places', 'Travel & places'],
  ['objects', 'Objects'],
  ['symbols', 'Symbols'],
  ['flags', 'Flags'],
];
const groupKeys = groupsMeta.groups as Record<string, string>;
const subgroupKeys = groupsMeta.subgroups as Record<string, string>;
const groupOf = (row: Row) => GROUPS.findIndex(([key]) => key === groupKeys[String(row.group)]);
const subgroupOf = (row: Row) => subgroupKeys[String(row.subgroup)] ?? '';

// Removes the U+FE0F that the data set adds to emoji which are pictures without it.
const plain = (emoji: string) => emoji.replace(/(\p{Emoji_Presentation})\uFE0F/gu, '$1');

const rows = (data as Row[])
  .map((row) => ({
    ...row,
    emoji: plain(row.emoji),
    skins: row.skins?.map((skin) => ({ ...skin, emoji: plain(skin.emoji) })),
  }))
  .filter((row) => row.group !== undefined && groupOf(row) >= 0)
  .sort((a, b) => groupOf(a) - groupOf(b) || (a.order ?? 0) - (b.order ?? 0));

const nameOf = (label: string) =>
  label
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace('#', 'hash')
    .replace('*', 'asterisk')
    .replace(/['’.]/g, '')
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/^_|_$/g, '');

function write(name: string, body: string) {
  writeFileSync(new URL(name, OUT), `// Written by scripts/generateEmoji.ts; do not edit.\n${body}`);
}

// Code points that begin an emoji

const firsts = new Set(rows.map((row) => row.emoji.codePointAt(0)!));
const starters = [...firsts].filter((c) => c >= 0x2000 && (c < 0x1f1e6 || c > 0x1f1ff)).sort((a, b) => a - b);
const ranges: number[] = [];
for (const c of starters) {
  if (ranges.length && ranges.at(-1) === c - 1) ranges[ranges.length - 1] = c;
  else ranges.push(c, c);
}
const keycaps = [...firsts].filter((c) => c < 0x2000).sort((a, b) => a - b);
write(
  'starters.ts',
  `/** Pairs of first and last code point. */
export const STARTER_RANGES: readonly number[] = ${JSON.stringify(ranges)};
export const KEYCAP_STARTER_CODES: readonly number[] = ${JSON.stringify(keycaps)};
`,
);

const templates: string[] = [];
for (const row of rows) {
  const variants = MODIFIERS.map((_, i) => {
    const tone = i + 1;
    return row.skins
      ?.filter(isOffered)
      .find((s) => s.tone === tone || (Array.isArray(s.tone) && s.tone.every((t) => t === tone)))?.emoji;
  });
  const light = variants[0];
  if (!light || variants.includes(undefined)) continue;
  // Where a tone replaces a U+FE0F, the template keeps it behind the tone. So one text gives the base and all five
  // tones.
  const bare = light.replaceAll(MODIFIERS[0]!, '');
  const template = bare === row.emoji ? light : light.replace(MODIFIERS[0]!, `${MODIFIERS[0]}\uFE0F`);
  const sound =
    template.replaceAll(MODIFIERS[0]!, '') === row.emoji &&
    MODIFIERS.every(
      (mark, i) =>
        template.replaceAll(`${MODIFIERS[0]}\uFE0F`, mark).replaceAll(MODIFIERS[0]!, mark) === variants[i],
    );
  if (sound) templates.push(template);
  else if (bare !== row.emoji) console.warn(`no single template for ${row.label}`);
}
write(
  'skinTones.ts',
  `/** The lightest variant of each base; a U+FE0F behind the modifier belongs to the base only. */
export const SKIN_TONE_TEMPLATES = ${JSON.stringify(templates.join(' '))};
`,
);

write(
  'emojiTable.ts',
  `export const EMOJI_GROUPS: readonly string[] = ${JSON.stringify(GROUPS.map(([, title]) => title))};

/** One line an emoji: emoji, group, name. */
export const GENERATED_EMOJI: readonly (readonly [char: string, group: number, name: string])[] = [
${rows
  .filter(isOffered)
  .map((row) => `  ${JSON.stringify([row.emoji, groupOf(row), nameOf(row.label)])},`)
  .join('\n')}
];
`,
);

const PINNED: Record<string, [names: string[], keywords?: string[]]> = {
  '\u{1F600}': [['grinning']],
  '\u{1F602}': [['joy'], ['laugh', 'lol', 'tears', 'cry']],
  '\u{1F44D}': [
    ['thumbsup', '+1'],
    ['yes', 'like', 'approve', 'good'],
  ],
  '\u{1F44E}': [
    ['thumbsdown', '-1'],
    ['no', 'dislike', 'disapprove', 'bad'],
  ],
  '\u2764\uFE0F': [['heart', 'red_heart'], ['love']],
  '\u270B': [['raised_hand'], ['stop', 'high_five']],
  '\u{1F522}': [['1234'], ['numbers']],
  '#\uFE0F\u20E3': [['hash']],
  '\u{1F3F3}\uFE0F\u200D\u{1F308}': [['rainbow_flag'], ['pride', 'lgbt']],
  '\u{1F606}': [['laughing', 'satisfied'], ['haha']],
  '\u{1F621}': [
    ['rage', 'pout'],
    ['angry', 'mad'],
  ],
  '\u{1F4A9}': [['poop', 'shit']],
  '\u{1F44A}': [['punch', 'fist_oncoming'], ['bump']],
  '\u{1F4A5}': [['boom', 'collision'], ['explode']],
  '\u260E\uFE0F': [['phone', 'telephone'], ['call']],
};
/** Search words that the data set lacks. */
const MISSED: Record<string, string[]> = { '\u{1F64F}': ['thank_you'] };
const WORD = /^[a-z0-9_+-]+$/;
const taken = new Set(Object.values(PINNED).flatMap(([names]) => names));
const shortcodes: [char: string, names: string, keywords: string][] = [];
for (const row of rows) {
  const pinned = PINNED[row.emoji];
  if (pinned) {
    shortcodes.push([row.emoji, pinned[0].join(' '), (pinned[1] ?? []).join(' ')]);
    continue;
  }
  const known = (github as Record<string, string | string[]>)[row.hexcode];
  const name = [known ?? []].flat().find((n) => WORD.test(n) && !taken.has(n));
  if (!name || subgroupOf(row) === 'country-flag') continue;
  taken.add(name);
  const said = new Set([...nameOf(row.label).split('_'), name]);
  const tags = [...(row.tags ?? []), ...(MISSED[row.emoji] ?? [])];
  const keywords = tags.filter((tag) => WORD.test(tag) && !said.has(tag));
  shortcodes.push([row.emoji, name, keywords.join(' ')]);
}
write(
  'shortcodeTable.ts',
  `/** Emoji, its short names and its further search words; blanks stand between words. */
export const SHORTCODE_ROWS: readonly (readonly [char: string, names: string, keywords: string])[] = [
${shortcodes.map((row) => `  ${JSON.stringify(row)},`).join('\n')}
];
`,
);

const MOVING = /^(face-|cat-face|monkey-face|heart|emotion|hand-|hands|hand-prop|animal-|plant-flower|event)/;
const MOVING_TOO = [
  ...'🆒🔟🎲🎯🏀⚽🎰🎳💪👀🔥⭐🌟✨🌈🌞🌍🌊🌧⚡☕🍕🍔🍟🍿🎂🍺🍻🍷🥂🍾🚀🚗✈💯💡🔔⏰🏆🎵🎶💃🕺✅❌❓❗👑💎💰💸🎮🎸',
];
const fileName = (emoji: string) =>
  [...(emoji.includes('\u200D') ? emoji : emoji.replaceAll('\uFE0F', ''))]
    .map((c) => c.codePointAt(0)!.toString(16))
    .join('-');
const animated = new Set(MOVING_TOO.map(fileName));
for (const row of rows) {
  if (!MOVING.test(subgroupOf(row))) continue;
  animated.add(fileName(row.emoji));
  for (const skin of row.skins ?? []) animated.add(fileName(skin.emoji));
}
write('animated.ts', `export const ANIMATED_NAMES = ${JSON.stringify([...animated].sort().join(' '))};\n`);
console.info(
  `${rows.length} emoji, ${templates.length} with skin tones, ${shortcodes.length} shortcode rows, ${animated.size} animated`,
);
