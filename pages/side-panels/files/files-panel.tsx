/*
 * Draws a bar with the filter field and two buttons above a body that is an error, a spinner, an
 * empty state or the tree. What the user types shows in the field at once but reaches the tree
 * later, trimmed and in search form. A row's menu request is kept here as state, and the menu is
 * drawn for as long as there is one.
 */
import { searchForm } from '@velmor/shared/search-form';
import { Eye, EyeOff, FolderOpen, RefreshCw, Search, X } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, type RefObject, useEffect, useRef, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { isComposing } from '../../shell/base/composition.ts';
import { withShortcutKey } from '../../shell/base/platform.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { useDebouncedValue } from '../../shell/kit/debounced-value.ts';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import type { CatalogNode, FileChangeEvent } from '../model/files/catalog-tree.ts';
import { EMPTY_MATCHER } from '../model/files/ignore-rules.ts';
import { FileTree, type MenuRequest } from './file-tree.tsx';
import { TreeContextMenu } from './tree-context-menu.tsx';
import { useIgnoreMatcher } from './use-ignore-matcher.ts';

const FILTER_DELAY_MS = 200;

interface FilesPanelProps {
  tree: CatalogNode | null;
  loading: boolean;
  error: string | null;
  events: readonly FileChangeEvent[];
  onRefresh(): void;
  selectedPath: string | null;
  onSelect(path: string): void;
  fileSessionId: string | null;
  workspaceRoot: string;
  onReveal(absolutePath: string): void;
}

/** The workspace's files as a tree, with a filter for their names. */
export function FilesPanel(props: FilesPanelProps) {
  const { tree, loading, error, selectedPath, onSelect, workspaceRoot, onReveal } = props;
  const { t } = useTranslation();
  const field = useRef<HTMLInputElement>(null);
  const [text, setText] = useState('');
  // The delay spares a large tree from being filtered at each keystroke. The result is a string,
  // so an equal one on the next render does not make the tree compute its rows again.
  const filter = searchForm(useDebouncedValue(text, FILTER_DELAY_MS).trim());
  const [showIgnored, setShowIgnored] = useState(false);
  const matcher = useIgnoreMatcher(tree, props.events, props.fileSessionId);
  const [menu, setMenu] = useState<MenuRequest | null>(null);
  useFindShortcut(field);

  function onFieldKey(event: KeyboardEvent<HTMLInputElement>): void {
    // During composition, Escape belongs to the input method and must not clear the filter.
    // Otherwise the first Escape empties the field, and the next one leaves it.
    if (event.key !== 'Escape' || isComposing(event)) return;
    event.preventDefault();
    if (text) setText('');
    else event.currentTarget.blur();
  }

  // The order of the checks matters. An error replaces even a tree that was loaded before, but a
  // reload keeps the old tree on screen: a spinner in its place would unmount it and lose the open
  // folders and the scroll position. No tree without loading or an error counts as empty.
  function body(): ReactNode {
    if (error) {
      return (
        <p role="alert" className="select-text p-3 text-bad text-row wrap-anywhere">
          {error}
        </p>
      );
    }
    if (loading && !tree) return <CenteredSpinner />;
    if (!tree?.children?.size) return <EmptyState icon={FolderOpen} title={t('halden.filesPanel.emptyWorkspace')} />;
    // A shared constant rather than a new matcher, because the tree computes its rows again
    // whenever `ignored` changes identity.
    const ignored = showIgnored ? EMPTY_MATCHER : matcher;
    return <FileTree {...{ tree, filter, ignored, selectedPath, onSelect }} onMenu={setMenu} />;
  }

  return (
    <div className="@container flex min-h-0 flex-1 flex-col">
      <div className="flex h-10 shrink-0 items-center border-line border-b px-2 has-[input:focus]:border-accent">
        <Search size={14} className="mx-1.5 shrink-0 text-ink-3 @max-[11rem]:hidden" />
        <input
          ref={field}
          value={text}
          placeholder={withShortcutKey(t('halden.filesPanel.filterPlaceholder'))}
          aria-label={withShortcutKey(t('halden.filesPanel.filterPlaceholder'))}
          spellCheck={false}
          className="h-7 min-w-0 flex-1 text-ellipsis text-row outline-none"
          onChange={(event) => setText(event.target.value)}
          onKeyDown={onFieldKey}
        />
        {text && (
          <IconButton
            size={24}
            title={`${t('common.clear')} (Esc)`}
            aria-label={t('common.clear')}
            onClick={() => {
              setText('');
              // The button disappears together with the text, and the focus would be lost with it.
              field.current?.focus();
            }}
          >
            <X size={14} />
          </IconButton>
        )}
        <IconButton
          size={28}
          title={t(showIgnored ? 'halden.filesPanel.hideIgnored' : 'halden.filesPanel.showIgnored')}
          onClick={() => setShowIgnored(!showIgnored)}
        >
          {showIgnored ? <EyeOff size={14} /> : <Eye size={14} />}
        </IconButton>
        <IconButton size={28} title={t('halden.automations.refresh')} disabled={loading} onClick={props.onRefresh}>
          <RefreshCw size={14} className={cn(loading && 'animate-spin')} />
        </IconButton>
      </div>
      <div className="min-h-0 flex-1">{body()}</div>
      {menu && <TreeContextMenu {...menu} {...{ workspaceRoot, onSelect, onReveal }} onClose={() => setMenu(null)} />}
    </div>
  );
}

/** Ctrl+F belongs to the filter when the user was last in the side panel, and else to the conversation's search. */
function useFindShortcut(field: RefObject<HTMLInputElement | null>): void {
  useEffect(() => {
    const inPanel = (target: EventTarget | null) => target instanceof Element && !!target.closest('[data-side-panel]');
    // The focused element gives the first answer, and later presses and focus changes replace it.
    // Presses are noted too, since one on something that cannot take the focus need not cause a
    // `focusin`.
    let userInPanel = inPanel(document.activeElement);
    const notePlace = ({ target }: Event) => {
      userInPanel = inPanel(target);
    };
    const onKey = (event: globalThis.KeyboardEvent) => {
      // With Shift or Caps Lock the key arrives as `F`, hence the lower case.
      if (!(event.ctrlKey || event.metaKey) || event.key.toLowerCase() !== 'f') return;
      // A panel that is mounted but hidden leaves the key to others.
      if (!userInPanel || !field.current?.checkVisibility()) return;
      // Another text field that has the focus keeps the shortcut. In the filter field itself it
      // goes on, so pressing it again selects the text.
      if (event.target !== field.current && document.activeElement?.matches('input, textarea')) return;
      event.preventDefault();
      field.current.focus();
      field.current.select();
    };
    const listening = new AbortController();
    // While capturing, so that the conversation's search finds the key taken.
    const options = { capture: true, signal: listening.signal };
    window.addEventListener('pointerdown', notePlace, options);
    window.addEventListener('focusin', notePlace, options);
    window.addEventListener('keydown', onKey, options);
    // The shared signal removes all three listeners at once.
    return () => listening.abort();
  }, [field]);
}
