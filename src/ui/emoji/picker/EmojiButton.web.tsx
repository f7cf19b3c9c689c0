import '../emojiFont';
import './emojiButton.css';

// A plain HTML button: each flick through the grid draws dozens, and a `Pressable` takes ten times as long to draw.

interface EmojiButtonProps {
  readonly emoji: string;
  /** For screen readers; without it they read the emoji itself. */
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
      // Leaves the focus in the text field, so that the keyboard stays open.
      onMouseDown={(event) => event.preventDefault()}
      onClick={onPress}
    >
      {emoji}
    </button>
  );
}
