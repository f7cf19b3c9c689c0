// The emoji that the person used last, and the skin tone they chose. Kept over restarts.
import { type SecureStore, secureStore } from '../../../platform/storage/secureStore';
import { createStore, type Store } from '../../../state/store';
import { asSkinTone, DEFAULT_SKIN_TONE, type SkinTone, stripSkinTone } from '../skinTone';

const RECENTS_KEY = 'rozerivu.emojiRecents.v1';
const SKIN_TONE_KEY = 'rozerivu.emojiSkinTone.v1';
export const EMOJI_RECENTS_MAX = 48;

function parseRecents(text: string | null): readonly string[] {
  try {
    const stored: unknown = JSON.parse(text ?? '[]');
    return Array.isArray(stored) ? stored.filter((emoji) => typeof emoji === 'string') : [];
  } catch {
    return [];
  }
}

const firstOfEach = (emoji: readonly string[]) => [...new Set(emoji)].slice(0, EMOJI_RECENTS_MAX);

export class EmojiStore {
  /** Newest first, without skin tones. */
  private readonly recentsStore: Store<readonly string[]> = createStore<readonly string[]>([]);
  private readonly toneStore = createStore<SkinTone>(DEFAULT_SKIN_TONE);
  private recentsRead: Promise<void> | null = null;
  private toneRead: Promise<void> | null = null;
  private tonePicked = false;

  constructor(private readonly storage: SecureStore) {}

  readonly tone: Pick<Store<SkinTone>, 'get' | 'subscribe'> = this.toneStore;

  emojiRecents = (): readonly string[] => this.recentsStore.get();
  emojiSkinTone = (): SkinTone => this.toneStore.get();

  loadEmojiRecents = async (): Promise<readonly string[]> => {
    await this.readRecents().catch(() => undefined);
    return this.emojiRecents();
  };

  loadEmojiSkinTone = async (): Promise<SkinTone> => {
    this.toneRead ??= this.storage.get(SKIN_TONE_KEY).then((text) => {
      if (text !== null && !this.tonePicked) this.toneStore.set(asSkinTone(Number.parseInt(text, 10)));
    });
    await this.toneRead.catch(() => undefined);
    return this.emojiSkinTone();
  };

  loadEmojiPickerState = async (): Promise<void> => {
    await Promise.all([this.loadEmojiRecents(), this.loadEmojiSkinTone()]);
  };

  bumpEmojiRecent = (emoji: string): readonly string[] => {
    const next = firstOfEach([stripSkinTone(emoji), ...this.emojiRecents()]);
    this.recentsStore.set(next);
    // Waits until the stored list has been read, or this write would overwrite it.
    this.readRecents()
      .then(() => this.storage.set(RECENTS_KEY, JSON.stringify(this.emojiRecents())))
      .catch(() => undefined);
    return next;
  };

  setEmojiSkinTone = (tone: SkinTone): SkinTone => {
    const next = asSkinTone(tone);
    this.tonePicked = true;
    this.toneStore.set(next);
    this.storage.set(SKIN_TONE_KEY, String(next)).catch(() => undefined);
    return next;
  };

  /** Reads the stored list once; after a failure the next caller reads again. */
  private readRecents(): Promise<void> {
    this.recentsRead ??= this.storage.get(RECENTS_KEY).then(
      (text) => this.recentsStore.set(firstOfEach([...this.emojiRecents(), ...parseRecents(text)])),
      (error) => {
        this.recentsRead = null;
        throw error;
      },
    );
    return this.recentsRead;
  }
}

const store = new EmojiStore(secureStore);

export const {
  emojiRecents,
  emojiSkinTone,
  loadEmojiRecents,
  loadEmojiSkinTone,
  loadEmojiPickerState,
  bumpEmojiRecent,
  setEmojiSkinTone,
  /** The skin tone as a store, for components that show it. */
  tone: skinToneStore,
} = store;
