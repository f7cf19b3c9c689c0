import {
  type CSSProperties,
  type ReactElement,
  type ReactNode,
  type Ref,
  useImperativeHandle,
  useLayoutEffect,
  useReducer,
  useRef,
  useState,
} from 'react';
import { keepPlace } from '../../../platform/input/focus';
import { useLatest } from '../../../state/hooks/useLatest';
import { column } from '../../column';
import { BottomView } from './bottomView';

export interface BottomListHandle {
  /** Scrolls the row to the middle of the view. Returns false if it is not in the list. */
  scrollToKey(key: string): boolean;
  scrollToEnd(): void;
  /** Whether the list is at its end, where it follows new rows. */
  isAtEnd(): boolean;
}

interface BottomListProps<Row> {
  readonly ref?: Ref<BottomListHandle>;
  /** The last row first. */
  readonly rows: readonly Row[];
  readonly keyOf: (row: Row) => string;
  /**
   * Called for each drawn row whenever the list scrolls, so the element should only be drawn again if it has changed.
   */
  readonly children: (row: Row) => ReactElement;
  /** Stands below the last row. */
  readonly footer?: ReactNode;
  readonly padding: number;
  /** Key of the row for which `onWatched` tells whether its end is in view. */
  readonly watched?: string | undefined;
  readonly onWatched?: (key: string, inView: boolean) => void;
  /** Called when the first row is near the view. */
  readonly onNearStart: () => void;
}

/**
 * A list that starts at its end and only draws the rows around the view. The rows in view stay where they are while
 * others arrive above or below them, or grow. At the very end, the list follows new rows.
 */
export function BottomList<Row>(props: BottomListProps<Row>) {
  const element = useRef<HTMLDivElement>(null);
  const latest = useLatest(props);
  const [, redraw] = useReducer((drawings: number) => drawings + 1, 0);
  const [view] = useState(() => new BottomView<Row>(element, redraw, () => latest.current.onNearStart()));
  const [shown] = useState({ props });
  if (!view.isWaiting(props.rows)) shown.props = props;
  const { rows, keyOf, children, footer, padding, watched } = shown.props;
  const { drawn, below, height } = view.take(rows, keyOf);
  const [tell] = useState(() => (key: string, inView: boolean) => latest.current.onWatched?.(key, inView));

  useLayoutEffect(() => view.watch(), [view]);
  useLayoutEffect(() => keepPlace(element.current), []);
  // After each drawing, so that every frame is complete and in its place.
  useLayoutEffect(view.arrange);
  useImperativeHandle(props.ref, () => view, [view]);

  return (
    <div
      ref={element}
      onScrollEnd={view.onScrollEnd}
      style={{
        ...(column.scroller as CSSProperties),
        flex: 1,
        minHeight: 0,
        display: 'flex',
        flexDirection: 'column-reverse',
        overflowX: 'hidden',
        overflowY: 'auto',
        overflowAnchor: 'none',
        overscrollBehaviorY: 'contain',
      }}
    >
      <div
        style={{
          flex: 'none',
          display: 'flex',
          flexDirection: 'column',
          justifyContent: 'flex-end',
          height,
          paddingBlock: padding,
        }}
      >
        {drawn.map((row) => {
          const key = keyOf(row);
          return (
            <Item key={key} name={key} mount={view.mount}>
              {children(row)}
              {key === watched && <EndInView name={key} tell={tell} />}
            </Item>
          );
        })}
        <div style={{ flex: 'none', height: below }} />
        {footer}
      </div>
    </div>
  );
}

interface ItemProps {
  readonly name: string;
  readonly mount: (item: HTMLElement, key: string) => () => void;
  readonly children: ReactNode;
}

function Item({ name, mount, children }: ItemProps) {
  const item = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => mount(item.current!, name), [mount, name]);
  return (
    // A flow root includes the margins of its content in its height.
    <div ref={item} data-row={name} style={{ flex: 'none', display: 'flow-root', contain: 'layout style' }}>
      {children}
    </div>
  );
}

interface EndInViewProps {
  readonly name: string;
  readonly tell: (key: string, inView: boolean) => void;
}

/** A mark just above the end of a row, so that the row counts as seen once its last line can be read. */
function EndInView({ name, tell }: EndInViewProps) {
  const mark = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const sight = new IntersectionObserver((seen) => tell(name, seen.at(-1)!.isIntersecting));
    sight.observe(mark.current!);
    return () => {
      sight.disconnect();
      tell(name, false);
    };
  }, [name, tell]);
  return <div ref={mark} style={{ position: 'absolute', bottom: 12, width: 1, height: 1 }} />;
}
