import { flushSync } from 'react-dom';
import { reduceMotion } from '../../../platform/screen/motion';
import { RowSizes, type Span, spanBetween } from './listSpan';

/** In pixels. As near to its end as this, the list follows new rows. */
const FOLLOW_WITHIN = 48;
/** In heights of the view. More rows are requested when the first one is nearer than this. */
const START_WITHIN = 0.4;
/** In pixels. Rows are drawn this far beyond the view, ahead of a fast finger. */
const AHEAD = 500;
const GUESSED_ROW = 56;
/** Enough to fill the first frame of a tall screen. */
const FIRST_ROWS = 24;
/** By what part the height of the list may be wrong while nobody scrolls. */
const HEIGHT_OFF = 0.05;
/**
 * In pixels. Nearer than this to its start, a list that turns out higher than guessed has to grow at once, even during
 * a scroll.
 */
const ROOM_ABOVE = 2500;

const firstSpan = (count: number): Span => ({ from: 0, to: Math.min(count, FIRST_ROWS), below: 0 });

/**
 * Decides which rows a list that starts at its end draws, and keeps its position.
 * The browser itself keeps the distance of a reversed column from its end, so that opening, scrolling back and an open
 * keyboard need no correction. Inside the column, it counts from the start: if the height changes during a fast scroll,
 * the content jumps. So the guessed height stays until the list rests.
 */
export class BottomView<Row> {
  private rows: readonly Row[] = [];
  private keyOf: (row: Row) => string = String;
  private span = firstSpan(0);
  private height = 0;

  private readonly sizes = new RowSizes(GUESSED_ROW);
  private readonly items = new Map<string, HTMLElement>();
  private readonly observer = new ResizeObserver((entries) => this.onSizes(entries));

  private atEnd = true;
  /**
   * A row in view, and its distance from the top of the view, which has to stay the same while other rows change.
   * `read` is how far below the row's top the middle of the view was after the last scroll.
   */
  private anchor: { readonly key: string; readonly top: number; readonly read: number } | null = null;
  /** Width of the view for which the anchor holds. */
  private width = 0;
  /** Scroll position at which the anchor was noted. */
  private anchoredAt = 0;
  /** Key of a row to scroll to the middle as soon as it is drawn. */
  private target: string | null = null;
  private isMoving = false;
  /** The current rows have been on the screen. */
  private isShown = false;
  /** The rows for which more were last requested, so that this happens once for each page. */
  private askedFor: string | null = null;

  constructor(
    private readonly view: { readonly current: HTMLElement | null },
    private readonly redraw: () => void,
    private readonly onNearStart: () => void,
  ) {}

  /** Takes the current rows, last row first, and returns what to draw of them. */
  take(rows: readonly Row[], keyOf: (row: Row) => string) {
    if (rows !== this.rows) {
      const before = this.rows;
      this.rows = rows;
      this.keyOf = keyOf;
      this.isShown = false;
      this.span = this.atEnd ? this.spanAtEnd(before) : this.spanAfter(before);
      this.height = this.likelyHeight();
    }
    const { span } = this;
    return {
      drawn: rows.slice(span.from, span.to).reverse(),
      below: span.below,
      /** Undefined once the first row is drawn, since the list then has its true height. */
      height: span.to < rows.length ? this.height : undefined,
    };
  }

  /** Called when the list has been mounted. Returns the function to call when it is unmounted. */
  watch = (): (() => void) => {
    const view = this.view.current!;
    this.observer.observe(view);
    return () => this.observer.unobserve(view);
  };

  mount = (item: HTMLElement, key: string): (() => void) => {
    this.items.set(key, item);
    this.observer.observe(item);
    return () => {
      this.observer.unobserve(item);
      if (this.items.get(key) === item) this.items.delete(key);
    };
  };

  onScroll = (): void => {
    this.isMoving = true;
    // The list's own corrections cause this event, too, but they don't change what the person is reading.
    const isScrolled = this.view.current?.scrollTop !== this.anchoredAt;
    // Rows that were drawn since the last frame may have moved the content, which must not be taken for scrolling.
    this.settle();
    if (isScrolled) this.note();
    // Draws in this very frame: by the next one, a fast finger has reached the end of the drawn rows.
    if (this.fill()) flushSync(this.redraw);
  };

  onScrollEnd = (): void => {
    this.isMoving = false;
    if (this.fill()) this.redraw();
  };

  /** Moves what the person is reading back to where it was. */
  settle = (): void => {
    const view = this.view.current;
    if (!view) return;
    if (view.clientHeight > 0 && view.clientWidth !== this.width) this.turn(view);
    const target = this.target === null ? undefined : this.items.get(this.target);
    if (target) {
      this.target = null;
      view.scrollTop += this.topOf(target) - (view.clientHeight - target.offsetHeight) / 2;
      this.note();
      this.atEnd = false;
      return;
    }
    // The event of a scroll may still be on its way. At its start, a view that grows scrolls by itself.
    const start = view.clientHeight - view.scrollHeight;
    const since = view.scrollTop - Math.max(this.anchoredAt, start);
    if (this.atEnd && since === 0) {
      view.scrollTop = 0;
    } else if (this.anchor) {
      const { key, top } = this.anchor;
      const item = this.items.get(key);
      const wanted = top - since;
      const moved = item ? this.topOf(item) - wanted : 0;
      // A relative step doesn't interrupt a scroll in progress.
      if (Math.abs(moved) >= 1) view.scrollBy({ top: moved, behavior: 'instant' });
      const reached = item ? this.topOf(item) : wanted;
      // Browsers scroll by whole pixels. If the anchor took over the remainder, it would add up with each new row.
      const isThere = Math.abs(reached - wanted) < 1;
      this.anchor = item ? { ...this.anchor, top: isThere ? wanted : reached } : null;
    }
    this.anchoredAt = view.scrollTop;
    // A jump ended where nothing was drawn yet, or the row of the anchor has gone.
    if (!this.anchor && !this.atEnd) this.note();
    this.askNearStart(view);
  };

  scrollToKey(key: string): boolean {
    const index = this.rows.findIndex((row) => this.keyOf(row) === key);
    if (index < 0) return false;
    const item = this.items.get(key);
    if (item && this.isShown) {
      // From here on, the list keeps its place by this row, and not by its end.
      this.atEnd = false;
      this.anchor = { key, top: this.topOf(item), read: item.offsetHeight / 2 };
      this.anchoredAt = this.view.current?.scrollTop ?? 0;
      item.scrollIntoView({ block: 'center', behavior: reduceMotion() ? 'instant' : 'smooth' });
      return true;
    }
    this.target = key;
    if (item) {
      this.settle();
      return true;
    }
    const below = this.heightOf(0, index);
    this.span = this.spanAround(below - AHEAD, below + AHEAD, { from: index, to: index + 1, below });
    this.height = this.likelyHeight();
    this.redraw();
    return true;
  }

  isAtEnd(): boolean {
    return this.atEnd;
  }

  scrollToEnd(): void {
    this.atEnd = true;
    this.anchor = null;
    this.span = firstSpan(this.rows.length);
    this.redraw();
    if (this.view.current) this.view.current.scrollTop = 0;
  }

  private topOf(item: HTMLElement): number {
    return item.getBoundingClientRect().top - (this.view.current?.getBoundingClientRect().top ?? 0);
  }

  private readonly sizeAt = (index: number): number => this.sizes.of(this.keyOf(this.rows[index]!));

  private heightOf(from: number, to: number): number {
    let height = 0;
    for (let i = from; i < to; i++) height += this.sizeAt(i);
    return height;
  }

  private likelyHeight(): number {
    const { from, to, below } = this.span;
    return below + this.heightOf(from, to) + (this.rows.length - to) * this.sizes.average;
  }

  private spanAround = (low: number, high: number, last: Span): Span =>
    spanBetween(low, high, last, this.rows.length, this.sizeAt);

  /** The rows to draw at the end of the list: those drawn before, with the new ones below them. */
  private spanAtEnd(before: readonly Row[]): Span {
    const first = firstSpan(this.rows.length);
    // If all rows were drawn before, their number doesn't tell how many fit into the view.
    return this.span.to === before.length ? first : { ...first, to: this.spanAfter(before).to };
  }

  /** The drawn rows at their new place in the changed list; its end if none of them is left. */
  private spanAfter(before: readonly Row[]): Span {
    const drawn = new Map<string, number>();
    for (let i = this.span.from; i < this.span.to; i++) drawn.set(this.keyOf(before[i]!), i);
    const found = this.rows.findIndex((row) => drawn.has(this.keyOf(row)));
    if (found < 0) {
      this.atEnd = true;
      return firstSpan(this.rows.length);
    }
    const moved = found - drawn.get(this.keyOf(this.rows[found]!))!;
    const from = Math.max(0, this.span.from + moved);
    const to = Math.min(this.rows.length, this.span.to + moved);
    return { from, to, below: this.heightOf(0, from) };
  }

  private onSizes(entries: readonly ResizeObserverEntry[]): void {
    // While the list is hidden, its rows have no heights.
    if (!this.view.current?.clientHeight) return;
    this.isShown = true;
    // Needs the sizes from before, if the width has changed.
    this.settle();
    for (const { target, borderBoxSize } of entries) {
      const key = (target as HTMLElement).dataset.row;
      const size = borderBoxSize[0]?.blockSize;
      if (key !== undefined && size !== undefined && target.isConnected) this.sizes.set(key, size);
    }
    if (this.fill()) this.redraw();
  }

  /** In another width, all texts wrap anew and nothing can stand still. What is read in the middle stays there. */
  private turn(view: HTMLElement): void {
    this.width = view.clientWidth;
    const item = this.anchor && this.items.get(this.anchor.key);
    if (!this.anchor || !item) return;
    // `offsetHeight` is rounded, which would add up while the edge of a window is dragged.
    const read = (this.anchor.read * item.getBoundingClientRect().height) / this.sizes.of(this.anchor.key);
    this.anchor = { ...this.anchor, top: view.clientHeight / 2 - read, read };
  }

  /** Adds the rows that have come near the view. Returns whether there is anything new to draw. */
  private fill(): boolean {
    const view = this.view.current;
    if (!view) return false;
    const { span, height, rows } = this;
    const top = view.clientHeight - view.scrollTop;
    this.span = this.spanAround(-view.scrollTop - AHEAD, top + AHEAD, span);
    const likely = this.likelyHeight();
    const wasWhole = span.to === rows.length;
    const isShort = height - top < ROOM_ABOVE && likely > height;
    const isOff = !this.isMoving && Math.abs(likely - height) > height * HEIGHT_OFF;
    if (wasWhole || isShort || isOff) this.height = likely;
    return this.span !== span || (this.height !== height && this.span.to < rows.length);
  }

  /** Notes what the person is reading, after they have scrolled. */
  private note(): void {
    const view = this.view.current;
    if (!view) return;
    this.anchoredAt = view.scrollTop;
    this.atEnd = -view.scrollTop <= FOLLOW_WITHIN;
    this.anchor = null;
    const middle = view.clientHeight / 2;
    for (const [key, item] of this.items) {
      const top = this.topOf(item);
      if (top > middle || top + item.offsetHeight <= middle) continue;
      this.anchor = { key, top, read: middle - top };
      return;
    }
  }

  private askNearStart(view: HTMLElement): void {
    const { rows, span } = this;
    const first = rows.at(-1);
    if (!first || span.to < rows.length) {
      this.askedFor = null;
      return;
    }
    const left = view.scrollHeight - view.clientHeight + view.scrollTop;
    const page = `${rows.length} ${this.keyOf(first)}`;
    if (left > view.clientHeight * START_WITHIN || this.askedFor === page) return;
    this.askedFor = page;
    this.onNearStart();
  }
}
