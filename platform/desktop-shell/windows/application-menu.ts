import type { PressedKey, ShownMenu } from '../channel/calls.ts';
import type { MenuEntry, MenuRole } from '../shell.ts';
import type { AppWindow } from './app-window.ts';

type MenuItem = Extract<MenuEntry, { action: unknown }>;

const IS_MAC = process.platform === 'darwin';

/** The menus of all windows. A page draws them when the user asks for them; their shortcuts always work. */
export class ApplicationMenu {
  private menus: { label: string; items: (MenuItem | null)[] }[] = [];

  constructor(private readonly allWindows: () => AppWindow[]) {}

  set(entries: MenuEntry[]): void {
    this.menus = entries.flatMap((entry) => ('submenu' in entry ? { label: entry.label, items: itemsOf(entry) } : []));
  }

  shown(): ShownMenu[] {
    return this.menus.map(({ label, items }) => ({
      label,
      items: items.map((item) => item && { label: item.label, shortcut: item.shortcut && shownForm(item.shortcut) }),
    }));
  }

  choose({ menu, item }: { menu: number; item: number }, window: AppWindow): void {
    const chosen = this.menus[menu]?.items[item];
    if (chosen) this.run(chosen, window);
  }

  /** True when the key is the shortcut of an item. */
  offerKey(key: PressedKey, window: AppWindow): boolean {
    const chosen = this.menus
      .flatMap(({ items }) => items)
      .find((item) => item?.shortcut && claims(item, key) && isShortcut(key, item.shortcut));
    // The page waits for this answer, and the action may wait for the page.
    if (chosen) setImmediate(() => this.run(chosen, window));
    return Boolean(chosen);
  }

  private run({ action }: MenuItem, window: AppWindow): void {
    if (typeof action === 'function') action();
    else this.play(action, window);
  }

  private play(role: MenuRole, window: AppWindow): void {
    switch (role) {
      // Hiding a program is a notion of macOS. Minimised, its windows are out of the way and can be found again.
      case 'hide':
        for (const each of this.allWindows()) each.minimize();
        break;
      case 'hideOthers':
        for (const each of this.allWindows()) if (each !== window) each.minimize();
        break;
      case 'showAll':
        for (const each of this.allWindows()) each.restore();
        break;
      case 'minimize':
        window.minimize();
        break;
      case 'zoomWindow':
        if (window.isMaximized()) window.unmaximize();
        else window.maximize();
        break;
      case 'toggleFullScreen':
        window.toggleFullScreen();
        break;
      default:
        window.page.edit(role);
    }
  }
}

/** Menus have one level. The items of a submenu are shown in its place. */
function itemsOf(entry: MenuEntry): (MenuItem | null)[] {
  if ('separator' in entry) return [null];
  return 'submenu' in entry ? entry.submenu.flatMap(itemsOf) : [entry];
}

function claims({ claimsShortcut = true, yieldsToViews }: MenuItem, { inView, viewShown }: PressedKey): boolean {
  const yields = yieldsToViews === 'shown' ? viewShown : yieldsToViews === 'focused' && inView;
  return claimsShortcut && !yields;
}

function isShortcut(pressed: PressedKey, shortcut: string): boolean {
  const parts = shortcut.split('+');
  return (
    pressed.key.toLowerCase() === parts.at(-1)?.replace('Plus', '+').toLowerCase() &&
    (IS_MAC ? pressed.meta : pressed.control) === parts.includes('CmdOrCtrl') &&
    pressed.shift === parts.includes('Shift') &&
    pressed.alt === parts.includes('Alt')
  );
}

function shownForm(shortcut: string): string {
  return shortcut.replace('CmdOrCtrl+', IS_MAC ? '⌘' : 'Ctrl+').replace('Plus', '+');
}
