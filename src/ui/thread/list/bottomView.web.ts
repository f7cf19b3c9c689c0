import { flushSync } from 'react-dom';
import { reduceMotion } from '../../../platform/motion';
import { RowSizes, type Span, spanBetween } from './listSpan';

/** Within this distance of the end the list follows what is added there. */
const FOLLOW_WITHIN = 48;
/** How near the first row may come, in lengths of the view, before more is asked for. */
const START_WITHIN = 0.4;
/** Rows are drawn this far beyond the view, ahead of a fast finger. */
const AHEAD = 500;
const GUESSED_ROW = 56;
/** Enough to fill the first frame of a tall screen. */
const FIRST_ROWS = 24;
/** How wrong the height of the resting list may be. */
const HEIGHT_OFF = 0.05;
/** Nearer than this to its start, a list that proves higher than it was thought has to grow at once. */
const ROOM_ABOVE = 2500;

const firstSpan = (count: number): Span => ({ from: 0, to: Math.min(count, FIRST_ROWS), below: 0 });

/**
 * What a list that starts at its end draws, and where it stands.
 *
 * The browser keeps a reversed column's distance from its end by itself, so that opening, scrolling back and a
 * keyboard that takes room need no correction. Within, it counts from the start: a list that changes its height
 * under a thrown finger leaps. So the height stays as it was guessed until the list rests.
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
  /** A row in view, and how far below the view's top it stands. */
  private anchor: { readonly key: string; readonly top: number } | null = null;
  /** How far the list was scrolled when the anchor was noted. */
  private anchoredAt = 0;
  /** A row to bring to the middle as soon as it is drawn. */
  private target: string | null = null;
  private isMoving = false;
  /** These very rows have been before the person's eyes. */
  private isShown = false;
  /** Where more rows were last asked for. */
  private askedFor: string | null = null;

  constructor(
    private readonly view: { readonly current: HTMLElement | null },
    private readonly redraw: () => void,
    private readonly onNearStart: () => void,
  ) {}

  /** What to draw of these rows, the last of which comes first. */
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
      /** None once the first row is drawn, and the list as high as it is. */
      height: span.to < rows.length ? this.height : undefined,
    };
  }

  /** Call it while the list stands on the page. */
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
    // The browser tells of the list's own steps as well, and these change nothing of what is being read.
    const isScrolled = this.view.current?.scrollTop !== this.anchoredAt;
    // Rows drawn since the last frame may have moved things as well; that must not pass for scrolling.
    this.settle();
    if (isScrolled) this.note();
    // In this very frame: before the next, a fast finger is at the end of what is drawn.
    if (this.fill()) flushSync(this.redraw);
  };

  onScrollEnd = (): void => {
    this.isMoving = false;
    if (this.fill()) this.redraw();
  };

  /** Puts what is being read back where it was. */
  settle = (): void => {
    const view = this.view.current;
    if (!view) return;
    const target = this.target === null ? undefined : this.items.get(this.target);
    if (target) {
      this.target = null;
      view.scrollTop += this.topOf(target) - (view.clientHeight - target.offsetHeight) / 2;
      this.note();
      this.atEnd = false;
      return;
    }
    // The event that tells of a scroll may still be on its way. At its start, a view that grows scrolls by itself.
    const start = view.clientHeight - view.scrollHeight;
    const since = view.scrollTop - Math.max(this.anchoredAt, start);
    if (this.atEnd && since === 0) {
      view.scrollTop = 0;
    } else if (this.anchor) {
      const { key, top } = this.anchor;
      const item = this.items.get(key);
      const wanted = top - since;
      const moved = item ? this.topOf(item) - wanted : 0;
      // A relative step leaves a scroll that is under way alone.
      if (Math.abs(moved) >= 1) view.scrollBy({ top: moved, behavior: 'instant' });
      const reached = item ? this.topOf(item) : wanted;
      // A browser scrolls by whole pixels. What is left over would add up with each row that comes.
      const isThere = Math.abs(reached - wanted) < 1;
      this.anchor = item ? { key, top: isThere ? wanted : reached } : null;
    }
    this.anchoredAt = view.scrollTop;
    // A leap ended where nothing was drawn yet, or the row itself has gone.
    if (!this.anchor && !this.atEnd) this.note();
    this.askNearStart(view);
  };

  scrollToKey(key: string): boolean {
    const index = this.rows.findIndex((row) => this.keyOf(row) === key);
    if (index < 0) return false;
    const item = this.items.get(key);
    if (item && this.isShown) {
      // From here on the row is what holds the list, rather than its end.
      this.atEnd = false;
      this.anchor = { key, top: this.topOf(item) };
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

  /** The rows that were drawn, with those that came below them. */
  private spanAtEnd(before: readonly Row[]): Span {
    const first = firstSpan(this.rows.length);
    // A list that was drawn whole says nothing of how many rows the view has room for.
    return this.span.to === before.length ? first : { ...first, to: this.spanAfter(before).to };
  }

  /** The rows that were drawn, in the changed list; the end when none of them is left. */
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
    // A list that is hidden for a while has no heights.
    if (!this.view.current?.clientHeight) return;
    for (const { target, borderBoxSize } of entries) {
      const key = (target as HTMLElement).dataset.row;
      const size = borderBoxSize[0]?.blockSize;
      if (key !== undefined && size !== undefined && target.isConnected) this.sizes.set(key, size);
    }
    this.isShown = true;
    this.settle();
    if (this.fill()) this.redraw();
  }

  /** Takes in the rows that have come near the view; tells whether there is anything new to draw. */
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

  /** Remembers what is being read, as the person left it. */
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
      this.anchor = { key, top };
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
