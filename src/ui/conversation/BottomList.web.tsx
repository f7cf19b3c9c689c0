import {
  type ReactElement,
  type ReactNode,
  type Ref,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { Virtualizer, type VirtualizerHandle } from 'virtua';
import { reduceMotion } from '../../platform/motion';

/** Within this distance of the end the list follows what is added there. */
const FOLLOW_WITHIN = 48;
/** How near the first row may come, in lengths of the view, before more is asked for. */
const START_WITHIN = 0.4;
/** Gliding past more than this, in lengths of the view, would have to draw every row on the way. */
const GLIDE_WITHIN = 2;
const FIRST_GUESS = 56;

export interface BottomListHandle {
  /** Brings the row to the middle of the view; false when it is not in the list. */
  scrollToKey(key: string): boolean;
  scrollToEnd(): void;
}

export interface BottomListProps<Row> {
  readonly ref?: Ref<BottomListHandle>;
  /** The last row first. */
  readonly rows: readonly Row[];
  readonly keyOf: (row: Row) => string;
  /** Give the element the row's key, and keep it from drawing again in vain: it is asked for on every scroll. */
  readonly children: (row: Row) => ReactElement;
  /** Stands below the last row. */
  readonly footer?: ReactNode;
  readonly padding: number;
  /** The view comes near the first row. */
  readonly onNearStart: () => void;
}

/**
 * A list that starts at its end and only draws the rows in view. What is in view stays where it is while rows
 * arrive above or below it, or grow; at the very end, the list follows.
 */
export function BottomList<Row>(props: BottomListProps<Row>) {
  const { ref, keyOf, children, footer, padding, onNearStart } = props;
  const scroller = useRef<HTMLDivElement>(null);
  const list = useRef<VirtualizerHandle>(null);
  const [place] = useState(() => ({ atEnd: true, viewHeight: 0, askedAt: null as string | null }));
  const { shown: rows, shift, generation } = useArrival(props.rows, keyOf);

  const toEnd = () => {
    const view = scroller.current;
    if (view) view.scrollTop = view.scrollHeight;
  };

  function onScroll() {
    const view = scroller.current;
    if (!view) return;
    place.atEnd = view.scrollHeight - view.scrollTop - view.clientHeight <= FOLLOW_WITHIN;
    const first = rows.at(-1);
    if (!first || view.scrollTop > view.clientHeight * START_WITHIN) {
      place.askedAt = null;
      return;
    }
    const firstKey = `${rows.length} ${keyOf(first)}`;
    if (place.askedAt === firstKey) return;
    place.askedAt = firstKey;
    onNearStart();
  }

  function onResize() {
    const view = scroller.current;
    if (!view) return;
    const lost = place.viewHeight - view.clientHeight;
    place.viewHeight = view.clientHeight;
    if (place.atEnd) toEnd();
    // A keyboard that takes room from below must not cover what was being read.
    else if (lost !== 0) view.scrollTop += lost;
    onScroll();
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: follows whatever was added
  useLayoutEffect(() => {
    if (place.atEnd) toEnd();
    onScroll();
  }, [rows, footer, generation]);

  useImperativeHandle(ref, () => ({
    scrollToKey(key) {
      const fromEnd = rows.findIndex((row) => keyOf(row) === key);
      const handle = list.current;
      if (fromEnd < 0 || !handle) return false;
      const index = rows.length - 1 - fromEnd;
      const way = Math.abs(handle.getItemOffset(index) - handle.scrollOffset);
      place.atEnd = false;
      handle.scrollToIndex(index, {
        align: 'center',
        smooth: way < handle.viewportSize * GLIDE_WITHIN && !reduceMotion(),
      });
      return true;
    },
    scrollToEnd() {
      place.atEnd = true;
      toEnd();
    },
  }));

  return (
    <div
      ref={scroller}
      onScroll={onScroll}
      style={{
        flex: 1,
        minHeight: 0,
        display: 'flex',
        flexDirection: 'column',
        overflowX: 'hidden',
        overflowY: 'auto',
        overflowAnchor: 'none',
        overscrollBehavior: 'contain',
      }}
    >
      <div style={{ flexGrow: 1, flexShrink: 0, flexBasis: padding }} />
      <Virtualizer
        key={generation}
        ref={list}
        data={rows}
        shift={shift}
        startMargin={padding}
        itemSize={FIRST_GUESS}
        onResize={onResize}
      >
        {(_, index) => children(rows[rows.length - 1 - index]!)}
      </Virtualizer>
      <div style={{ flex: 'none', paddingBottom: padding }}>{footer}</div>
    </div>
  );
}

interface Arrival<Row> {
  readonly rows: readonly Row[];
  readonly shown: readonly Row[];
  /** What came or went lies above the last row, which keeps its distance from the end. */
  readonly shift: boolean;
  /** Rises with each wholly different list. */
  readonly generation: number;
}

/** The virtual list can take changes above the last row, or below it, but not both in one drawing. */
function useArrival<Row>(rows: readonly Row[], keyOf: (row: Row) => string): Arrival<Row> {
  const [held, setHeld] = useState<Arrival<Row>>({ rows, shown: rows, shift: false, generation: 0 });
  const arrival = held.rows === rows ? held : arrivalOf(rows, held, keyOf);
  if (arrival !== held) setHeld(arrival);
  useLayoutEffect(() => {
    if (arrival.shown !== rows) setHeld({ ...arrival, shown: rows, shift: false });
  }, [arrival, rows]);
  return arrival;
}

function arrivalOf<Row>(
  rows: readonly Row[],
  { shown: before, generation }: Arrival<Row>,
  keyOf: (row: Row) => string,
): Arrival<Row> {
  const last = before[0] && keyOf(before[0]);
  const added = rows.findIndex((row) => keyOf(row) === last);
  if (added > 0 && rows.length - added !== before.length) {
    return { rows, shown: rows.slice(added), shift: true, generation };
  }
  const other = added < 0 && isOther(rows, before, keyOf);
  return { rows, shown: rows, shift: added === 0, generation: other ? generation + 1 : generation };
}

function isOther<Row>(rows: readonly Row[], before: readonly Row[], keyOf: (row: Row) => string): boolean {
  if (rows.length === 0 || before.length === 0) return false;
  const known = new Set(before.map(keyOf));
  return !rows.some((row) => known.has(keyOf(row)));
}
