/** The only (dark) theme. Tokens of equal colour are separate on purpose: each may change alone. */
export const colors = {
  bg: '#0c0f16',
  bgElevated: '#1a2030',
  bgInput: '#232a3b',
  bgSunken: '#07090e',
  border: '#262d3d',
  text: '#e7eaf3',
  textDim: '#9aa4bc',
  textFaint: '#7f89a3',
  placeholder: '#8e98b1',
  accent: '#6552f0',
  accentDeep: '#5440d8',
  onAccent: '#ffffff',
  danger: '#f2506a',
  accentText: '#a78bff',
  dangerText: '#ff6b81',
  controlOff: '#6b7694',
  successText: '#33cf9a',
  success: '#1f9f6f',
  warning: '#f0a53c',
  idle: '#f0a53c',
  busy: '#f2506a',
  offline: '#6b7694',
  link: '#a78bff',
  scrim: 'rgba(0,0,0,0.5)',
  scrimHeavy: 'rgba(0,0,0,0.6)',
  mediaPlate: 'rgba(0,0,0,0.55)',
  /** Shown behind transparent pictures: both black and white lines stand out from it. */
  pictureGround: '#8a8f99',
} as const;

/** For label chips: the text colour, and the same colour thinned out as background. */
export const chipTones = {
  neutral: { fg: colors.textDim, bg: 'rgba(154,164,188,0.14)' },
  accent: { fg: colors.accentText, bg: 'rgba(167,139,255,0.16)' },
  ok: { fg: colors.successText, bg: 'rgba(51,207,154,0.14)' },
  warn: { fg: colors.warning, bg: 'rgba(240,165,60,0.14)' },
  danger: { fg: colors.dangerText, bg: 'rgba(255,107,129,0.14)' },
} as const;

export type ChipTone = keyof typeof chipTones;

export interface CodePalette {
  readonly comment: string;
  readonly keyword: string;
  readonly string: string;
  readonly number: string;
  readonly title: string;
  readonly type: string;
  readonly deletion: string;
}

export interface MarkdownPalette {
  /** Body text. */
  readonly text: string;
  /** Background of inline code and code blocks. */
  readonly codeBg: string;
  /** Border of a code block and the divider above its expand toggle. */
  readonly codeBorder: string;
  /** Code text. */
  readonly codeFg: string;
  /** A code block's language label and its expand toggle. */
  readonly codeLabel: string;
  /** The bar beside a block quote; a horizontal rule. */
  readonly rule: string;
  /** Text inside a block quote. */
  readonly quoteText: string;
  /** Links. */
  readonly link: string;
  /** A hidden spoiler. */
  readonly spoilerBg: string;
  /** A spoiler once revealed. */
  readonly spoilerRevealedBg: string;
  /** Background of a mention of someone else. */
  readonly mentionBg: string;
  /** Text of a mention of someone else. */
  readonly mentionText: string;
  /** Background of a mention of the signed-in person. */
  readonly mentionMeBg: string;
  /** Text of a mention of the signed-in person. */
  readonly mentionMeText: string;
  /** The warning written after a link whose text names another host. */
  readonly warn: string;
  readonly syntax: CodePalette;
}

/** `mine` sits on the accent-coloured bubble of the signed-in person. */
export const markdown: { readonly theirs: MarkdownPalette; readonly mine: MarkdownPalette } = {
  theirs: {
    text: '#e7eaf3',
    codeBg: '#0c0f16',
    codeBorder: '#2c3448',
    codeFg: '#e7eaf3',
    codeLabel: '#9aa4bc',
    rule: '#3a4259',
    quoteText: '#9aa4bc',
    link: '#a78bff',
    spoilerBg: '#2e3650',
    spoilerRevealedBg: '#262d3f',
    mentionBg: 'rgba(122, 104, 255, 0.24)',
    mentionText: '#d3ccff',
    mentionMeBg: 'rgba(240, 165, 60, 0.28)',
    mentionMeText: '#f0a53c',
    warn: '#f0a53c',
    syntax: {
      comment: '#9aa4bc',
      keyword: '#a78bff',
      string: '#33cf9a',
      number: '#f0a53c',
      title: '#5fb0ff',
      type: '#8c7dff',
      deletion: '#f2506a',
    },
  },
  mine: {
    text: '#ffffff',
    codeBg: 'rgba(0, 0, 0, 0.28)',
    codeBorder: 'rgba(255, 255, 255, 0.18)',
    codeFg: '#ffffff',
    codeLabel: 'rgba(255, 255, 255, 0.65)',
    rule: 'rgba(255, 255, 255, 0.45)',
    quoteText: 'rgba(255, 255, 255, 0.78)',
    link: '#ffffff',
    spoilerBg: '#3f33a6',
    spoilerRevealedBg: '#5a47e6',
    mentionBg: 'rgba(255, 255, 255, 0.26)',
    mentionText: '#ffffff',
    mentionMeBg: 'rgba(240, 165, 60, 0.38)',
    mentionMeText: '#ffffff',
    warn: '#ffe08a',
    syntax: {
      comment: 'rgba(255, 255, 255, 0.62)',
      keyword: '#e0d6ff',
      string: '#8ff0c4',
      number: '#ffd68a',
      title: '#b3ddff',
      type: '#cfd6ff',
      deletion: '#ffccd5',
    },
  },
};

export const radius = { sm: 8, md: 14, pill: 999 } as const;
export const space = { xs: 4, sm: 8, md: 12, lg: 16, xl: 24 } as const;
export const typeScale = {
  badge: 10,
  micro: 11,
  meta: 12,
  body: 13,
  bodyLg: 14,
  title: 15,
  titleLg: 16,
} as const;
export const MONOSPACE = 'monospace';
export const badge = { fill: 18, padH: 5 } as const;
export const iconSize = { sm: 18, marker: 15, md: 22, tab: 23, lg: 24 } as const;
export const touch = { min: 48 } as const;

export const badgeTone = { plain: colors.accent, mention: colors.danger } as const;

export function badgeFill(mentions: number): string {
  return mentions > 0 ? badgeTone.mention : badgeTone.plain;
}

export const STATUS_COLOR = {
  online: colors.success,
  away: colors.idle,
  busy: colors.busy,
  offline: colors.offline,
} as const;
