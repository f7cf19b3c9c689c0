// All emoji in one scroller, which draws only the rows around the visible ones. The height of each section is known
// beforehand, so that a jump lands at its title however far away it is.
import { memo, type Ref, useImperativeHandle, useMemo, useRef, useState } from 'react';
import { ScrollView, View } from 'react-native';
import { reduceMotion } from '../../../platform/screen/motion';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import type { EmojiEntry } from '../catalogue';
import type { SkinTone } from '../skinTone';
import { EmojiCell } from './EmojiCell';

export const EMOJI_PICKER_COLUMNS = 8;
const HEADER_HEIGHT = 32;
/** Rows drawn before the height of the grid has been measured. */
const FIRST_ROWS = 9;

export interface EmojiSection {
  readonly key: string;
  readonly title: string;
  readonly entries: readonly EmojiEntry[];
}

interface PlacedSection extends EmojiSection {
  readonly top: number;
  readonly rows: readonly (readonly EmojiEntry[])[];
}

const rowsOf = (entries: readonly EmojiEntry[]) =>
  Array.from({ length: Math.ceil(entries.length / EMOJI_PICKER_COLUMNS) }, (_, row) =>
    entries.slice(row * EMOJI_PICKER_COLUMNS, (row + 1) * EMOJI_PICKER_COLUMNS),
  );

function place(sections: readonly EmojiSection[], cellSize: number): readonly PlacedSection[] {
  let top = 0;
  return sections.map((section) => {
    const placed = { ...section, top, rows: rowsOf(section.entries) };
    top += HEADER_HEIGHT + placed.rows.length * cellSize;
    return placed;
  });
}

interface DrawProps {
  readonly cellSize: number;
  readonly tone: SkinTone;
  readonly onPick: (emoji: string) => void;
}

const EmojiRow = memo(function EmojiRow({
  entries,
  top,
  cellSize,
  tone,
  onPick,
}: DrawProps & { readonly entries: readonly EmojiEntry[]; readonly top: number }) {
  return (
    <View style={[styles.row, { top }]}>
      {entries.map((entry) => (
        <EmojiCell key={entry.char} entry={entry} tone={tone} size={cellSize} onPick={onPick} />
      ))}
    </View>
  );
});

export interface EmojiGridHandle {
  scrollToSection(key: string): void;
}

interface EmojiGridProps extends DrawProps {
  readonly sections: readonly EmojiSection[];
  readonly ref?: Ref<EmojiGridHandle>;
}

export const EmojiGrid = memo(function EmojiGrid({ sections, cellSize, tone, onPick, ref }: EmojiGridProps) {
  const placed = useMemo(() => place(sections, cellSize), [sections, cellSize]);
  const scroller = useRef<ScrollView>(null);
  /** Counts whole rows, so that scrolling draws the grid again only once a row. */
  const [rowsDown, setRowsDown] = useState(0);
  const [height, setHeight] = useState<number | null>(null);

  useImperativeHandle(ref, () => ({
    scrollToSection(key) {
      const y = placed.find((section) => section.key === key)?.top ?? 0;
      scroller.current?.scrollTo({ y, animated: !reduceMotion() });
    },
  }));

  // Once the height is known, also draws one screen above and one below the visible rows.
  const from = rowsDown * cellSize - (height ?? 0);
  const to = height === null ? FIRST_ROWS * cellSize : (rowsDown + 1) * cellSize + 2 * height;
  return (
    <ScrollView
      ref={scroller}
      style={styles.scroller}
      contentContainerStyle={styles.content}
      keyboardShouldPersistTaps="handled"
      stickyHeaderIndices={placed.map((_, i) => 2 * i)}
      scrollEventThrottle={16}
      onScroll={({ nativeEvent }) =>
        setRowsDown(Math.max(0, Math.floor(nativeEvent.contentOffset.y / cellSize)))
      }
      onLayout={({ nativeEvent }) => setHeight(nativeEvent.layout.height)}
    >
      {placed.flatMap(({ key, title, top, rows }) => {
        const first = Math.max(0, Math.floor((from - top - HEADER_HEIGHT) / cellSize));
        const last = Math.max(first, Math.ceil((to - top - HEADER_HEIGHT) / cellSize));
        return [
          <View key={`title ${key}`} style={styles.title}>
            <Text role="heading" numberOfLines={1} style={styles.titleText}>
              {title}
            </Text>
          </View>,
          <View key={key} style={{ height: rows.length * cellSize, width: EMOJI_PICKER_COLUMNS * cellSize }}>
            {rows.slice(first, last).map((entries, i) => (
              <EmojiRow
                key={entries[0]?.char}
                entries={entries}
                top={(first + i) * cellSize}
                cellSize={cellSize}
                tone={tone}
                onPick={onPick}
              />
            ))}
          </View>,
        ];
      })}
    </ScrollView>
  );
});

const styles = createStyles({
  scroller: { flex: 1 },
  content: { alignSelf: 'center' },
  title: {
    height: HEADER_HEIGHT,
    justifyContent: 'center',
    paddingHorizontal: space.sm,
    backgroundColor: colors.bg,
  },
  titleText: { color: colors.textDim, fontSize: typeScale.meta, fontWeight: '600' },
  row: { position: 'absolute', left: 0, flexDirection: 'row' },
});
