// The only scripts that the agent's tools run in a page. Each is called on the referenced element, with values as
// arguments.

/**
 * Takes the centre of the element's box and gives `{x, y, obstacle}`: the point to click, and why a click there would
 * miss. Not everything that lies over an element covers it: a control may be drawn by another element than the one that
 * has its role, and a field may lie under its placeholder. Such parts share a box that holds no other control.
 */
export const AIM = `function (x, y) {
  const controls =
    'a[href], button, input, select, textarea, summary, [contenteditable], [tabindex]:not([tabindex="-1"])';
  const root = this.getRootNode();
  const ancestry = (node) =>
    node ? [node, ...ancestry(node.assignedSlot ?? node.parentElement ?? node.parentNode?.host)] : [];
  const linesOf = (node) => [...node.getClientRects()].filter((line) => line.width && line.height && line.right > 0);
  const pointIn = (line, part) => ({ x: line.x + line.width * part, y: line.y + line.height / 2 });
  const isSeen = (node) => node.checkVisibility({ opacityProperty: true, visibilityProperty: true });

  const [first, second] = linesOf(this);
  // The centre of a link that is split over two lines may be outside the link.
  const centre = second ? pointIn(first, 0.5) : { x, y };
  const labels = [...(this.labels ?? [])];
  const onLabels = labels
    .flatMap((label) => linesOf(label).slice(0, 1))
    .flatMap((line) => [pointIn(line, 0.5), pointIn(line, 0.05)]);
  // An open folder of a tree contains its entries. Its own line is the first one, with the name behind its icons.
  const inFirstLine = first ? [0.5, 0.95, 0.05].map((part) => ({ ...pointIn(first, part), y: first.y + 10 })) : [];
  const isReachedAt = (point) => {
    const path = ancestry(root.elementFromPoint(point.x, point.y));
    const end = path.findIndex((node) => node === this || labels.includes(node));
    // A control inside the element or its label does something else, and so does the drawn part of a tick box.
    const others = controls + ', label, [role=treeitem], [role=menuitem]';
    return end >= 0 && !path.slice(0, end).some((node) => node.matches(others));
  };
  const free = [centre, ...onLabels, ...inFirstLine].find(isReachedAt);
  if (free) return free;

  const point = first ? centre : (onLabels[0] ?? centre);
  const hit = root.elementFromPoint(point.x, point.y);
  if (!hit) return { ...point, obstacle: 'has no visible box' };
  const own = ancestry(this);
  if (ancestry(hit).includes(this)) return point;
  const distanceOf = (node) => own.indexOf(ancestry(node).find((each) => own.includes(each)));
  const shared = own[distanceOf(hit)];
  const isPartOfControl =
    // Lists for screen readers are often kept in a box without a size.
    (first || own.slice(1, distanceOf(hit)).every((node) => linesOf(node).length > 0)) &&
    [...shared.querySelectorAll(controls)].every(
      (node) =>
        [this, hit].some((each) => each.contains(node) || node.contains(each)) ||
        linesOf(node).length === 0 ||
        !isSeen(node),
    );
  if (hit === shared) return { ...point, obstacle: first || isPartOfControl ? undefined : 'has no visible box' };

  const foreign = ancestry(hit).slice(0, ancestry(hit).indexOf(shared));
  const placed = (...positions) => foreign.find((node) => positions.includes(getComputedStyle(node).position));
  const layer = placed('fixed', 'sticky');
  const isUnderHit = root
    .elementsFromPoint(point.x, point.y)
    .some((node) => isSeen(node) && distanceOf(node) < distanceOf(hit));
  const isPlaceholder = this.matches(':read-write') && isPartOfControl && shared.clientHeight < 2 * this.offsetHeight;
  const leadsToTheSame = this.href && this.href === hit.closest('a')?.href;
  if (!layer && (isUnderHit ? isPlaceholder || leadsToTheSame : isPartOfControl)) return point;
  if (!layer && !isUnderHit && !first) return { ...point, obstacle: 'has no visible box' };
  const cover = layer ?? placed('absolute') ?? hit;
  return { ...point, obstacle: 'is covered by ' + [cover.localName, ...cover.classList].join('.').slice(0, 80) };
}`;

export const SCROLL_TO_MIDDLE = `function () {
  this.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
}`;

/**
 * Chooses an option of a drop-down list, whose pop-up is no part of the page and takes no clicks. Gives the centre of
 * the list, "disabled", or null for any other element.
 */
export const CHOOSE_OPTION = `function () {
  const list = this.localName === 'option' && this.isConnected && this.closest('select');
  if (!list || list.multiple || list.size > 1) return null;
  if (this.matches(':disabled') || list.matches(':disabled')) return 'disabled';
  // Losing the focus closes a pop-up that a click on the list has opened.
  if (list.matches(':focus')) list.blur();
  list.focus();
  if (!this.selected) {
    this.selected = true;
    for (const type of ['input', 'change']) list.dispatchEvent(new Event(type, { bubbles: true }));
  }
  const box = list.getBoundingClientRect();
  return { x: box.x + box.width / 2, y: box.y + box.height / 2 };
}`;

/** Gives null for an element that takes no files. */
export const FILE_FIELD = `function () {
  return this.localName === 'input' && this.type === 'file'
    ? { disabled: this.matches(':disabled'), multiple: this.multiple }
    : null;
}`;

/** Looks for the focused element also in shadow trees and in the site's own frames. */
const FOCUS_IN = `const focusIn = ({ activeElement }) => {
    const inner = activeElement?.shadowRoot ?? activeElement?.contentDocument;
    return (inner && focusIn(inner)) || activeElement;
  };`;

/**
 * Focuses the element and selects its content. Gives how it takes text: "insert", "keys" for a part of a date or time,
 * "value" for a whole one, "editor" where the page itself has to select what it shows, or null when the text would be
 * lost or land in the field that had the focus before.
 */
export const FOCUS_AND_SELECT = `function (clear) {
  ${FOCUS_IN}
  // The engine gives the keys to the frame whose text has the focus.
  const text = this.localName === 'iframe' && this.contentDocument?.body;
  if (text) {
    this.focus();
    text.focus();
    return text.matches(':read-write') ? 'editor' : null;
  }
  const before = focusIn(document);
  this.focus();
  const field = this.matches(':focus') ? this : focusIn(document);
  if (!field || (field === before && !this.contains(field))) return null;
  if (!field.matches(':read-write') && !field.editContext) return field.role === 'spinbutton' ? 'keys' : null;
  if (['date', 'time', 'datetime-local', 'month', 'week'].includes(field.type)) return 'value';
  // Many editors read the keys from a text area that nobody sees, and keep the text elsewhere. In others, the document
  // holds only the lines in view.
  const { x, y, width, height } = field.getBoundingClientRect();
  const isSeen =
    Math.min(width, height) > 10 &&
    field.checkVisibility({ opacityProperty: true }) &&
    field.getRootNode().elementsFromPoint(x + width / 2, y + height / 2).includes(field);
  // List items and the elements of some editors have a value too.
  if (!field.matches('input, textarea') || (field.localName === 'textarea' && !isSeen)) return 'editor';
  if (clear) {
    // Call the prototype's setter: frameworks replace the element's own setter to recognise the user's changes.
    Reflect.set(Object.getPrototypeOf(field), 'value', '', field);
    field.dispatchEvent(new Event('input', { bubbles: true }));
  }
  field.select?.();
  return 'insert';
}`;

/**
 * Gives the focused date or time field a value, which the engine would not insert as text. Gives null, or an example when
 * the field does not take the value and keeps its own.
 */
export const SET_DATE = `function (text) {
  ${FOCUS_IN}
  const field = focusIn(document);
  const before = field.value;
  // As above, past the setters of frameworks.
  const set = (value) => Reflect.set(Object.getPrototypeOf(field), 'value', value, field);
  set(text);
  if (text !== '' && field.value === '') {
    set(before);
    const examples = { date: '2026-03-07', time: '14:30', month: '2026-03', week: '2026-W10' };
    return examples[field.type] ?? '2026-03-07T14:30';
  }
  for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }));
  return null;
}`;

export const HAS_SELECTED_TEXT = `function () {
  ${FOCUS_IN}
  return String(focusIn(document).getRootNode().getSelection()).trim() !== '';
}`;

/**
 * Pastes a text into the focused editor: code editors would indent and complete what is typed, and some others lose the
 * line breaks in it. Gives false when nothing was pasted, as for a single line outside code editors.
 */
export const PASTE = `function (text) {
  ${FOCUS_IN}
  const field = focusIn(document);
  const isCodeEditor = field.localName === 'textarea' || field.editContext;
  if (!isCodeEditor && !text.includes('\\n')) return false;
  const dataTransfer = new DataTransfer();
  dataTransfer.setData('text/plain', text);
  const options = { bubbles: true, cancelable: true, composed: true };
  const paste = new ClipboardEvent('paste', { clipboardData: dataTransfer, ...options });
  if (!field.dispatchEvent(paste)) return true;
  // The rest is the browser's part. It can't wait: some editors now have the focus in an element of their own, from which
  // they take the text when this script has ended.
  const target = focusIn(document);
  const input = new InputEvent('beforeinput', { inputType: 'insertFromPaste', dataTransfer, ...options });
  return !target.dispatchEvent(input) || target.ownerDocument.execCommand('insertText', false, text);
}`;

/**
 * Called without an element. Gives the point over which the mouse wheel moves the most of the page: many pages scroll
 * only a part of themselves. Takes the point where the agent has left the mouse, if something scrolls there.
 */
export const WHEEL_POINT = `function (deltaX, deltaY, mouse) {
  const root = document.scrollingElement ?? document.documentElement;
  const hitAt = (scope, { x, y }) => {
    const hit = scope.elementFromPoint(x, y);
    return (hit?.shadowRoot && hit.getRootNode() === scope && hitAt(hit.shadowRoot, { x, y })) || hit;
  };
  const hasRoom = (delta, position, hidden, isReversed) => {
    // A reversed list begins at its end, and counts backwards from there.
    const passed = isReversed ? position + hidden : position;
    return hidden > 1 && (delta > 0 ? passed < hidden - 1 : delta < 0 && passed > 0);
  };
  const overflowsOf = (node, axis) =>
    (node === root ? [root, document.body] : [node]).map((each) => each && getComputedStyle(each)['overflow' + axis]);
  const takesWheel = (node, axis) =>
    overflowsOf(node, axis).every((overflow) =>
      node === root ? !['hidden', 'clip'].includes(overflow) : ['auto', 'scroll'].includes(overflow),
    );
  const scrolls = (node) => {
    const { flexDirection, direction } = getComputedStyle(node);
    const down = node.scrollHeight - node.clientHeight;
    const across = node.scrollWidth - node.clientWidth;
    return (
      (takesWheel(node, 'Y') && hasRoom(deltaY, node.scrollTop, down, flexDirection === 'column-reverse')) ||
      (takesWheel(node, 'X') && hasRoom(deltaX, node.scrollLeft, across, direction === 'rtl'))
    );
  };
  const scrollerAt = (point) => {
    let node = hitAt(document, point);
    while (node && !scrolls(node)) node = node.assignedSlot ?? node.parentElement ?? node.getRootNode().host;
    return node;
  };
  const sizeOf = (node) => (node === root ? Infinity : node ? node.clientWidth * node.clientHeight : 0);
  if (mouse && scrollerAt(mouse)) return mouse;
  const parts = [0.5, 0.25, 0.75, 0.1, 0.9];
  const points = parts.flatMap((down) => parts.map((across) => ({ x: innerWidth * across, y: innerHeight * down })));
  const sizes = [{ x: 1, y: 1 }, ...points].map((point) => ({ point, size: sizeOf(scrollerAt(point)) }));
  const best = sizes.reduce((best, each) => (each.size > best.size ? each : best));
  return best.size > 0 ? best.point : points[0];
}`;
