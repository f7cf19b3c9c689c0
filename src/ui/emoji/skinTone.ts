import { SKIN_TONE_TEMPLATES } from './generated/skinTones';

/** 0 means no skin tone. */
export type SkinTone = 0 | 1 | 2 | 3 | 4 | 5;

/** Indexed by `SkinTone`. */
export const SKIN_TONES = ['Default', 'Light', 'Medium-light', 'Medium', 'Medium-dark', 'Dark'] as const;
export const DEFAULT_SKIN_TONE: SkinTone = 0;
/** The emoji that stands for each tone where the person chooses one. */
export const SKIN_TONE_SWATCH = '✋';

const LIGHT = '\u{1F3FB}';
const MARKS = [LIGHT, '\u{1F3FC}', '\u{1F3FD}', '\u{1F3FE}', '\u{1F3FF}'];

type ToneMaps = {
  readonly variants: ReadonlyMap<string, readonly string[]>;
  readonly bases: ReadonlyMap<string, string>;
};
let built: ToneMaps | undefined;

function toneMaps(): ToneMaps {
  if (built) return built;
  const variants = new Map<string, readonly string[]>();
  const bases = new Map<string, string>();
  for (const template of SKIN_TONE_TEMPLATES.split(' ')) {
    const base = template.replaceAll(LIGHT, '');
    const light = template.replaceAll(`${LIGHT}\uFE0F`, LIGHT);
    const toned = MARKS.map((mark) => light.replaceAll(LIGHT, mark));
    variants.set(base, toned);
    for (const variant of toned) bases.set(variant, base);
  }
  built = { variants, bases };
  return built;
}

export const stripSkinTone = (emoji: string): string => toneMaps().bases.get(emoji) ?? emoji;

export function applySkinTone(emoji: string, tone: SkinTone): string {
  const base = stripSkinTone(emoji);
  return toneMaps().variants.get(base)?.[tone - 1] ?? base;
}

export const supportsSkinTone = (emoji: string): boolean => toneMaps().variants.has(stripSkinTone(emoji));

export const asSkinTone = (value: unknown): SkinTone =>
  typeof value === 'number' && Number.isInteger(value) && value >= 0 && value <= 5
    ? (value as SkinTone)
    : DEFAULT_SKIN_TONE;
