// The styles name the font as Android does, "NotoColorEmoji"; browsers know that name only through this stylesheet.
import './emojiFont.css';
