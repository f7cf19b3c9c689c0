import { Fragment, type ReactNode, useDeferredValue, useState } from 'react';
import { ScrollView, type ScrollViewProps, useWindowDimensions, View } from 'react-native';
import { column } from '../column';
import { createStyles } from '../createStyles';
import { MovingRows } from '../overlays/MovingRows';
import { useKeptPlace } from './keptPlace';

/** Estimated height of a row that isn't rendered yet. */
const ROW = 64;

/** Rows this many screens further down are removed again: each row slows down every change of the page. */
const KEPT_SCREENS = 4;

interface RowListProps<Row>
  extends Pick<
    ScrollViewProps,
    'keyboardShouldPersistTaps' | 'keyboardDismissMode' | 'contentContainerStyle' | 'testID'
  > {
  /** Under this name, the list keeps its scroll position while another screen is open. */
  readonly name: string;
  readonly rows: readonly Row[];
  readonly keyOf: (row: Row) => string;
  /** Should return a memoised component: it is called for all rows rendered so far. */
  readonly drawRow: (row: Row, index: number) => ReactNode;
  readonly header?: ReactNode;
  /** Shown instead of the rows if there are none. */
  readonly empty?: ReactNode;
}

/** A list that renders its first rows at once and the others while the person is near them or below. */
export function RowList<Row>({ name, rows, keyOf, drawRow, header, empty, ...scroller }: RowListProps<Row>) {
  const { height } = useWindowDimensions();
  const { startsAt, onScroll, ...place } = useKeptPlace(name);
  const downTo = (y: number) => Math.ceil((y + height) / ROW);
  const [reach, setReach] = useState(() => downTo(startsAt + height));
  const drawn = useDeferredValue(reach, downTo(startsAt));
  return (
    <MovingRows style={styles.fill}>
      <ScrollView
        {...place}
        {...scroller}
        style={column.scroller}
        onScroll={(event) => {
          onScroll(event);
          const next = downTo(event.nativeEvent.contentOffset.y + height);
          if (next > reach || reach > next + KEPT_SCREENS * downTo(0)) setReach(next + downTo(0));
        }}
      >
        {header}
        {rows.length === 0 && empty}
        {rows.slice(0, drawn).map((row, index) => (
          <Fragment key={keyOf(row)}>{drawRow(row, index)}</Fragment>
        ))}
        {rows.length > drawn && <View style={{ height: (rows.length - drawn) * ROW }} />}
      </ScrollView>
    </MovingRows>
  );
}

const styles = createStyles({ fill: { flex: 1 } });
