import { colors } from '../theme';

/** An accent that a person can choose for their avatar. */
export interface AvatarPreset {
  readonly id: string;
  readonly label: string;
  readonly grad: string;
  readonly flat: string;
}

const AUTO: AvatarPreset = {
  id: 'default',
  label: 'Auto',
  grad: 'linear-gradient(135deg, hsl(20 68% 60%), hsl(160 68% 52%), hsl(280 68% 60%))',
  flat: 'hsl(160 68% 52%)',
};

export const AVATAR_PRESETS: readonly AvatarPreset[] = [
  AUTO,
  { id: 'violet', label: 'Violet', grad: 'linear-gradient(135deg, #9b8cff, #6d5efc)', flat: '#8475fd' },
  { id: 'berry', label: 'Berry', grad: 'linear-gradient(135deg, #e85aff, #8b3dff)', flat: '#b94bff' },
  { id: 'rose', label: 'Rose', grad: 'linear-gradient(135deg, #ff6aa2, #ff3d6b)', flat: '#ff5386' },
  { id: 'crimson', label: 'Crimson', grad: 'linear-gradient(135deg, #ff5a5a, #c0304e)', flat: '#df4554' },
  { id: 'sunset', label: 'Sunset', grad: 'linear-gradient(135deg, #ff7a59, #ff3d77)', flat: '#ff5b68' },
  { id: 'gold', label: 'Gold', grad: 'linear-gradient(135deg, #ffb23d, #ff7a3d)', flat: '#ff963d' },
  { id: 'forest', label: 'Forest', grad: 'linear-gradient(135deg, #2dd4a7, #2bb673)', flat: '#2cc58d' },
  { id: 'mint', label: 'Mint', grad: 'linear-gradient(135deg, #5ce6c2, #3db6ff)', flat: '#4ccee0' },
  { id: 'ocean', label: 'Ocean', grad: 'linear-gradient(135deg, #2bb6ff, #2d6bff)', flat: '#2c90ff' },
  { id: 'sky', label: 'Sky', grad: 'linear-gradient(135deg, #59c2ff, #6d8bff)', flat: '#63a6ff' },
  { id: 'slate', label: 'Slate', grad: 'linear-gradient(135deg, #8b95a8, #5a6378)', flat: '#727c90' },
];

const presetById: ReadonlyMap<string, AvatarPreset> = new Map(AVATAR_PRESETS.map((p) => [p.id, p]));

const SENDER_HUES = [264, 84, 12, 192, 336, 120, 228, 48, 156, 300] as const;

/** 32-bit FNV-1a over UTF-16 code units, so that one person has the same colour on every device. */
function seedHash(seed: string | undefined): number {
  const text = seed || 'x';
  let hash = 2166136261;
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16777619);
  return hash >>> 0;
}

export function autoAvatarColor(seed?: string): string {
  return `hsl(${seedHash(seed) % 360}, 68%, 55%)`;
}

export function autoAvatarGrad(seed?: string): string {
  const hue = seedHash(seed) % 360;
  return `linear-gradient(135deg, hsl(${hue} 68% 60%), hsl(${(hue + 26) % 360} 70% 50%))`;
}

export function senderHue(seed?: string): number {
  return SENDER_HUES[seedHash(seed) % SENDER_HUES.length]!;
}

/** Undefined for "Auto" and for an accent that this version doesn't know. */
function chosenPreset(accent: string | undefined): AvatarPreset | undefined {
  return accent && accent !== AUTO.id ? presetById.get(accent) : undefined;
}

export function resolveAvatarColor(accent?: string, seed?: string): string {
  return chosenPreset(accent)?.flat ?? autoAvatarColor(seed);
}

/** Red, green and blue from 0 to 1, for a colour written as `#rrggbb` or `hsl(h, s%, l%)`. */
function channelsOf(color: string): readonly number[] {
  if (color.startsWith('#')) return [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16) / 255);
  const [hue = 0, saturation = 0, lightness = 0] = color.match(/[\d.]+/g)?.map(Number) ?? [];
  const light = lightness / 100;
  const reach = (saturation / 100) * Math.min(light, 1 - light);
  return [0, 8, 4].map((turn) => {
    const k = (turn + hue / 30) % 12;
    return light - reach * Math.max(-1, Math.min(k - 3, 9 - k, 1));
  });
}

/** White, or dark if white has a contrast below 3 to 1. */
export function avatarLetterColor(background: string): string {
  const [red = 0, green = 0, blue = 0] = channelsOf(background).map((value) =>
    value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4,
  );
  const luminance = 0.2126 * red + 0.7152 * green + 0.0722 * blue;
  return 1.05 / (luminance + 0.05) < 3 ? colors.bg : colors.onAccent;
}

export function resolveAvatarGrad(accent?: string, seed?: string): string {
  return chosenPreset(accent)?.grad ?? autoAvatarGrad(seed);
}

/** "Auto" if no accent was chosen, or one that this version doesn't know. */
export const presetOf = (accent: string | undefined): AvatarPreset => presetById.get(accent ?? '') ?? AUTO;

export const avatarGrad = (presetId: string): string => presetOf(presetId).grad;
