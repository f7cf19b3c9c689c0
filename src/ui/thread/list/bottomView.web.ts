import { flushSync } from 'react-dom';
import { isPressing } from '../../../platform/input/presses';
import { RowSizes, type Span, spanBetween } from './listSpan';

/** In pixels. As near to its end as this, the list follows new rows. */
const FOLLOW_WITHIN = 48;
/** In milliseconds. A scroll that has stood still for so long is over. */
const PAUSE_MS = 100;
/** In heights of the view. More rows are requested when the first one is nearer than this. */
const START_WITHIN = 0.4;
/** In pixels. Rows are drawn this far beyond the view, ahead of a fast finger. */
const AHEAD = 500;
const GUESSED_ROW = 56;
/** So many rows are drawn first. Once their heights are known, others fill the view, still before the first frame. */
const FIRST_ROWS = 10;
/** By what part the height of the list may be wrong while nobody scrolls. */
const HEIGHT_OFF = 0.05;
/**
 * In pixels. Nearer than this to its start, a list that turns out higher than guessed has to grow at once, even during
 * a scroll.
 */
const ROOM_ABOVE = 2500;

/** The end lies at 0, or up to one pixel beyond if heights have fractions, as they do on most phones. */
const positionOf = (view: HTMLElement): number => Math.min(0, view.scrollTop);

const firstSpan = (count: number): Span => ({ from: 0, to: Math.min(count, FIRST_ROWS), below: 0 });

/**
 * Decides which rows a list that starts at its end draws, and keeps its position.
 * The browser itself keeps the distance of a reversed column from its end, so that opening, scrolling back and an open
 * keyboard need no correction. Inside the column, it counts from the start: if the height changes between two frames of
 * a scroll, the content jumps. So the list draws within frames, and its guessed height stays until it rests.
 */
export class BottomView<Row> {
  private rows: readonly Row[] = [];
  private keyOf: (row: Row) => string = String;
  private span = firstSpan(0);
  /** Undefined while the first row is drawn, since the list then has its true height. */
  private height: number | undefined;

  private readonly sizes = new RowSizes(GUESSED_ROW);
  private readonly items = new Map<string, HTMLElement>();
  private readonly observer = new ResizeObserver(() => {
    this.measure();
    requestAnimationFrame(this.draw);
  });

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
  /** Runs while somebody scrolls, and until the scroll has stood still. */
  private scrolling: ReturnType<typeof setTimeout> | undefined;
  /** While somebody scrolls away from the end, nothing that grows pulls the list back there. */
  private isLeaving = false;
  /** The rows for which more were last requested, so that this happens once for each page. */
  private askedFor: string | null = null;

  constructor(
    private readonly view: { readonly current: HTMLElement | null },
    private readonly redraw: () => void,
    private readonly onNearStart: () => void,
  ) {}

  /**
   * Whether somebody scrolls, and these rows have to wait: a scroll to the end would stop above them, and only its last
   * step tells whether somebody leaves the end. Rows with another start, such as those around the target of a jump, are
   * shown at once.
   */
  isWaiting(rows: readonly Row[]): boolean {
    return this.scrolling !== undefined && rows.at(-1) === this.rows.at(-1);
  }

  /** Takes the current rows, last row first, and returns what to draw of them. */
  take(rows: readonly Row[], keyOf: (row: Row) => string) {
    if (rows !== this.rows) {
      const before = this.rows;
      this.rows = rows;
      this.keyOf = keyOf;
      // Not only a scroll may have brought the end into view, but also the keyboard, a deleted message or a jump.
      this.atEnd ||= rows[0] !== before[0] && this.target === null && this.isNearEnd();
      this.moveTo(this.atEnd ? this.spanAtEnd(before) : this.spanAfter(before));
    }
    const { from, to, below } = this.span;
    return { drawn: rows.slice(from, to).reverse(), below, height: this.height };
  }

  /** Called when the list has been mounted. Returns the function to call when it is unmounted. */
  watch = (): (() => void) => {
    const view = this.view.current!;
    this.observer.observe(view);
    // Captured, so that it comes before all others.
    window.addEventListener('scroll', this.onScroll, true);
    return () => {
      this.observer.unobserve(view);
      window.removeEventListener('scroll', this.onScroll, true);
    };
  };

  mount = (item: HTMLElement, key: string): (() => void) => {
    this.items.set(key, item);
    this.observer.observe(item);
    return () => {
      this.observer.unobserve(item);
      if (this.items.get(key) === item) this.items.delete(key);
    };
  };

  private readonly onScroll = (event: Event): void => {
    const view = this.view.current;
    if (!view || event.target !== view) return;
    // Nobody else hears of the list's own corrections: they would end the press of a finger that rests on a row.
    if (positionOf(view) === this.anchoredAt) event.stopPropagation();
    this.isMoving = true;
    this.settle();
    this.draw();
  };

  onScrollEnd = (): void => {
    this.isMoving = false;
    this.draw();
  };

  /** Called after each drawing, before it is seen. Rows that are missing out of view can wait for the next frame. */
  arrange = (): void => {
    // A target that isn't drawn now has gone from the list.
    if (this.target !== null && !this.items.has(this.target)) this.target = null;
    if (!this.measure()) return;
    const { from, to } = this.spanInView(0);
    if ((from < this.span.from || to > this.span.to) && this.fill()) this.redraw();
  };

  /** Goes to the target if it is drawn. Otherwise, moves what the person is reading back to where it was. */
  private settle(): void {
    const view = this.view.current;
    if (!view) return;
    if (view.clientHeight > 0 && view.clientWidth !== this.width) this.turn(view);
    const target = this.target === null ? undefined : this.items.get(this.target);
    if (target) {
      this.target = null;
      view.scrollTop += this.topOf(target) - (view.clientHeight - target.offsetHeight) / 2;
      this.note();
      return;
    }
    // The event of a scroll may still be on its way. At its start, a view that grows scrolls by itself. The start may lie
    // a fraction of a pixel further up than these heights tell, as they are rounded.
    const start = Math.min(view.clientHeight - view.scrollHeight, positionOf(view));
    const since = positionOf(view) - Math.max(this.anchoredAt, start);
    const { anchor } = this;
    const item = anchor && this.items.get(anchor.key);
    const wanted = anchor ? anchor.top - since : 0;
    // Without an anchor, everything may have moved.
    const moved = () => (item ? this.topOf(item) - wanted : Number.POSITIVE_INFINITY);
    if (Math.abs(moved()) >= 1) {
      // Near its end, the list follows any change from the middle of the view down.
      if (this.atEnd && since === 0 && !this.isLeaving) view.scrollTop = 0;
      // A relative step doesn't interrupt a scroll in progress.
      else if (item) view.scrollBy({ top: moved(), behavior: 'instant' });
    }
    if (since !== 0) {
      this.isLeaving = since < 0;
      clearTimeout(this.scrolling);
      this.scrolling = setTimeout(this.endScroll, PAUSE_MS);
    }
    const isThere = Math.abs(moved()) < 1;
    if (since === 0 && item && (isThere || !this.atEnd)) {
      // Browsers scroll by whole pixels. If the anchor took over the remainder, it would add up with each new row.
      this.anchor = { ...anchor, top: isThere ? wanted : this.topOf(item) };
      this.anchoredAt = positionOf(view);
      // Who has just left the end may now be far above it.
      this.atEnd &&= this.isNearEnd();
    } else {
      this.note();
    }
    this.askNearStart(view);
  }

  /** Not during a press, which has to meet what it was meant for. */
  private readonly endScroll = (): void => {
    if (isPressing()) {
      this.scrolling = setTimeout(this.endScroll, PAUSE_MS);
      return;
    }
    this.scrolling = undefined;
    this.isLeaving = false;
    this.redraw();
  };

  /** Goes there at once: rows that were drawn on a smooth way would change its length. */
  scrollToKey(key: string): boolean {
    const index = this.rows.findIndex((row) => this.keyOf(row) === key);
    if (index < 0) return false;
    this.target = key;
    this.atEnd = false;
    if (!this.items.has(key)) {
      const below = this.heightOf(0, index);
      this.moveTo(this.spanAround(below - AHEAD, below + AHEAD, { from: index, to: index + 1, below }));
    }
    this.redraw();
    return true;
  }

  isAtEnd(): boolean {
    return this.atEnd;
  }

  scrollToEnd(): void {
    this.atEnd = true;
    this.anchor = null;
    // Near the end, its rows are drawn already.
    if (this.span.from > 0) {
      this.moveTo(firstSpan(this.rows.length));
      this.redraw();
    }
    if (this.view.current) this.view.current.scrollTop = 0;
  }

  private isNearEnd(): boolean {
    return this.anchoredAt >= -FOLLOW_WITHIN;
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

  private moveTo(span: Span): void {
    this.span = span;
    this.height = this.likelyHeight();
  }

  private likelyHeight(): number | undefined {
    const { from, to, below } = this.span;
    if (to === this.rows.length) return undefined;
    return below + this.heightOf(from, to) + (this.rows.length - to) * this.sizes.average;
  }

  private spanAround = (low: number, high: number, last: Span): Span =>
    spanBetween(low, high, last, this.rows.length, this.sizeAt);

  private spanInView(ahead: number): Span {
    const { scrollTop, clientHeight } = this.view.current!;
    return this.spanAround(-scrollTop - ahead, clientHeight - scrollTop + ahead, this.span);
  }

  /** The rows to draw at the end of the list: those drawn before, with the new ones below them. */
  private spanAtEnd(before: readonly Row[]): Span {
    const { from, to } = this.spanAfter(before);
    // After this many new ones, however low, those drawn before are out of view.
    return from > 4 * FIRST_ROWS ? firstSpan(this.rows.length) : { from: 0, to, below: 0 };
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

  /** Keeps the place, and takes the heights of the drawn rows. Returns false while the list is hidden, and has none. */
  private measure(): boolean {
    if (!this.view.current?.clientHeight) return false;
    // Needs the sizes from before, if the width has changed.
    this.settle();
    for (const [key, item] of this.items) this.sizes.set(key, item.getBoundingClientRect().height);
    return true;
  }

  /** Draws at once: by the next frame, a fast finger has reached the end of the drawn rows. */
  private readonly draw = (): void => {
    if (this.fill()) flushSync(this.redraw);
  };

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
    // The rows around a target are still to be drawn.
    if (!view?.clientHeight || this.target !== null) return false;
    const { span, height } = this;
    const top = view.clientHeight - view.scrollTop;
    this.span = this.spanInView(AHEAD);
    const likely = this.likelyHeight();
    const isWrong =
      height === undefined ||
      likely === undefined ||
      (likely > height && height - top < ROOM_ABOVE) ||
      (!this.isMoving && Math.abs(likely - height) > height * HEIGHT_OFF);
    if (isWrong) this.height = likely;
    return this.span !== span || this.height !== height;
  }

  /** Notes what the person is reading, and whether that is the end. */
  private note(): void {
    const view = this.view.current;
    if (!view) return;
    this.anchoredAt = positionOf(view);
    this.atEnd = this.isNearEnd();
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
