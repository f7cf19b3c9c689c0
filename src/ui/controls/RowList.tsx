import { Fragment, type ReactNode, useDeferredValue, useLayoutEffect, useState } from 'react';
import { ScrollView, type ScrollViewProps, useWindowDimensions, View } from 'react-native';
import { column } from '../column';
import { createStyles } from '../createStyles';
import { MovingRows } from '../overlays/MovingRows';
import { useKeptPlace } from './keptPlace';

interface RowListProps<Row>
  extends Pick<
    ScrollViewProps,
    'keyboardShouldPersistTaps' | 'onTouchMove' | 'contentContainerStyle' | 'testID'
  > {
  /** Under this name, the list keeps its scroll position while another screen is open. */
  readonly name: string;
  readonly rows: readonly Row[];
  /** Estimated for those that aren't rendered yet. If they were lower on average, some in view would be missing. */
  readonly rowHeight?: number;
  readonly keyOf: (row: Row) => string;
  /** Should return a memoised component: it is called for all rows rendered so far. */
  readonly drawRow: (row: Row, index: number) => ReactNode;
  readonly header?: ReactNode;
  /** Shown instead of the rows if there are none. */
  readonly empty?: ReactNode;
}

/** A list that renders its first rows at once and the others when the person scrolls near them. */
export function RowList<Row>(props: RowListProps<Row>) {
  const { name, rows, rowHeight = 64, keyOf, drawRow, header, empty, ...scroller } = props;
  const { height } = useWindowDimensions();
  const { scrolled, onScroll, ...place } = useKeptPlace(name);
  const [reach, setReach] = useState(scrolled.current);
  // The first frame holds only what is in view. After it, nothing may wait: in a fast scroll, each step would interrupt
  // the drawing before it.
  const ahead = useDeferredValue(2 * height, height);
  const drawn = Math.ceil((reach + ahead) / rowHeight);
  // Rows far below are removed while another screen covers the list, as each one would slow down its return.
  useLayoutEffect(() => () => setReach(scrolled.current), [scrolled]);
  return (
    <MovingRows style={styles.fill} scroller={place.ref}>
      <ScrollView
        {...place}
        {...scroller}
        style={column.scroller}
        onScroll={(event) => {
          onScroll(event);
          if (scrolled.current > reach) setReach(scrolled.current + height);
        }}
      >
        {header}
        {rows.length === 0 && empty}
        {rows.slice(0, drawn).map((row, index) => (
          <Fragment key={keyOf(row)}>{drawRow(row, index)}</Fragment>
        ))}
        {rows.length > drawn && <View style={{ height: (rows.length - drawn) * rowHeight }} />}
      </ScrollView>
    </MovingRows>
  );
}

const styles = createStyles({ fill: { flex: 1 } });
