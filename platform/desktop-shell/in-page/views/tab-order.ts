/** Moves the keyboard focus as Tab does, from an element to its neighbour in the document. */
export function focusNeighbour(from: HTMLElement, direction: 'forward' | 'backward'): void {
  const all = [...document.querySelectorAll('*')].filter((element) => element instanceof HTMLElement);
  if (direction === 'backward') all.reverse();
  const place = all.indexOf(from);
  const before = document.activeElement;
  for (const element of [...all.slice(place + 1), ...all.slice(0, place)]) {
    if (element.tabIndex < 0 && element.contentEditable !== 'true') continue;
    // What is hidden, disabled or inert does not take the focus.
    element.focus({ focusVisible: true });
    if (document.activeElement !== before) return;
  }
}
