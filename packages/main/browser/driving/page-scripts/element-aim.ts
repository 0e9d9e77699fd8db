/* Where the mouse reaches the element that the agent wants to press. */

interface Point {
  x: number;
  y: number;
}

const NO_BOX = 'has no visible box';
const CONTROLS =
  'a[href], button, input, select, textarea, summary, [contenteditable], [tabindex]:not([tabindex="-1"])';
/** A control inside the element or its label does something else, and so does the drawn part of a tick box. */
const OTHER_TARGETS = `${CONTROLS}, label, [role=treeitem], [role=menuitem]`;

/** Takes the centre of the element's box. Gives the point to press, and why a press there would miss. */
export function aim(element: HTMLElement, x: number, y: number): Point & { obstacle?: string } {
  const points = pointsToTry(element, { x, y });
  const free = points.find((point) => isReachedAt(element, point));
  if (free) return free;
  const [centre = { x, y }, onLabel = centre] = points;
  const point = linesOf(element).length > 0 ? centre : onLabel;
  return { ...point, obstacle: obstacleAt(element, point) };
}

export function scrollToMiddle(element: HTMLElement): void {
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
}

/** The centre, then the labels, and then the beginning of the element. */
function pointsToTry(element: HTMLElement, centre: Point): Point[] {
  const [first, second] = linesOf(element);
  const onLabels = labelsOf(element)
    .flatMap((label) => linesOf(label).slice(0, 1))
    .flatMap((line) => [pointIn(line, 0.5), pointIn(line, 0.05)]);
  if (!first) return [centre, ...onLabels];
  // An open folder of a tree contains its entries. Its own line is the first one, with the name behind its icons.
  const inFirstLine = [0.5, 0.95, 0.05].map((part) => ({ ...pointIn(first, part), y: first.y + 10 }));
  // The centre of a link that is split over two lines may be outside the link.
  return [second ? pointIn(first, 0.5) : centre, ...onLabels, ...inFirstLine];
}

function isReachedAt(element: HTMLElement, { x, y }: Point): boolean {
  const path = ancestryOf(rootOf(element).elementFromPoint(x, y));
  const labels = labelsOf(element);
  const end = path.findIndex((node) => node === element || labels.includes(node));
  return end >= 0 && !path.slice(0, end).some((node) => node.matches(OTHER_TARGETS));
}

/**
 * Why a press at this point would miss the element. Not everything that lies over an element covers it: a control may be
 * drawn by another element than the one that has its role, and a field may lie under its placeholder. Such parts share a
 * box that holds no other control.
 */
function obstacleAt(element: HTMLElement, { x, y }: Point): string | undefined {
  const hit = rootOf(element).elementFromPoint(x, y);
  if (!hit) return NO_BOX;
  const above = ancestryOf(hit);
  if (above.includes(element)) return undefined;
  const own = ancestryOf(element);
  /** To the nearest ancestor that the element shares with the node. */
  const distanceTo = (node: Element) => {
    const path = ancestryOf(node);
    return own.findIndex((each) => path.includes(each));
  };
  const distance = distanceTo(hit);
  const shared = own[distance];
  if (!shared) return undefined;
  const hasBox = linesOf(element).length > 0;
  const isPartOfControl =
    // Lists for screen readers are often kept in a box without a size.
    (hasBox || own.slice(1, distance).every((node) => linesOf(node).length > 0)) &&
    [...shared.querySelectorAll(CONTROLS)].every(
      (node) =>
        [element, hit].some((each) => each.contains(node) || node.contains(each)) ||
        linesOf(node).length === 0 ||
        !isSeen(node),
    );
  if (hit === shared) return hasBox || isPartOfControl ? undefined : NO_BOX;

  const foreign = above.slice(0, above.indexOf(shared));
  const placed = (...positions: string[]) =>
    foreign.find((node) => positions.includes(getComputedStyle(node).position));
  const layer = placed('fixed', 'sticky');
  if (!layer) {
    const isUnderHit = rootOf(element)
      .elementsFromPoint(x, y)
      .some((node) => isSeen(node) && distanceTo(node) < distance);
    const isPlaceholder =
      element.matches(':read-write') && isPartOfControl && shared.clientHeight < 2 * element.offsetHeight;
    if (isUnderHit ? isPlaceholder || leadsToTheSame(element, hit) : isPartOfControl) return undefined;
    if (!isUnderHit && !hasBox) return NO_BOX;
  }
  const cover = layer ?? placed('absolute') ?? hit;
  return `is covered by ${[cover.localName, ...cover.classList].join('.').slice(0, 80)}`;
}

function leadsToTheSame(element: HTMLElement, hit: Element): boolean {
  const { href } = element as Partial<HTMLAnchorElement>;
  return Boolean(href) && href === hit.closest('a')?.href;
}

/** With its ancestors, also outside its component. */
function ancestryOf(element: Element | null): Element[] {
  const path: Element[] = [];
  for (let node = element; node; ) {
    path.push(node);
    const { parentNode }: Element = node;
    node = node.assignedSlot ?? node.parentElement ?? (parentNode instanceof ShadowRoot ? parentNode.host : null);
  }
  return path;
}

function rootOf(element: Element): Document | ShadowRoot {
  // An element that has a box is in a document.
  return element.getRootNode() as Document | ShadowRoot;
}

function labelsOf(element: HTMLElement): Element[] {
  return 'labels' in element ? [...((element as HTMLInputElement).labels ?? [])] : [];
}

function linesOf(element: Element): DOMRect[] {
  return [...element.getClientRects()].filter((line) => line.width > 0 && line.height > 0 && line.right > 0);
}

function pointIn(line: DOMRect, part: number): Point {
  return { x: line.x + line.width * part, y: line.y + line.height / 2 };
}

function isSeen(element: Element): boolean {
  return element.checkVisibility({ opacityProperty: true, visibilityProperty: true });
}
