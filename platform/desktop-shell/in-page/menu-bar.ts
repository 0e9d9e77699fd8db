/*
 * Shows the application's menus in a modal dialog over the page and reports the chosen item to the
 * host. The window listeners recognise a tap on Alt, fetch the menus and create a MenuBar, to
 * which they pass every key while it is open. Inside it, goTo() is the one place that changes the
 * current menu and whether its list is unfolded. Choosing an item closes the bar first and then
 * calls onChoice.
 */
import type { ShownMenu } from '../channel/calls.ts';
import { draw, styleSheet } from './draw.ts';
import type { HostLink } from './host-link.ts';
import look from './look.css?raw';
import menuBarStyle from './menu-bar.css?raw';

const WINDOW_MARGIN_PX = 4;

/** A tap on Alt, with nothing between press and release, lays the application's menus over the page or takes them away. */
export function installMenuBar(link: HostLink): void {
  let tapping = false;
  let bar: MenuBar | null = null;

  const toggle = async () => {
    if (bar?.isOpen()) return bar.close();
    const menus = await link.ask('listMenus', null);
    // Asked again after the wait, because a second tap may have opened a bar meanwhile.
    if (menus.length > 0 && !bar?.isOpen()) bar = new MenuBar(menus, (place) => link.tell('chooseMenuItem', place));
  };
  addEventListener(
    'keydown',
    (event) => {
      // Every key press decides anew: Alt alone starts a tap, and an F pressed while Alt is held
      // ends it.
      tapping = event.key === 'Alt' && !event.ctrlKey && !event.shiftKey && !event.metaKey;
      if (bar?.isOpen()) bar.takeKey(event);
    },
    true,
  );
  addEventListener('keyup', (event) => void (tapping && event.key === 'Alt' && toggle()), true);
  addEventListener('pointerdown', () => (tapping = false), true);
  // Not a capturing listener, so it hears the window lose focus but not the fields in the page.
  // After Alt+Tab the release may never arrive here.
  addEventListener('blur', () => {
    tapping = false;
    bar?.close();
  });
}

/** The menus while they are shown. Afterwards the keyboard goes back to where it was, as with every modal dialog. */
class MenuBar {
  private readonly holder = draw('div');
  private readonly layer: HTMLDialogElement;
  private readonly titles: HTMLButtonElement[];
  /**
   * The unfolded list, or null while just the titles are shown.
   */
  private list: HTMLElement | null = null;
  private current = 0;

  constructor(
    private readonly menus: ShownMenu[],
    private readonly onChoice: (place: { menu: number; item: number }) => void,
  ) {
    this.titles = menus.map(({ label }, index) =>
      draw(
        'button',
        {
          role: 'menuitem',
          ariaHasPopup: 'menu',
          // A click unfolds the menu, or folds it if it is the one already unfolded.
          onclick: () => this.goTo(index, this.list === null || index !== this.current),
          // Passing over a title switches menus but does not unfold one when none is.
          onpointerenter: () => this.goTo(index, this.list !== null),
        },
        label,
      ),
    );
    this.layer = draw(
      'dialog',
      { onpointerdown: ({ target }) => target === this.layer && this.close() },
      draw('div', { role: 'menubar' }, ...this.titles),
    );
    const root = this.holder.attachShadow({ mode: 'open' });
    root.adoptedStyleSheets = [styleSheet(look, menuBarStyle)];
    root.append(this.layer);
    document.documentElement.append(this.holder);
    // showModal() throws for a dialog outside the document, so the holder is appended first.
    // goTo() follows, since a title can take the focus only once it is shown.
    this.layer.showModal();
    this.goTo(0, false);
  }

  isOpen(): boolean {
    return this.layer.open;
  }

  close(): void {
    // Closing before removal lets the dialog give the focus back. On a dialog already closed it
    // does nothing, so close() may be called again.
    this.layer.close();
    this.holder.remove();
  }

  /** Hides the key from the page below. */
  takeKey(event: KeyboardEvent): void {
    event.preventDefault();
    event.stopImmediatePropagation();
    const { key } = event;
    // Looked up inside the shadow tree, because document.activeElement would give just the holder.
    const focused = this.layer.querySelector<HTMLElement>(':focus');
    if (key === 'ArrowLeft' || key === 'ArrowRight') {
      const { length } = this.menus;
      // Goes round at both ends: with 3 menus, left from 0 gives (0 + 2) % 3 = 2.
      this.goTo((this.current + (key === 'ArrowLeft' ? length - 1 : 1)) % length, this.list !== null);
    } else if (key === 'ArrowUp' || key === 'ArrowDown') {
      this.stepInList(key === 'ArrowUp' ? -1 : 1);
    } else if (key === 'Enter' || key === ' ') {
      // Enter on a title, where no item has the focus, unfolds the menu if necessary and goes to
      // its first item.
      if (this.list?.contains(focused)) focused?.click();
      else this.stepInList(1);
    } else if (key === 'Escape' && this.list) {
      // The first Escape folds the list, and the next one closes the bar.
      this.goTo(this.current, false);
    } else if (key === 'Escape' || key === 'Tab') {
      this.close();
    }
  }

  private goTo(menu: number, unfolded: boolean): void {
    this.current = menu;
    this.list?.remove();
    this.list = unfolded ? this.drawList(menu) : null;
    for (const [index, title] of this.titles.entries()) {
      title.classList.toggle('current', index === menu);
      title.ariaExpanded = String(unfolded && index === menu);
    }
    this.titles[menu]?.focus();
  }

  private stepInList(step: 1 | -1): void {
    if (!this.list) this.goTo(this.current, true);
    const items = [...(this.list?.querySelectorAll('button') ?? [])];
    const focused = items.findIndex((item) => item.matches(':focus'));
    // With no item focused, down gives index 0 and up gives -1, which at() reads as the last. Up
    // from item 0 also gives -1, and down from the last wraps to 0.
    items.at(focused === -1 ? Math.min(step, 0) : (focused + step) % items.length)?.focus();
  }

  private drawList(menu: number): HTMLElement {
    const { label = '', items = [] } = this.menus[menu] ?? {};
    const rows = items.map((entry, item) => {
      // An empty entry is a separator. It still counts in `item`, so the index sent to the host
      // fits the menu as it was received.
      if (!entry) return draw('hr');
      const onclick = () => {
        // The focus is back in the page before the host hears of the choice.
        this.close();
        this.onChoice({ menu, item });
      };
      const shortcut = entry.shortcut !== undefined && draw('kbd', {}, entry.shortcut);
      const row = draw(
        'button',
        { role: 'menuitem', onclick, onpointermove: () => row.focus() },
        entry.label,
        shortcut,
      );
      return row;
    });
    // Appended before it is measured, since an element outside the document has a width of 0.
    const list = this.layer.appendChild(draw('div', { role: 'menu', ariaLabel: label }, ...rows));
    // In a window 800 px wide, a list of 200 px starts at 596 at most, even if its title stands at
    // 700.
    const rightmost = innerWidth - list.offsetWidth - WINDOW_MARGIN_PX;
    list.style.left = `${Math.min(this.titles[menu]?.offsetLeft ?? 0, rightmost)}px`;
    return list;
  }
}
