/*
 * Lets the user move through folders and settle on files, a folder or a name to save under.
 * visit() asks the host for a folder, showFolder() stores the answer as the current listing, and
 * showEntries() filters it into the list. confirm() sends the chosen names with that listing's
 * path and acts on the verdict: enter a folder, show a problem, or ask whether to replace a file.
 * Messages pass through say(), which also withdraws a pending replace question, so any later
 * change by the user requires a new one.
 */
import type { ChooserContent, FolderEntry, FolderListing, Refusal } from '../dialogs/dialog-calls.ts';
import { DIALOG_TEXTS } from '../dialogs/dialog-texts.ts';
import { draw } from './draw.ts';
import { EntryList } from './entry-list.ts';
import type { HostLink } from './host-link.ts';
import { icon } from './icons.ts';

/** For so long, a press cannot be an answer to a question that has just appeared. It is the second of a double click. */
const NOTICE_MS = 500;

/** The dialog that opens files, chooses a folder or names a file to be saved. The host judges every choice. */
export class FileChooser {
  private readonly texts: (typeof DIALOG_TEXTS)['zh'];
  private readonly list: EntryList;
  private readonly pathField: HTMLInputElement;
  private readonly nameField: HTMLInputElement;
  private readonly newFolderField: HTMLInputElement;
  private readonly newFolderRow: HTMLElement;
  private readonly filterField: HTMLSelectElement;
  private readonly hiddenSwitch = draw('input', { type: 'checkbox', onchange: () => this.showEntries() });
  private readonly note = draw('p', { className: 'note', role: 'alert' });
  private readonly confirmButton = draw('button', { className: 'button main', onclick: () => this.confirm() });
  private readonly placeButtons: HTMLButtonElement[];
  /**
   * The folder last shown. Its path is the base for the names sent to the host, whatever the path
   * field says meanwhile.
   */
  private listing: FolderListing;
  /** When the user was asked whether to replace the file. Undefined once they have changed something since. */
  private askedAt: number | undefined;
  /**
   * Number of the newest visit, by which answers to older ones are recognised.
   */
  private lastVisit = 0;

  constructor(
    private readonly content: ChooserContent,
    private readonly link: HostLink,
  ) {
    const { language, mode, folder, name, filters, places } = content;
    const texts = DIALOG_TEXTS[language];
    this.texts = texts;
    // A listing without entries, so that the first visit to '.' has a path to start from.
    this.listing = { path: folder, entries: [] };
    this.list = new EntryList({
      label: texts.content,
      emptyText: texts.empty,
      language,
      multiple: mode === 'files',
      onSelect: () => this.takeSelection(),
      onOpen: () => void this.openSelection(),
    });
    this.pathField = this.drawField(texts.path, folder, () => this.followTypedPath());
    this.nameField = this.drawField(texts.fileName, name, () => this.confirm());
    this.newFolderField = this.drawField(texts.newFolder, '', () => this.createFolder());
    this.newFolderField.placeholder = texts.newFolderName;
    this.newFolderRow = draw('div', { className: 'row', hidden: true }, this.newFolderField);
    this.filterField = draw(
      'select',
      { className: 'field', ariaLabel: texts.fileType, onchange: () => this.showEntries() },
      ...filters.map((filter) => draw('option', {}, filter.name)),
    );
    this.placeButtons = places.map((place) =>
      draw('button', { onclick: () => this.visit(place.path) }, icon(place.name), texts.places[place.name]),
    );
  }

  /**
   * Waits for the first folder before the dialog enters the document, so that it does not appear
   * empty. Focus and text selection come last because they need fields that are in the document.
   */
  async show(): Promise<void> {
    const { language, mode, name } = this.content;
    document.documentElement.lang = language;
    await this.visit('.');
    document.body.append(draw('div', { className: 'chooser' }, draw('nav', {}, ...this.placeButtons), this.drawMain()));
    if (mode !== 'save') return this.pathField.select();
    this.nameField.focus();
    // Selects the name without its last extension, ready to be typed over: for "report.pdf" the
    // first 6 characters. A name without a dot is selected whole.
    this.nameField.setSelectionRange(0, name.replace(/\.[^.]*$/, '').length);
  }

  private drawMain(): HTMLElement {
    const { texts, content } = this;
    const iconButton = (name: 'up' | 'newFolder', onclick: () => unknown) =>
      draw('button', { className: 'icon-button', title: texts[name], ariaLabel: texts[name], onclick }, icon(name));
    const row = (...children: (Node | false)[]) => draw('div', { className: 'row' }, ...children);
    return draw(
      'main',
      {},
      row(
        iconButton('up', () => this.visit('..')),
        this.pathField,
        content.canCreateFolder && iconButton('newFolder', () => this.toggleNewFolder()),
      ),
      this.newFolderRow,
      this.list.element,
      this.note,
      content.mode === 'save' && row(draw('label', {}, texts.fileName), this.nameField),
      row(
        draw('label', { className: 'hidden-switch' }, this.hiddenSwitch, texts.showHidden),
        content.filters.length > 0 && this.filterField,
        draw('button', { className: 'button', onclick: () => this.link.tell('cancelDialog', null) }, texts.cancel),
        this.confirmButton,
      ),
    );
  }

  private drawField(label: string, value: string, onEnter: () => Promise<void>): HTMLInputElement {
    return draw('input', {
      className: 'field',
      ariaLabel: label,
      value,
      spellcheck: false,
      oninput: () => this.say(''),
      // An Enter that ends an input method's composition, or that repeats because the key is held
      // down, must not submit the field.
      onkeydown: ({ key, isComposing, repeat }) => void (key === 'Enter' && !isComposing && !repeat && onEnter()),
    });
  }

  /**
   * Opens a folder by a name relative to the current one, such as '..', or by a path from a place
   * button or the path field.
   */
  private async visit(name: string): Promise<void> {
    // If visits 1 and 2 are both under way, lastVisit is 2 and the answer to 1 is dropped, even
    // when it arrives last.
    const visit = ++this.lastVisit;
    const answer = await this.link.ask('listFolder', { folder: this.listing.path, name });
    // The answer for a slow folder must not replace the folder that the user has opened meanwhile.
    if (visit === this.lastVisit) this.showFolder(answer);
  }

  private showFolder(answer: FolderListing | Refusal): void {
    // After a refusal the old listing stays, together with what the user typed, so that it can be
    // corrected.
    if ('problem' in answer) {
      this.say(this.texts.problems[answer.problem]);
      return;
    }
    this.listing = answer;
    // The host's path replaces the typed one. chosenNames() compares the two, and equality means
    // that nothing was typed since.
    this.pathField.value = answer.path;
    this.newFolderRow.hidden = true;
    for (const [index, button] of this.placeButtons.entries()) {
      button.ariaCurrent = String(this.content.places[index]?.path === answer.path);
    }
    this.showEntries();
  }

  private showEntries(): void {
    // The list loses its selection below without calling onSelect, so an open replace question has
    // to be withdrawn here.
    this.say('');
    this.list.show(this.listing.entries.filter((entry) => this.offers(entry)));
  }

  /**
   * Decides whether an entry is listed. Names with a leading dot need the switch, folders are
   * otherwise always offered, and files are left out when a folder is to be chosen.
   */
  private offers({ name, isFolder }: FolderEntry): boolean {
    if (name.startsWith('.') && !this.hiddenSwitch.checked) return false;
    if (isFolder || this.content.mode === 'folder') return isFolder;
    // The dot belongs to the comparison: "png" accepts "a.PNG" but not "apng".
    return this.extensions().some((each) => each === '*' || name.toLowerCase().endsWith(`.${each.toLowerCase()}`));
  }

  private extensions(): string[] {
    // Without filters the select has no options and its index is -1, so the fallback accepts every
    // file.
    return this.content.filters[this.filterField.selectedIndex]?.extensions ?? ['*'];
  }

  private takeSelection(): void {
    const [entry] = this.list.selected;
    // Discards a typed path, because chosenNames() would otherwise prefer it to the selection.
    this.pathField.value = this.listing.path;
    // Selecting a folder keeps the name that the user wants to save under.
    if (entry && !entry.isFolder) this.nameField.value = entry.name;
    this.say('');
  }

  private openSelection(): Promise<void> {
    const [entry, ...others] = this.list.selected;
    // A single folder is entered. A file, several entries or an empty selection go to the host as
    // a choice.
    return entry?.isFolder && others.length === 0 ? this.visit(entry.name) : this.confirm();
  }

  /** Where files are opened the typed path may be a file's. A folder is shown first, and chosen by a second Enter. */
  private async followTypedPath(): Promise<void> {
    const { mode } = this.content;
    if (mode === 'file' || mode === 'files') return this.confirm();
    await this.visit(this.pathField.value);
    // An empty note means that the visit brought no problem. After a refusal the focus stays in
    // the path field.
    if (this.note.textContent === '') this.focusNextStep();
  }

  private focusNextStep(): void {
    (this.content.mode === 'save' ? this.nameField : this.confirmButton).focus();
  }

  private toggleNewFolder(): void {
    this.newFolderRow.hidden = !this.newFolderRow.hidden;
    this.newFolderField.value = '';
    this.newFolderField.focus();
  }

  private async createFolder(): Promise<void> {
    // The host answers with a listing or a refusal, as for a visit, so showFolder() handles both
    // and hides the row on success.
    const answer = await this.link.ask('createFolder', { folder: this.listing.path, name: this.newFolderField.value });
    this.showFolder(answer);
    if ('path' in answer) this.focusNextStep();
  }

  /**
   * Sends the choice to the host. The first press on an existing file brings the question, and a
   * second one, at least NOTICE_MS later, sends mayReplace as true.
   */
  private async confirm(): Promise<void> {
    // With the question shown at 1000 ms, a press at 1300 ms is ignored and one at 1600 ms counts
    // as the answer.
    if (this.askedAt !== undefined && performance.now() - this.askedAt < NOTICE_MS) return;
    const verdict = await this.link.ask('choose', {
      folder: this.listing.path,
      names: this.chosenNames(),
      extension: this.extensions().find((each) => each !== '*'),
      mayReplace: this.askedAt !== undefined,
    });
    if ('enter' in verdict) return this.visit(verdict.enter);
    // A verdict with neither a folder to enter nor a problem leaves nothing to do in the page.
    if (!('problem' in verdict)) return;
    if (verdict.problem !== 'exists') return this.say(this.texts.problems[verdict.problem]);
    // Must come before the next two lines: say() clears askedAt and resets the button's text.
    this.say(this.texts.replaceQuestion);
    this.askedAt = performance.now();
    this.confirmButton.textContent = this.texts.replace;
  }

  private chosenNames(): string[] {
    const typed = this.pathField.value;
    const name = this.nameField.value;
    // A name starting with "/" or "~" stands for itself. Otherwise "a.txt" with "/home/u" in the
    // path field becomes "/home/u/a.txt".
    if (this.content.mode === 'save') return [/^[/~]/.test(name) ? name : `${typed}/${name}`];
    // An edited path field wins over the list and is sent as the one name. Unedited, the selection
    // counts, and it may be empty.
    return typed === this.listing.path ? this.list.selected.map((entry) => entry.name) : [typed];
  }

  /**
   * Shows a message, or none for '', and returns the dialog to its state before any replace
   * question.
   */
  private say(text: string): void {
    this.note.textContent = text;
    this.askedAt = undefined;
    this.confirmButton.textContent = this.texts.confirm[this.content.mode];
  }
}
