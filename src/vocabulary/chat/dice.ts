export const DICE_KIND_EMOJI = {
  die: '🎲',
  dart: '🎯',
  bowl: '🎳',
  basketball: '🏀',
  soccer: '⚽',
  slot: '🎰',
} as const;

export type DiceKind = keyof typeof DICE_KIND_EMOJI;

const DICE_EMOJI: ReadonlyMap<string, DiceKind> = new Map(
  Object.entries(DICE_KIND_EMOJI).map(([kind, emoji]) => [emoji, kind as DiceKind]),
);

/** The lowest and highest value of a throw. */
export const DICE_RANGE: Record<DiceKind, readonly [min: number, max: number]> = {
  die: [1, 6],
  dart: [1, 6],
  bowl: [1, 6],
  basketball: [1, 5],
  soccer: [1, 5],
  slot: [1, 64],
};

export const DICE_KIND_LABEL: Record<DiceKind, string> = {
  die: 'dice roll',
  dart: 'dart throw',
  bowl: 'bowling roll',
  basketball: 'basketball shot',
  soccer: 'soccer shot',
  slot: 'slot spin',
};

/** A throw younger than this plays its animation; an older one shows its result at once. */
export const DICE_FRESH_MS = 12_000;

const SLOT_SYMBOLS = 4;
export const SLOT_GLYPHS = ['7\uFE0F\u20E3', '🍇', '🍋', '🔔'] as const;

export const matchDiceEmoji = (text: string): DiceKind | undefined =>
  DICE_EMOJI.get(text.trim().replaceAll('\uFE0F', ''));

export function isValidDiceValue(kind: string, value: number): boolean {
  if (!Object.hasOwn(DICE_RANGE, kind)) return false;
  const [min, max] = DICE_RANGE[kind as DiceKind];
  return Number.isInteger(value) && value >= min && value <= max;
}

/** The three reels of a slot value, as indexes into `SLOT_GLYPHS`. */
export function decodeSlot(value: number): [number, number, number] {
  const reel = (place: number) => Math.floor((value - 1) / SLOT_SYMBOLS ** place) % SLOT_SYMBOLS;
  return [reel(0), reel(1), reel(2)];
}
