import { useCallback, useMemo, useRef, useState } from 'react';
import { ActivityIndicator, useWindowDimensions, View } from 'react-native';
import { useFrameFirst } from '../../../state/hooks/useFrameFirst';
import { useLatest } from '../../../state/hooks/useLatest';
import { useStore } from '../../../state/hooks/useStore';
import { IconButton } from '../../controls/IconButton';
import { SearchField } from '../../controls/SearchField';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, iconSize, space, typeScale } from '../../theme';
import { EMOJI_GROUP_ICONS, RECENT_ICON, SEARCH_LIMIT } from '../pickerIcons';
import { applySkinTone, SKIN_TONE_SWATCH, SKIN_TONES, type SkinTone } from '../skinTone';
import { type EmojiCatalogue, useEmojiCatalogue } from '../useEmojiCatalogue';
import { EmojiButton } from './EmojiButton';
import { EMOJI_PICKER_COLUMNS, EmojiGrid, type EmojiGridHandle, type EmojiSection } from './EmojiGrid';
import { resolveEmojiChars } from './emojiSearch';
import { emojiRecents, setEmojiSkinTone, skinToneStore } from './emojiStore';

const SIDE_SPACE = 16;
/** Keeps the emoji from growing with the width of a wide window. */
const LARGEST_CELL = 56;
const TAB_HEIGHT = 44;
const TAB_FONT = 20;
/** In narrower tabs the icons would overlap. */
const TAB_MIN_WIDTH = 25;

const cellSizeFor = (width: number) =>
  Math.min(LARGEST_CELL, Math.floor((width - SIDE_SPACE) / EMOJI_PICKER_COLUMNS));

const RECENT_KEY = 'recent';

function browseSections(catalogue: EmojiCatalogue, recents: readonly string[]): readonly EmojiSection[] {
  const recent = resolveEmojiChars(catalogue, recents);
  const groups = catalogue.EMOJI_GROUPS.map((title, group) => ({
    key: String(group),
    title,
    entries: catalogue.EMOJIS_BY_GROUP[group] ?? [],
  }));
  return recent.length > 0
    ? [{ key: RECENT_KEY, title: 'Frequently used', entries: recent }, ...groups]
    : groups;
}

const searchSections = (catalogue: EmojiCatalogue, query: string): readonly EmojiSection[] => [
  { key: 'search', title: `Results for "${query}"`, entries: catalogue.searchEmoji(query, SEARCH_LIMIT) },
];

interface EmojiPickerProps {
  /** Gets the emoji in the person's skin tone. */
  readonly onPick: (emoji: string) => void;
  readonly autoFocusSearch?: boolean;
  readonly showSearch?: boolean;
  /** Adds a tab that opens a search outside the picker, for use with `showSearch={false}`. */
  readonly onSearch?: () => void;
}

export function EmojiPicker({
  onPick,
  autoFocusSearch = false,
  showSearch = true,
  onSearch,
}: EmojiPickerProps) {
  const isFramed = useFrameFirst();
  const known = useEmojiCatalogue();
  const catalogue = isFramed ? known : null;
  const tone = useStore(skinToneStore);
  const cellSize = cellSizeFor(useWindowDimensions().width);
  const [search, setSearch] = useState('');
  // Read once: picking an emoji must not move the others about while the picker is open.
  const [recents] = useState(emojiRecents);
  const grid = useRef<EmojiGridHandle>(null);
  const latestPick = useLatest(onPick);
  const pick = useCallback((emoji: string) => latestPick.current(emoji), [latestPick]);

  const query = search.trim();
  const browsed = useMemo(() => (catalogue ? browseSections(catalogue, recents) : []), [catalogue, recents]);
  const sections = useMemo(
    () => (catalogue && query ? searchSections(catalogue, query) : browsed),
    [catalogue, query, browsed],
  );
  const nothingFound = query !== '' && sections[0]?.entries.length === 0;

  return (
    <View style={styles.picker}>
      {showSearch && (
        <SearchField
          placeholder="Search emoji"
          value={search}
          onChange={setSearch}
          autoFocus={autoFocusSearch}
        />
      )}
      {query === '' && (
        <Tabs
          width={cellSize * EMOJI_PICKER_COLUMNS}
          count={EMOJI_GROUP_ICONS.length + (recents.length > 0 ? 1 : 0)}
          sections={browsed}
          tone={tone}
          onTab={(key) => grid.current?.scrollToSection(key)}
          onSearch={showSearch ? undefined : onSearch}
        />
      )}
      {!isFramed ? null : catalogue === null ? (
        <ActivityIndicator color={colors.textDim} style={styles.waiting} />
      ) : nothingFound ? (
        <Text role="status" style={styles.nothing}>
          No emoji found.
        </Text>
      ) : (
        <EmojiGrid
          // Search results get a new grid, which starts at the top wherever the old one was scrolled to.
          key={query === '' ? 'browse' : 'search'}
          ref={grid}
          sections={sections}
          cellSize={cellSize}
          tone={tone}
          onPick={pick}
        />
      )}
    </View>
  );
}

interface TabsProps {
  readonly width: number;
  /** Number of tabs, also while `sections` is still empty. */
  readonly count: number;
  /** Empty in the first frame and until the emoji table has loaded. */
  readonly sections: readonly EmojiSection[];
  readonly tone: SkinTone;
  readonly onTab: (key: string) => void;
  readonly onSearch?: () => void;
}

function Tabs({ width, count, sections, tone, onTab, onSearch }: TabsProps) {
  const [choosesTone, setChoosesTone] = useState(false);
  // The search button, the tabs and the skin tone button share one line if they fit, else lines of equal length.
  const all = count + (onSearch ? 2 : 1);
  const lines = Math.ceil((all * TAB_MIN_WIDTH) / width);
  const tabWidth = Math.min(TAB_HEIGHT, Math.floor(width / Math.ceil(all / lines)));
  return (
    <View style={[styles.tabs, { width }]}>
      {onSearch && (
        <IconButton
          name="search"
          variant="plain"
          size={Math.min(36, tabWidth)}
          glyphSize={iconSize.sm}
          accessibilityLabel="Search emoji"
          testID="emoji-search-open"
          onPress={onSearch}
        />
      )}
      {sections.length === 0 && <View style={styles.tabsToCome} />}
      {choosesTone ? (
        <View role="radiogroup" aria-label="Skin tone" style={styles.tones}>
          {SKIN_TONES.map((label, choice) => (
            <EmojiButton
              key={label}
              emoji={applySkinTone(SKIN_TONE_SWATCH, choice as SkinTone)}
              label={`Skin tone: ${label}`}
              checked={choice === tone}
              width={40}
              fontSize={TAB_FONT + 2}
              onPress={() => {
                setEmojiSkinTone(choice as SkinTone);
                setChoosesTone(false);
              }}
            />
          ))}
        </View>
      ) : (
        sections.map(({ key, title }) => (
          <EmojiButton
            key={key}
            emoji={applySkinTone(
              key === RECENT_KEY ? RECENT_ICON : (EMOJI_GROUP_ICONS[Number(key)] ?? ''),
              tone,
            )}
            label={title}
            width={tabWidth}
            height={TAB_HEIGHT}
            fontSize={TAB_FONT}
            onPress={() => onTab(key)}
          />
        ))
      )}
      <EmojiButton
        emoji={applySkinTone(SKIN_TONE_SWATCH, tone)}
        label={choosesTone ? 'Close skin tone picker' : `Skin tone: ${SKIN_TONES[tone]}`}
        expanded={choosesTone}
        width={tabWidth}
        height={TAB_HEIGHT}
        fontSize={TAB_FONT}
        onPress={() => setChoosesTone(!choosesTone)}
      />
    </View>
  );
}

const styles = createStyles({
  picker: { flex: 1, minHeight: 0 },
  tabs: {
    flexDirection: 'row',
    alignItems: 'center',
    alignSelf: 'center',
    justifyContent: 'space-between',
    flexWrap: 'wrap',
    minHeight: TAB_HEIGHT,
    marginTop: space.xs,
  },
  tabsToCome: { flex: 1 },
  tones: { flex: 1, flexDirection: 'row', flexWrap: 'wrap', justifyContent: 'space-evenly' },
  waiting: { flex: 1 },
  nothing: {
    paddingVertical: space.xl,
    textAlign: 'center',
    color: colors.textDim,
    fontSize: typeScale.bodyLg,
  },
});
