/**
 * Turns pointer and wheel events inside a diagram's wrapper into a CSS transform on that wrapper.
 * The listeners sit on the root and find the wrapper from the event's target. Scale and offset are
 * stored nowhere else: viewOf reads them back from the inline transform that show wrote, so both
 * must agree on its format.
 */
const MIN_SCALE = 0.5;
const MAX_SCALE = 4;
const SCALE_PER_WHEEL_UNIT = 0.005;

interface View {
  scale: number;
  x: number;
  y: number;
}

/** Lets the user drag, pinch and wheel-zoom the diagram cards under the root, until the returned function is called. */
export function attachDiagramPanZoom(root: HTMLElement): () => void {
  /** The latest event of each pointer that is down. */
  const pointers = new Map<number, PointerEvent>();
  /** Follows the pointers during a pan or a pinch. */
  let gesture: ((event: PointerEvent) => void) | undefined;

  function onDown(event: PointerEvent): void {
    const wrapper = wrapperOf(event);
    if (!wrapper || event.button !== 0) return;
    event.preventDefault();
    // Later events of this pointer go to the wrapper even when the pointer leaves it, so onUp can
    // find it and reset the cursor.
    wrapper.setPointerCapture(event.pointerId);
    wrapper.style.cursor = 'grabbing';
    pointers.set(event.pointerId, event);
    gesture = pointers.size === 1 ? pan(wrapper, event) : pinch(wrapper, pointers);
  }

  function onMove(event: PointerEvent): void {
    if (!pointers.has(event.pointerId)) return;
    // Stored before the gesture runs, because pinch reads the positions from the map.
    pointers.set(event.pointerId, event);
    gesture?.(event);
  }

  function onUp(event: PointerEvent): void {
    if (!pointers.delete(event.pointerId)) return;
    // After a pinch, the finger that stays down moves nothing until another one joins it.
    gesture = undefined;
    if (pointers.size === 0) wrapperOf(event)?.style.removeProperty('cursor');
  }

  function onWheel(event: WheelEvent): void {
    const wrapper = wrapperOf(event);
    if (!wrapper || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    const view = viewOf(wrapper);
    // At scale 1, a deltaY of -100 gives 1 + 0.5 = 1.5.
    show(wrapper, { ...view, scale: view.scale - event.deltaY * SCALE_PER_WHEEL_UNIT });
  }

  root.addEventListener('pointerdown', onDown);
  root.addEventListener('pointermove', onMove);
  root.addEventListener('pointerup', onUp);
  root.addEventListener('pointercancel', onUp);
  // In a passive listener preventDefault has no effect, and the browser would zoom the page as
  // well.
  root.addEventListener('wheel', onWheel, { passive: false });
  return () => {
    root.removeEventListener('pointerdown', onDown);
    root.removeEventListener('pointermove', onMove);
    root.removeEventListener('pointerup', onUp);
    root.removeEventListener('pointercancel', onUp);
    root.removeEventListener('wheel', onWheel);
  };
}

function pan(wrapper: HTMLElement, down: PointerEvent) {
  const start = viewOf(wrapper);
  const zoom = wrapper.currentCSSZoom;
  return ({ clientX, clientY }: PointerEvent) => {
    // With a CSS zoom of 2, a pointer 30 px right of where it went down adds 15 to x.
    const [x, y] = [start.x + (clientX - down.clientX) / zoom, start.y + (clientY - down.clientY) / zoom];
    // The scale is read anew, so that a wheel zoom during the drag is kept.
    show(wrapper, { ...viewOf(wrapper), x, y });
  };
}

function pinch(wrapper: HTMLElement, pointers: Map<number, PointerEvent>) {
  const start = viewOf(wrapper);
  const distance = () => {
    const [a, b] = pointers.values();
    return a && b ? Math.hypot(a.clientX - b.clientX, a.clientY - b.clientY) : 0;
  };
  const startDistance = distance();
  // Two pointers on the same spot would make the scale a division by zero, so they start no
  // gesture.
  if (startDistance === 0) return undefined;
  return () => show(wrapper, { ...start, scale: (start.scale * distance()) / startDistance });
}

function wrapperOf({ target }: Event): HTMLElement | null {
  return target instanceof Element ? target.closest('.mermaid-svg-wrapper') : null;
}

function viewOf({ style }: HTMLElement): View {
  const [, scale = 1, x = 0, y = 0] = /scale\((.+)\) translate\((.+)px, (.+)px\)/.exec(style.transform) ?? [];
  return { scale: Number(scale), x: Number(x), y: Number(y) };
}

function show({ style }: HTMLElement, { scale, x, y }: View): void {
  style.transformOrigin = 'top left';
  // viewOf later reads the limited scale, so wheel turns beyond a limit do not add up.
  style.transform = `scale(${Math.min(MAX_SCALE, Math.max(MIN_SCALE, scale))}) translate(${x}px, ${y}px)`;
}
