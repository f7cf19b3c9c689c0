// A browser knows the phone's font name only through this alias.
import './emojiFont.css';
