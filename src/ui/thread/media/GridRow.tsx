import type { ReactNode } from 'react';
import { View, type ViewStyle } from 'react-native';
import { createStyles } from '../../createStyles';
import { touch } from '../../theme';
import type { TileRow } from './albumGrid';

export const GRID_GAP = 3;

interface GridRowProps<Item> {
  readonly row: TileRow<Item>;
  /** Draws a tile. `place` is its share of the row. */
  readonly children: (item: Item, place: ViewStyle) => ReactNode;
}

/** Tiles side by side over the whole width. */
export const GridRow = <Item,>({ row: { tiles, gaps }, children }: GridRowProps<Item>) => (
  <View style={styles.row}>
    {tiles.map(({ item, aspect, maxHeight }) =>
      children(item, { ...styles.tile, aspectRatio: aspect, maxHeight }),
    )}
    {gaps > 0 && <View style={{ flex: gaps, marginLeft: GRID_GAP * (gaps - 1) }} />}
  </View>
);

/** Keeps pictures from filling a wide screen. */
const WIDEST = 420;

const styles = createStyles({
  album: { width: WIDEST, maxWidth: '100%', gap: GRID_GAP },
  row: { flexDirection: 'row', alignItems: 'flex-start', gap: GRID_GAP },
  // Even a very flat picture has to be seen and pressed.
  tile: { flex: 1, minHeight: touch.min },
});

/** What holds the rows. */
export const mediaAlbum = styles.album;
