import { useCallback, useMemo, useState } from 'react';
import { View } from 'react-native';
import { useLatest } from '../../../state/hooks/useLatest';
import { useStore } from '../../../state/hooks/useStore';
import { BarScroller } from '../../controls/BarScroller';
import { IconButton } from '../../controls/IconButton';
import { SearchField } from '../../controls/SearchField';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { useEmojiCatalogue } from '../useEmojiCatalogue';
import { EmojiCell } from './EmojiCell';
import { type EmojiSearchRow, emojiSearchRow } from './emojiSearch';
import { emojiRecents, skinToneStore } from './emojiStore';

const CELL_SIZE = 44;

function spokenRow({ kind, entries }: EmojiSearchRow): string {
  if (kind === 'results') return `${entries.length} emoji found`;
  return kind === 'recent' ? 'Frequently used emoji' : 'Emoji';
}

interface EmojiSearchStripProps {
  readonly onPick: (emoji: string) => void;
  readonly onBack: () => void;
}

/** A line of emoji and a search field, for the little room above the keyboard. In a wide window they share one line. */
export function EmojiSearchStrip({ onPick, onBack }: EmojiSearchStripProps) {
  const catalogue = useEmojiCatalogue();
  const tone = useStore(skinToneStore);
  const [search, setSearch] = useState('');
  const [recents] = useState(emojiRecents);
  const latestPick = useLatest(onPick);
  const pick = useCallback((emoji: string) => latestPick.current(emoji), [latestPick]);
  const row = useMemo(
    () => catalogue && emojiSearchRow(catalogue, search, recents),
    [catalogue, search, recents],
  );
  return (
    <View testID="emoji-search-strip" style={styles.strip}>
      <View style={[styles.half, styles.line]}>
        {row && row.entries.length > 0 && (
          // Each search gets a new scroller, which starts at the best result.
          <BarScroller key={search} label={spokenRow(row)}>
            {row.entries.map((entry) => (
              <EmojiCell key={entry.char} entry={entry} tone={tone} size={CELL_SIZE} onPick={pick} />
            ))}
          </BarScroller>
        )}
        <Text role="status" style={styles.nothing}>
          {row?.entries.length === 0 && 'No emoji found.'}
        </Text>
      </View>
      <View style={[styles.half, styles.search]}>
        <IconButton
          name="back"
          variant="plain"
          accessibilityLabel="Back to all emoji"
          testID="emoji-search-back"
          onPress={onBack}
        />
        <View style={styles.field}>
          <SearchField
            placeholder="Search emoji"
            value={search}
            onChange={setSearch}
            autoFocus
            staysFocused
            testID="emoji-search-input"
          />
        </View>
      </View>
    </View>
  );
}

const styles = createStyles({
  strip: {
    flexDirection: 'row-reverse',
    flexWrap: 'wrap',
    paddingHorizontal: space.sm,
    paddingBottom: space.sm,
    gap: space.xs,
    backgroundColor: colors.bg,
  },
  half: { flexGrow: 1, flexShrink: 1, flexBasis: 300 },
  line: { height: CELL_SIZE, justifyContent: 'center' },
  nothing: { textAlign: 'center', color: colors.textDim, fontSize: typeScale.bodyLg },
  search: { flexDirection: 'row', alignItems: 'center', gap: space.xs },
  field: { flex: 1 },
});
