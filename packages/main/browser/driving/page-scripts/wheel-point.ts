interface Point {
  x: number;
  y: number;
}

/** Which part of the viewport's width and height the tried points have. */
const PARTS = [0.5, 0.25, 0.75, 0.1, 0.9];

/**
 * Gives the point over which the mouse wheel moves the most of the page: many pages scroll only a part of themselves.
 * Takes the point where the agent has left the mouse, if something scrolls there.
 */
export function wheelPoint(deltaX: number, deltaY: number, mouse: Point | null): Point {
  const sizeAt = (point: Point) => {
    let node = hitAt(document, point);
    while (node && !scrolls(node, deltaX, deltaY)) {
      node = node.assignedSlot ?? node.parentElement ?? (node.getRootNode() as Partial<ShadowRoot>).host ?? null;
    }
    if (node === scrollRoot()) return Number.POSITIVE_INFINITY;
    return node ? node.clientWidth * node.clientHeight : 0;
  };
  if (mouse && sizeAt(mouse) > 0) return mouse;
  const centre = { x: innerWidth / 2, y: innerHeight / 2 };
  let best = { point: centre, size: 0 };
  const points = PARTS.flatMap((down) => PARTS.map((across) => ({ x: innerWidth * across, y: innerHeight * down })));
  for (const point of [{ x: 1, y: 1 }, ...points]) {
    const size = sizeAt(point);
    if (size > best.size) best = { point, size };
  }
  return best.point;
}

function scrollRoot(): Element {
  return document.scrollingElement ?? document.documentElement;
}

function hitAt(scope: Document | ShadowRoot, point: Point): Element | null {
  const hit = scope.elementFromPoint(point.x, point.y);
  return (hit?.shadowRoot && hit.getRootNode() === scope && hitAt(hit.shadowRoot, point)) || hit;
}

function scrolls(node: Element, deltaX: number, deltaY: number): boolean {
  const { flexDirection, direction } = getComputedStyle(node);
  const down = node.scrollHeight - node.clientHeight;
  const across = node.scrollWidth - node.clientWidth;
  return (
    (takesWheel(node, 'overflowY') && hasRoom(deltaY, node.scrollTop, down, flexDirection === 'column-reverse')) ||
    (takesWheel(node, 'overflowX') && hasRoom(deltaX, node.scrollLeft, across, direction === 'rtl'))
  );
}

/** What the page's root and its body say about scrolling is about the page. */
function takesWheel(node: Element, axis: 'overflowX' | 'overflowY'): boolean {
  if (node !== scrollRoot()) return /^(auto|scroll)$/.test(getComputedStyle(node)[axis]);
  return [node, document.body].every((each) => !each || !/^(hidden|clip)$/.test(getComputedStyle(each)[axis]));
}

function hasRoom(delta: number, position: number, hidden: number, isReversed: boolean): boolean {
  // A reversed list begins at its end, and counts backwards from there.
  const passed = isReversed ? position + hidden : position;
  return hidden > 1 && (delta > 0 ? passed < hidden - 1 : delta < 0 && passed > 0);
}
