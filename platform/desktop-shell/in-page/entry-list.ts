/*
 * Draws the entries of a folder as a listbox and keeps track of which of them are selected. show()
 * sorts the entries and builds one row for each. Clicks, arrow keys and typed letters all end in
 * select(), which marks the rows, moves the cursor and then tells the owner through onSelect. The
 * marks live in the rows' ariaSelected attribute, and the selected getter reads them back from
 * there, so there is no second copy to keep in step.
 */
import type { FolderEntry } from '../dialogs/dialog-calls.ts';
import { draw } from './draw.ts';
import { icon } from './icons.ts';

const SIZE_UNITS = ['B', 'KB', 'MB', 'GB', 'TB'];
/** Letters typed within this time of each other are the beginning of one name. */
const TYPING_PAUSE_MS = 800;

interface EntryListOptions {
  label: string;
  emptyText: string;
  language: string;
  multiple: boolean;
  onSelect(): void;
  /** A double click, or Enter. */
  onOpen(): void;
}

/** The content of a folder, to choose from with mouse or keyboard. */
export class EntryList {
  readonly element: HTMLElement;
  private readonly dates: Intl.DateTimeFormat;
  private readonly names: Intl.Collator;
  private rows: { entry: FolderEntry; element: HTMLElement }[] = [];
  /**
   * Index of the row last selected, or -1 right after show(), when no row is.
   */
  private cursor = -1;
  /** The start of a range that is selected with Shift. */
  private anchor = 0;
  private typed = { text: '', at: 0 };

  constructor(private readonly options: EntryListOptions) {
    const { label, emptyText, language, multiple } = options;
    this.dates = new Intl.DateTimeFormat(language, { dateStyle: 'short', timeStyle: 'short' });
    // Numeric comparison puts "file2" before "file10".
    this.names = new Intl.Collator(language, { numeric: true });
    this.element = draw('div', {
      className: 'entries',
      role: 'listbox',
      ariaLabel: label,
      ariaMultiSelectable: String(multiple),
      tabIndex: 0,
      onkeydown: (event) => this.takeKey(event),
    });
    this.element.dataset.empty = emptyText;
  }

  get selected(): FolderEntry[] {
    return this.rows.filter(({ element }) => element.ariaSelected === 'true').map(({ entry }) => entry);
  }

  /**
   * Replaces all rows and forgets selection, cursor and anchor, without calling onSelect. Folders
   * come first, then names in the order of the language; toSorted leaves the caller's array as it
   * was.
   */
  show(entries: FolderEntry[]): void {
    this.cursor = -1;
    this.anchor = 0;
    this.rows = entries
      .toSorted((a, b) => Number(b.isFolder) - Number(a.isFolder) || this.names.compare(a.name, b.name))
      .map((entry, index) => ({ entry, element: this.drawRow(entry, index) }));
    this.element.replaceChildren();
    for (const { element } of this.rows) this.element.append(element);
    this.element.scrollTop = 0;
  }

  private drawRow({ name, isFolder, size, modifiedAt }: FolderEntry, index: number): HTMLElement {
    return draw(
      'div',
      {
        role: 'option',
        ariaLabel: name,
        ariaSelected: 'false',
        onclick: (event) => this.select(index, event),
        ondblclick: () => this.options.onOpen(),
      },
      icon(isFolder ? 'folder' : 'file'),
      draw('span', {}, name),
      draw('small', {}, isFolder ? '' : sizeText(size)),
      draw('small', {}, this.dates.format(modifiedAt)),
    );
  }

  private takeKey(event: KeyboardEvent): void {
    const last = this.rows.length - 1;
    // With no cursor yet, ArrowDown gives 0 and ArrowUp gives -2, which the clamp below raises to
    // 0. In an empty list every move becomes 0, and select() ignores it because there is no such
    // row.
    const moves: Record<string, number> = { ArrowUp: this.cursor - 1, ArrowDown: this.cursor + 1, Home: 0, End: last };
    const move = moves[event.key];
    if (event.key === 'Enter') this.options.onOpen();
    else if (move !== undefined) this.select(Math.max(0, Math.min(move, last)), { shiftKey: event.shiftKey });
    else if (event.key.length === 1 && !event.ctrlKey) this.select(this.findTyped(event), {});
    else return;
    event.preventDefault();
  }

  private findTyped({ key, timeStamp }: KeyboardEvent): number {
    // "r" and then "e" 300 ms later look for "re"; after a pause of 800 ms or more the "e" starts
    // a new name.
    const text = (timeStamp - this.typed.at < TYPING_PAUSE_MS ? this.typed.text : '') + key.toLowerCase();
    this.typed = { text, at: timeStamp };
    // Without a match this is -1, for which select() finds no row and leaves the selection alone.
    return this.rows.findIndex(({ entry }) => entry.name.toLowerCase().startsWith(text));
  }

  private select(index: number, { shiftKey, ctrlKey, metaKey }: Partial<MouseEvent>): void {
    const chosen = this.rows[index]?.element;
    if (!chosen) return;
    const { multiple } = this.options;
    // Shift keeps the old anchor, so the range can grow and shrink around it. Otherwise the anchor
    // is the row itself, and the range below is that one row.
    if (!(multiple && shiftKey)) this.anchor = index;
    const toggles = multiple && (ctrlKey || metaKey);
    for (const [each, { element }] of this.rows.entries()) {
      const inRange = each >= Math.min(this.anchor, index) && each <= Math.max(this.anchor, index);
      // When toggling, rows in the range flip and the others stay: Control on row 3 changes row 3
      // alone. Without toggling, the range replaces the whole selection.
      element.ariaSelected = String(toggles ? (element.ariaSelected === 'true') !== inRange : inRange);
      element.classList.toggle('cursor', each === index);
    }
    this.cursor = index;
    this.element.ariaActiveDescendantElement = chosen;
    chosen.scrollIntoView({ block: 'nearest' });
    this.options.onSelect();
  }
}

function sizeText(bytes: number): string {
  // 1536 bytes: log2 is about 10.58, so step 1 and "1.5 KB". Zero is counted as 1 here, since
  // log2(0) is -Infinity, and gives "0 B". Sizes beyond the last unit stay in TB.
  const step = Math.min(Math.floor(Math.log2(bytes || 1) / 10), SIZE_UNITS.length - 1);
  return `${(bytes / 1024 ** step).toFixed(step === 0 ? 0 : 1)} ${SIZE_UNITS[step]}`;
}
