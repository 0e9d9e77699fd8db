import { isScrollingIntoView } from '../model/scroll-into-view.ts';

/** The lines above may be covered by the bar of the current prompt. */
const READING_LINE_PX = 48;
/** How far down in the window the text is that stays in place when the text at the reading line disappears. */
const SECOND_LINE_SHARE = 0.75;
/** So many characters include a visible one. */
const PROBE_LENGTH = 20;
/** Up to this distance from its end, a list counts as scrolled to the end when it gets another width. */
const AT_END_PX = 80;

interface Point {
  node: Node;
  offset: number;
}

/**
 * Keeps the text that the reader sees in its place while the list changes its size, and while rows are added above. The
 * browser does so only within narrow limits: not at the top of the list, nor when widths or paddings change.
 *
 * It remembers a character, because an answer is one element and may fill many windows.
 */
export class ReaderPlace {
  private point: Point | undefined;
  private secondPoint: Point | undefined;
  /** From the list's top edge, as it is now. */
  private top = 0;
  private secondTop = 0;
  private distanceToEnd = 0;
  private width = 0;
  private height = 0;
  private position = 0;
  private contentHeight = 0;
  private restored = Number.NaN;
  /** As it was after the last scrolling. A list that gets its old height back also shows the same text again. */
  private chosen = { top: 0, height: 0 };

  constructor(private readonly list: HTMLElement) {}

  /** Whether the list stands where `restore` has scrolled it, so that the scroll event is not the user's. */
  get isRestored(): boolean {
    return this.list.scrollTop === this.restored;
  }

  /**
   * Whether the list has a new size that `restore` has not seen yet. A scroll event before that may come from the
   * browser, which has moved the list because of rows that were added above.
   */
  get isResized(): boolean {
    return this.list.clientWidth !== this.width || this.list.clientHeight !== this.height;
  }

  /** Whether the content has a new height that `restore` and `remember` have not seen yet. */
  get hasNewContent(): boolean {
    return this.list.scrollHeight !== this.contentHeight;
  }

  /** Whether content has gone, and the browser has moved the list because its old position no longer exists. */
  get isCutShort(): boolean {
    const { scrollTop, scrollHeight, clientHeight } = this.list;
    return (
      scrollTop < this.position && scrollHeight < this.contentHeight && scrollTop + clientHeight > scrollHeight - 1
    );
  }

  /** Call this for every scroll event that comes neither from `restore` nor before it. */
  remember(): void {
    this.restored = Number.NaN;
    this.point = this.pointAt(READING_LINE_PX) ?? this.point;
    this.secondPoint = this.pointAt(this.list.clientHeight * SECOND_LINE_SHARE);
    this.measure();
    this.chosen = { top: this.top, height: this.height };
  }

  /** Call this from a `ResizeObserver` of the list and its content, so that the reader never sees the other place. */
  restore(): void {
    const { list, chosen } = this;
    const { clientWidth, clientHeight } = list;
    // A hidden list
    if (clientHeight === 0) return;
    const hasNewWidth = clientWidth !== this.width;
    const { isResized } = this;
    const top = topOf(this.point, list);
    const isScrolled = list.scrollTop !== this.position && !this.isCutShort;
    if (top === undefined && !isResized && !isScrolled && !isScrollingIntoView(list)) {
      // The steps of a run close when it ends, and its answer stays where it is.
      list.scrollTop += (topOf(this.secondPoint, list) ?? this.secondTop) - this.secondTop;
      this.remember();
      this.restored = list.scrollTop;
      return;
    }
    if (top === undefined || isScrollingIntoView(list) || (isScrolled && !isResized)) {
      this.remember();
      return;
    }
    // What was at the end of a list that gets lower stays at its end.
    const loweredBy = Math.max(0, chosen.height - clientHeight);
    const shift =
      hasNewWidth && this.distanceToEnd < AT_END_PX
        ? list.scrollHeight - list.scrollTop - clientHeight - this.distanceToEnd
        : top - (isResized ? chosen.top - loweredBy : this.top);
    if (Math.abs(shift) >= 1) {
      list.scrollTop += shift;
      this.restored = list.scrollTop;
    }
    this.measure();
  }

  private measure(): void {
    const { list } = this;
    this.width = list.clientWidth;
    this.height = list.clientHeight;
    this.position = list.scrollTop;
    this.contentHeight = list.scrollHeight;
    this.distanceToEnd = list.scrollHeight - list.scrollTop - list.clientHeight;
    this.top = topOf(this.point, list) ?? 0;
    this.secondTop = topOf(this.secondPoint, list) ?? 0;
  }

  private pointAt(distance: number): Point | undefined {
    const { left, top, width } = this.list.getBoundingClientRect();
    const caret = document.caretPositionFromPoint(left + width / 2, top + distance * this.list.currentCSSZoom);
    if (!caret || !this.list.contains(caret.offsetNode)) return undefined;
    return { node: caret.offsetNode, offset: caret.offset };
  }
}

/** In the list's own pixels, in which it scrolls. Undefined when the text is no longer there. */
function topOf(point: Point | undefined, list: Element): number | undefined {
  if (!point?.node.isConnected) return undefined;
  const { node, offset } = point;
  const range = document.createRange();
  const length = node instanceof Text ? node.length : node.childNodes.length;
  const start = Math.max(0, Math.min(offset, length - 1));
  range.setStart(node, start);
  range.setEnd(node, Math.min(length, start + (node instanceof Text ? PROBE_LENGTH : 1)));
  const [line] = range.getClientRects();
  return line && (line.top - list.getBoundingClientRect().top) / list.currentCSSZoom;
}
