/*
 * Flattens the catalog into rows and draws those near the scroll position, each placed absolutely
 * inside a box as tall as all rows together. The open folders and the current row are remembered
 * by path, so they survive a new tree, while the selected file comes from the caller. Clicks,
 * Enter and Space end in `choose`, which selects a file or toggles a folder; the arrow keys mostly
 * move the current row and scroll it into view.
 */
import { searchForm } from '@velmor/shared/search-form';
import { ChevronRight } from 'lucide-react';
import { type KeyboardEvent, type MouseEvent, memo, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import type { CatalogNode } from '../model/files/catalog-tree.ts';
import type { IgnoreMatcher } from '../model/files/ignore-rules.ts';
import { type TreeRow, visibleRows } from '../model/files/tree-rows.ts';
import { FileTypeIcon } from './file-type-icon.tsx';

/**
 * In pixels. Row positions, the height of the whole list and the scroll arithmetic all multiply by
 * it, so every row must have exactly this height.
 */
const ROW_HEIGHT = 26;
/** Drawn above and below the visible rows, so that quick scrolling shows no gap. */
const SPARE_ROWS = 12;

export interface MenuRequest {
  node: CatalogNode;
  x: number;
  y: number;
}

interface FileTreeProps {
  tree: CatalogNode;
  filter: string;
  ignored: IgnoreMatcher;
  selectedPath: string | null;
  onSelect(path: string): void;
  onMenu(request: MenuRequest): void;
}

/** Draws only the rows in view, since a folder or a filter may hold a hundred thousand. It is one stop for Tab. */
export function FileTree({ tree, filter, ignored, selectedPath, onSelect, onMenu }: FileTreeProps) {
  const { t } = useTranslation();
  const [openPaths, setOpenPaths] = useState<ReadonlySet<string>>(new Set());
  const [currentPath, setCurrentPath] = useState<string | null>(null);
  const rows = useMemo(() => visibleRows(tree, { openPaths, filter, ignored }), [tree, openPaths, filter, ignored]);
  // A path that is not among the rows, because its folder was closed or the filter dropped it,
  // gives -1, and the first row stands in. `currentPath` itself stays, so the old row is current
  // again when it returns.
  const current = useMemo(() => Math.max(0, indexOfPath(rows, currentPath)), [rows, currentPath]);
  const { scroller, first, last, measure } = useRowsInView();

  const choose = useStableCallback(({ kind, path }: CatalogNode) => {
    setCurrentPath(path);
    if (kind === 'file') return onSelect(path);
    const toggled = new Set(openPaths);
    // `delete` returns false when the folder was not open, and then it is added. The change goes
    // to a copy, because `rows` is recomputed only for a new Set.
    if (!toggled.delete(path)) toggled.add(path);
    setOpenPaths(toggled);
  });

  const scrollTo = useStableCallback((index: number) => {
    const element = scroller.current;
    if (!element) return;
    const top = index * ROW_HEIGHT;
    // Moves no further than needed and leaves a row's height free below. Row 20 starts at 520; in
    // a view 260 high, `scrollTop` may lie between 520 + 52 - 260 = 312 and 520. So 0 becomes 312,
    // 400 stays, and 600 becomes 520.
    element.scrollTop = Math.min(top, Math.max(element.scrollTop, top + 2 * ROW_HEIGHT - element.clientHeight));
  });

  // A filtered list is shown from its top; clearing the filter brings the current row back into
  // view.
  const showStart = useStableCallback(() => scrollTo(filter ? 0 : current));
  // biome-ignore lint/correctness/useExhaustiveDependencies: each filter gives another list of rows.
  useLayoutEffect(showStart, [filter]);

  // An index past either end finds no row and changes nothing, which stops the arrows at the ends
  // and also absorbs the -1 of a path that was not found.
  function moveTo(index: number): void {
    const row = rows[index];
    if (!row) return;
    setCurrentPath(row.node.path);
    scrollTo(index);
  }

  function onKeyDown(event: KeyboardEvent): void {
    const row = rows[current];
    if (!row) return;
    const { node, open } = row;
    // Cuts off the name and the slash before it: `src/ui/a.ts` loses five characters and leaves
    // `src/ui`. At the top level nothing is left, `indexOfPath` answers -1, and ArrowLeft stays
    // where it is.
    const parentPath = node.path.slice(0, -node.name.length - 1);
    const action = {
      ArrowDown: () => moveTo(current + 1),
      ArrowUp: () => moveTo(current - 1),
      Home: () => moveTo(0),
      End: () => moveTo(rows.length - 1),
      ArrowRight: () => node.kind === 'dir' && (open ? moveTo(current + 1) : choose(node)),
      // Under a filter, ArrowLeft does not close an open folder but goes to its parent.
      ArrowLeft: () => (open && !filter ? choose(node) : moveTo(indexOfPath(rows, parentPath))),
      Enter: () => choose(node),
      ' ': () => choose(node),
    }[event.key];
    if (!action) return;
    // Otherwise the browser would also scroll the tree for the arrows, Home, End and Space. Keys
    // without an action keep their usual effect.
    event.preventDefault();
    action();
  }

  /** The keyboard's menu key aims at the tree, which has the focus, instead of a row. */
  function onMenuKey(event: MouseEvent): void {
    const node = rows[current]?.node;
    const box = document.getElementById(rowId(current))?.getBoundingClientRect();
    // A right click on a row arrives here already prevented by that row, and one on the empty
    // space has button 2, so both are left out. There is no box when the current row is scrolled
    // too far away to be drawn.
    if (event.defaultPrevented || event.button === 2 || !node || !box) return;
    event.preventDefault();
    onMenu({ node, x: box.left + ROW_HEIGHT, y: box.bottom });
  }

  return (
    <div
      ref={scroller}
      role="tree"
      aria-label={t('halden.filesPanel.allFiles')}
      aria-activedescendant={rows.length > 0 ? rowId(current) : undefined}
      tabIndex={0}
      className="group h-full overflow-y-auto p-1.5 outline-none [overflow-anchor:none]"
      onScroll={measure}
      onKeyDown={onKeyDown}
      onContextMenu={onMenuKey}
    >
      <div className="relative" style={{ height: rows.length * ROW_HEIGHT }}>
        {rows.slice(first, last).map((row, offset) => (
          <FileTreeNode
            key={row.node.path}
            {...row}
            index={first + offset}
            filter={filter}
            selected={row.node.kind === 'file' && row.node.path === selectedPath}
            current={first + offset === current}
            onChoose={choose}
            onMenu={onMenu}
          />
        ))}
      </div>
    </div>
  );
}

interface FileTreeNodeProps extends TreeRow {
  index: number;
  filter: string;
  selected: boolean;
  /** The row that the keys act on. */
  current: boolean;
  onChoose(node: CatalogNode): void;
  onMenu(request: MenuRequest): void;
}

/**
 * Scrolling renders the tree again, but a row that stays in view gets equal props and is skipped.
 * That holds only while the callbacks keep their identity, which is why `choose` is a stable one.
 */
const FileTreeNode = memo(function FileTreeNode(props: FileTreeNodeProps) {
  const { node, depth, open, index, selected } = props;
  const isDir = node.kind === 'dir';
  return (
    // biome-ignore lint/a11y/useFocusableInteractive lint/a11y/useKeyWithClickEvents: the tree takes the focus and the keys.
    <div
      id={rowId(index)}
      role="treeitem"
      aria-level={depth}
      aria-expanded={isDir ? open : undefined}
      aria-selected={selected}
      title={node.name}
      style={{ top: index * ROW_HEIGHT, height: ROW_HEIGHT, paddingLeft: 4 + 10 * depth }}
      className={cn(
        'absolute inset-x-0 flex items-center gap-1.5 rounded-6 pr-1.5 text-row',
        selected ? 'bg-accent-soft font-medium' : 'hover:bg-hover',
        props.current && '-outline-offset-2 outline-accent group-focus-visible:outline-2',
      )}
      onClick={() => props.onChoose(node)}
      onContextMenu={(event) => {
        // Besides keeping the browser's menu away, this tells `onMenuKey`, which the event reaches
        // next, that the request has been served.
        event.preventDefault();
        props.onMenu({ node, x: event.clientX, y: event.clientY });
      }}
    >
      <span className="-ml-2.5 w-3 shrink-0 text-ink-3">
        {isDir && <ChevronRight size={12} className={cn(open && 'rotate-90')} />}
      </span>
      <FileTypeIcon node={node} open={open} />
      <HighlightedName name={node.name} filter={props.filter} />
    </div>
  );
});

function HighlightedName(props: { name: string; filter: string }) {
  const { filter } = props;
  // The filter's position counts each accented letter as one character.
  const name = props.name.normalize();
  // The filter arrives in search form, so it is looked for in the same form of the name, and the
  // position found is then applied to the name as displayed. For `notes.md` and `es`, start is 3
  // and end is 5, which marks the `es`. A name without a match is shown plain.
  const start = filter ? searchForm(name).indexOf(filter) : -1;
  const end = start + filter.length;
  return (
    <span className="truncate [font-variant-ligatures:none] [text-autospace:no-autospace]">
      {start < 0 ? (
        name
      ) : (
        <>
          {name.slice(0, start)}
          <mark className="bg-search-mark text-paper-ink">{name.slice(start, end)}</mark>
          {name.slice(end)}
        </>
      )}
    </span>
  );
}

function useRowsInView() {
  const scroller = useRef<HTMLDivElement>(null);
  const [first, setFirst] = useState(0);
  // With both at 0, the first render draws no rows; the layout effect measures before the browser
  // paints.
  const [last, setLast] = useState(0);
  const measure = useStableCallback(() => {
    // A hidden tree keeps its rows, and with them its scroll position.
    if (!scroller.current?.clientHeight) return;
    // At `scrollTop` 1000 in a view 520 high, the rows 38 to 58 are visible, so `first` is 26 and
    // `last`, which is exclusive, is 71. It may exceed the number of rows, since `slice` stops at
    // the end.
    const { scrollTop, clientHeight } = scroller.current;
    setFirst(Math.max(0, Math.floor(scrollTop / ROW_HEIGHT) - SPARE_ROWS));
    setLast(Math.ceil((scrollTop + clientHeight) / ROW_HEIGHT) + SPARE_ROWS);
  });
  useLayoutEffect(() => {
    measure();
    // A resized panel, or a hidden tree that appears again, need not cause a scroll event, so the
    // size is watched as well.
    const sizes = new ResizeObserver(measure);
    if (scroller.current) sizes.observe(scroller.current);
    return () => sizes.disconnect();
  }, [measure]);
  return { scroller, first, last, measure };
}

function indexOfPath(rows: readonly TreeRow[], path: string | null): number {
  return path ? rows.findIndex(({ node }) => node.path === path) : -1;
}

function rowId(index: number): string {
  return `file-tree-row-${index}`;
}
