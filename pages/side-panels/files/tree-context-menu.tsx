/*
 * Draws the menu for one entry of the tree in the document's body, first at the requested point
 * and then moved to fit the window once its size is known. It takes the focus when it opens, so
 * that its keys work, and `close` hands the focus back.
 */
import { Copy, Eye, Folder } from 'lucide-react';
import { useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { resolveAgainstBase } from '../../shell/base/local-paths.ts';
import { revealText } from '../../shell/base/platform.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { handleMenuKey, MenuItem } from '../../shell/kit/menus/action-menu.tsx';
import { useClickOutside } from '../../shell/kit/menus/click-outside.ts';
import type { MenuRequest } from './file-tree.tsx';

const WINDOW_MARGIN = 4;

interface TreeContextMenuProps extends MenuRequest {
  workspaceRoot: string;
  onSelect(path: string): void;
  onReveal(absolutePath: string): void;
  onClose(): void;
}

export function TreeContextMenu({ node, x, y, workspaceRoot, onSelect, onReveal, onClose }: TreeContextMenuProps) {
  const { t } = useTranslation();
  const menu = useRef<HTMLDivElement>(null);
  const [place, setPlace] = useState({ left: x, top: y });
  // Read in the first render, before the layout effect focuses the menu; a later render would find
  // the menu itself here.
  const [focusedBefore] = useState(document.activeElement);
  useClickOutside(menu, null, onClose, true);

  useLayoutEffect(() => {
    if (!menu.current) return;
    const { offsetWidth, offsetHeight } = menu.current;
    // In a window 1000 wide, a menu of 180 asked for at 900 goes to 1000 - 180 - 4 = 816. This
    // happens before painting, so no jump is seen.
    setPlace({
      left: Math.min(x, window.innerWidth - offsetWidth - WINDOW_MARGIN),
      top: Math.min(y, window.innerHeight - offsetHeight - WINDOW_MARGIN),
    });
    menu.current.focus({ preventScroll: true });
  }, [x, y]);

  // For choices and keys. `useClickOutside` gets the plain `onClose` instead, so a press elsewhere
  // does not pull the focus back.
  const close = () => {
    if (focusedBefore instanceof HTMLElement) focusedBefore.focus();
    onClose();
  };
  const absolutePath = resolveAgainstBase(node.path, workspaceRoot);
  // Without a workspace root, the entries that need an absolute path are left out. For a folder
  // the first element is `false`, which is skipped when drawing.
  const actions = [
    node.kind === 'file' && { icon: Eye, label: t('halden.filesPanel.preview'), onSelect: () => onSelect(node.path) },
    { icon: Copy, label: t('halden.filesPanel.copyRelativePath'), onSelect: () => copy(node.path) },
    ...(workspaceRoot
      ? [
          { icon: Copy, label: t('halden.filesPanel.copyAbsolutePath'), onSelect: () => copy(absolutePath) },
          {
            icon: Folder,
            label: t(revealText('halden.filesPanel.revealInFinder')),
            onSelect: () => onReveal(absolutePath),
          },
        ]
      : []),
  ];

  return createPortal(
    <div
      ref={menu}
      role="menu"
      aria-label={node.name}
      tabIndex={-1}
      style={place}
      className="no-drag fixed z-1000 w-max min-w-40 animate-fade-in rounded-8 bg-raised p-1 shadow-floating outline-none"
      onKeyDown={(event) => handleMenuKey(event, close)}
      onContextMenu={(event) => event.preventDefault()}
    >
      {actions.map((action) => action && <MenuItem key={action.label} action={action} onChosen={close} />)}
    </div>,
    document.body,
  );
}

function copy(text: string): void {
  // The menu has closed, and the clipboard is as it was.
  navigator.clipboard.writeText(text).catch(() => {});
}
