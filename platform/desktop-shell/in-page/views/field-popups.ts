import type { Box, FieldChoice, FieldPopup, ListEntry, Suggestion } from '../../views/view-calls.ts';
import { draw } from '../draw.ts';

/**
 * Shows the pop-ups of a view's form fields in the app's page. An invisible twin of the field lies over its picture and
 * opens the browser's own list or picker. Suggestions are drawn here, as the user goes on typing in the view meanwhile.
 */
export class FieldPopups {
  readonly element = draw('div', { className: 'field' });
  private suggestions: HTMLElement[] = [];
  private current = -1;

  constructor(private readonly onChoice: (choice: FieldChoice) => void) {}

  show(popup: FieldPopup, { x, y, width, height }: Box): void {
    this.close();
    Object.assign(this.element.style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` });
    if (popup.kind === 'suggestions') {
      if (popup.suggestions.length > 0) this.suggest(popup.suggestions);
      return;
    }
    const twin = popup.kind === 'list' ? drawList(popup.entries, popup.selectedIndex) : drawPicker(popup);
    twin.tabIndex = -1;
    if (twin.type === 'color') twin.oninput = () => this.onChoice({ value: twin.value, final: false });
    twin.onchange = () => this.onChoice({ value: twin.value, final: true });
    this.element.append(twin);
    // Forces a layout, without which the date picker opens in the window's corner.
    twin.getBoundingClientRect();
    // Without a recent user action the browser refuses this, and the page has then opened its field itself.
    if (navigator.userActivation.isActive) twin.showPicker();
  }

  close(): void {
    this.element.replaceChildren();
    this.suggestions = [];
    this.current = -1;
  }

  /** True when the key was meant for the suggestions. */
  takeKey(key: string): boolean {
    const { length } = this.suggestions;
    if (length === 0) return false;
    const chosen = this.suggestions[this.current];
    if (key === 'ArrowDown') this.mark((this.current + 1) % length);
    else if (key === 'ArrowUp') this.mark((Math.max(this.current, 0) + length - 1) % length);
    else if (key === 'Enter' && chosen) chosen.click();
    else if (key === 'Escape') this.close();
    else {
      if (key === 'Enter' || key === 'Tab') this.close();
      return false;
    }
    return true;
  }

  closeSuggestions(): void {
    if (this.suggestions.length > 0) this.close();
  }

  private suggest(suggestions: Suggestion[]): void {
    this.suggestions = suggestions.map(({ value, label }) => {
      const onclick = () => {
        this.close();
        this.onChoice({ value, final: true });
      };
      return draw(
        'div',
        { role: 'option', onclick },
        value,
        label !== '' && label !== value && draw('small', {}, label),
      );
    });
    // The keyboard stays with the view.
    const onmousedown = (event: Event) => event.preventDefault();
    const list = draw('div', { role: 'listbox', popover: 'manual', onmousedown }, ...this.suggestions);
    this.element.append(list);
    list.showPopover();
  }

  private mark(index: number): void {
    this.current = index;
    for (const [place, option] of this.suggestions.entries()) option.ariaSelected = String(place === index);
    this.suggestions[index]?.scrollIntoView({ block: 'nearest' });
  }
}

function drawList(entries: ListEntry[], selectedIndex: number): HTMLSelectElement {
  const list = draw('select');
  for (const [index, { label, group, disabled, hidden }] of entries.entries()) {
    const last = list.lastElementChild;
    const continues = last instanceof HTMLOptGroupElement && last.label === group;
    const parent = group === '' ? list : continues ? last : list.appendChild(draw('optgroup', { label: group }));
    parent.append(draw('option', { value: String(index), disabled, hidden }, label));
  }
  list.selectedIndex = selectedIndex;
  return list;
}

function drawPicker({ type, value, min, max, step }: FieldPopup & { kind: 'picker' }): HTMLInputElement {
  return draw('input', { type, min, max, step, value });
}
