const platform = navigator.platform.toLowerCase();

/** Its windows have no frame, so the page draws their buttons. */
export const isWindowsPlatform = platform.includes('win');

/** Its windows have their buttons over the page's top left corner. */
export const isMacPlatform = platform.includes('mac');

/** A text that names a shortcut by its Mac key, as the catalogues do, with the key of this platform. */
export function withShortcutKey(text: string): string {
  return isMacPlatform ? text : text.replace(/⌘\+?/, 'Ctrl+');
}

/** The text of a control that shows a file in the system's file manager. Only macOS has a Finder. */
export function revealText<Key extends string>(finderText: Key): Key | 'halden.revealInFileManager' {
  return isMacPlatform ? finderText : 'halden.revealInFileManager';
}
