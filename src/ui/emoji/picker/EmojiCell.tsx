import { memo } from 'react';
import type { EmojiEntry } from '../catalogue';
import { applySkinTone, type SkinTone } from '../skinTone';
import { EmojiButton } from './EmojiButton';

interface EmojiCellProps {
  readonly entry: EmojiEntry;
  readonly tone: SkinTone;
  /** Width and height. */
  readonly size: number;
  readonly onPick: (emoji: string) => void;
}

/** An emoji of the catalogue, in the person's skin tone. */
export const EmojiCell = memo(function EmojiCell({ entry, tone, size, onPick }: EmojiCellProps) {
  const emoji = applySkinTone(entry.char, tone);
  return (
    <EmojiButton
      emoji={emoji}
      label={entry.names[0]?.replaceAll('_', ' ')}
      width={size}
      fontSize={Math.floor(size * 0.62)}
      onPress={() => onPick(emoji)}
    />
  );
});
