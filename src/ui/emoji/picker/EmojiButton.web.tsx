import '../emojiFont';
import './emojiButton.css';

// The browser's own button: a grid brings dozens into view with each flick, and the toolkit's pressable takes
// ten times as long to draw.

interface EmojiButtonProps {
  readonly emoji: string;
  /** Left out, the emoji speaks for itself. */
  readonly label?: string;
  readonly width: number;
  readonly height?: number;
  readonly fontSize: number;
  readonly onPress: () => void;
  readonly checked?: boolean;
  readonly expanded?: boolean;
}

export function EmojiButton({
  emoji,
  label,
  width,
  height = width,
  fontSize,
  onPress,
  checked,
  expanded,
}: EmojiButtonProps) {
  return (
    <button
      type="button"
      className="emoji-button"
      {...(checked === undefined ? {} : { role: 'radio', 'aria-checked': checked })}
      aria-expanded={expanded}
      aria-label={label}
      style={{ width, height, fontSize }}
      // A text field keeps the focus, and with it the keyboard.
      onMouseDown={(event) => event.preventDefault()}
      onClick={onPress}
    >
      {emoji}
    </button>
  );
}
