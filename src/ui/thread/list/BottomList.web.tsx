import {
  type ReactElement,
  type ReactNode,
  type Ref,
  useImperativeHandle,
  useLayoutEffect,
  useReducer,
  useRef,
  useState,
} from 'react';
import { useLatest } from '../../../state/hooks/useLatest';
import { BottomView } from './bottomView';

export interface BottomListHandle {
  /** Brings the row to the middle of the view; false when it is not in the list. */
  scrollToKey(key: string): boolean;
  scrollToEnd(): void;
  /** The list follows what is added there. */
  isAtEnd(): boolean;
}

interface BottomListProps<Row> {
  readonly ref?: Ref<BottomListHandle>;
  /** The last row first. */
  readonly rows: readonly Row[];
  readonly keyOf: (row: Row) => string;
  /** Keep the element from drawing again in vain: it is asked for as the list scrolls. */
  readonly children: (row: Row) => ReactElement;
  /** Stands below the last row. */
  readonly footer?: ReactNode;
  readonly padding: number;
  /** The row of which to tell whether its end is in view. */
  readonly watched?: string | undefined;
  readonly onWatched?: (key: string, inView: boolean) => void;
  /** The view comes near the first row. */
  readonly onNearStart: () => void;
}

/**
 * A list that starts at its end and only draws the rows around the view. What is in view stays where it is while
 * rows arrive above or below it, or grow; at the very end, the list follows.
 */
export function BottomList<Row>(props: BottomListProps<Row>) {
  const { ref, rows, keyOf, children, footer, padding, watched } = props;
  const element = useRef<HTMLDivElement>(null);
  const latest = useLatest(props);
  const [, redraw] = useReducer((drawings: number) => drawings + 1, 0);
  const [view] = useState(() => new BottomView<Row>(element, redraw, () => latest.current.onNearStart()));
  const { drawn, below, height } = view.take(rows, keyOf);
  const [tell] = useState(() => (key: string, inView: boolean) => latest.current.onWatched?.(key, inView));

  useLayoutEffect(() => view.watch(), [view]);
  // Rows that scrolled in are settled once they are laid out, which costs no layout of its own.
  // biome-ignore lint/correctness/useExhaustiveDependencies: these may have moved what is being read
  useLayoutEffect(view.settle, [view, rows, footer]);
  useImperativeHandle(ref, () => view, [view]);

  return (
    <div
      ref={element}
      onScroll={view.onScroll}
      onScrollEnd={view.onScrollEnd}
      style={{
        flex: 1,
        minHeight: 0,
        display: 'flex',
        flexDirection: 'column-reverse',
        overflowX: 'hidden',
        overflowY: 'auto',
        overflowAnchor: 'none',
        overscrollBehavior: 'contain',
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
    // A flow root, so that the margins inside count to its height.
    <div ref={item} data-row={name} style={{ flex: 'none', display: 'flow-root', contain: 'layout style' }}>
      {children}
    </div>
  );
}

interface EndInViewProps {
  readonly name: string;
  readonly tell: (key: string, inView: boolean) => void;
}

/** A mark just above the end of its row, so that a row of which the last line can be read counts. */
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
