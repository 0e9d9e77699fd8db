// The only scripts that the agent's tools run in a page. Each is called on the referenced element, with values as
// arguments.

/**
 * Takes the centre of the element's box and gives `{x, y, obstacle}`: the point to click, and why a click there would
 * miss. Only a fixed layer (a dialog, a banner, a bar) counts as a cover: other elements are often the control's parts.
 */
export const AIM = `function (x, y) {
  const linesOf = (node) => [...node.getClientRects()].filter((line) => line.width && line.height && line.right > 0);
  // A styled checkbox or radio button may have no visible box. It is clicked through its label.
  const target = [this, ...(this.labels ?? [])].find((node) => linesOf(node).length > 0);
  if (!target) return { x, y, obstacle: 'has no visible box' };
  const [first, second] = linesOf(target);
  // The centre of a link that is split over two lines may be outside the link.
  if (second || target !== this) [x, y] = [first.x + first.width / 2, first.y + first.height / 2];
  const hit = target.getRootNode().elementFromPoint(x, y);
  if (!hit) return { x, y, obstacle: 'has no visible box' };

  const ancestry = (node) =>
    node ? [node, ...ancestry(node.assignedSlot ?? node.parentElement ?? node.parentNode?.host)] : [];
  const [own, others] = [ancestry(target), ancestry(hit)];
  const isLayer = (node) => !own.includes(node) && ['fixed', 'sticky'].includes(getComputedStyle(node).position);
  const cover = others.includes(target) ? null : others.find(isLayer);
  return { x, y, obstacle: cover && 'is covered by ' + [cover.localName, ...cover.classList].join('.').slice(0, 80) };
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

/**
 * Focuses the element and selects its content. Gives how it takes text: "insert", "keys" for a part of a date or time,
 * or null when the text would be lost or land in the field that had the focus before.
 */
export const FOCUS_AND_SELECT = `function (clear) {
  const focusIn = (root) => (root.activeElement?.shadowRoot && focusIn(root.activeElement.shadowRoot)) || root.activeElement;
  const before = focusIn(document);
  this.focus();
  const field = this.matches(':focus') ? this : focusIn(document);
  if (!field || (field === before && !this.contains(field))) return null;
  if (!field.matches(':read-write') && !field.editContext) return field.role === 'spinbutton' ? 'keys' : null;
  if (clear && 'value' in field) {
    // Call the prototype's setter: frameworks replace the element's own setter to recognise the user's changes.
    Reflect.set(Object.getPrototypeOf(field), 'value', '', field);
    field.dispatchEvent(new Event('input', { bubbles: true }));
  }
  if (typeof field.select === 'function') field.select();
  else if (clear) getSelection().selectAllChildren(field);
  return 'insert';
}`;
