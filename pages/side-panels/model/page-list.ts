/* The panel's pages and the preview selection of the active one, changed by pure functions. */
import { pathBaseName } from '../../shell/base/local-paths.ts';
import {
  ALL_FILES_TITLE,
  boardPage,
  type ExternalPreview,
  type SidePanelPage,
  STANDING_FILES_PAGE,
} from './side-panel-page.ts';

export interface PageList {
  pages: readonly SidePanelPage[];
  activePageId: string | null;
  selectedPath: string | null;
  /** The files previewed in the active page, the current one last. */
  previewStack: readonly string[];
  externalPreview: ExternalPreview | null;
}

/** Stands for the page's external preview in `previewStack`. */
const EXTERNAL = '__external__';

export const NO_PAGES: PageList = {
  pages: [],
  activePageId: null,
  selectedPath: null,
  previewStack: [],
  externalPreview: null,
};

export function activePageOf({ pages, activePageId }: PageList): SidePanelPage | undefined {
  return pages.find(({ id }) => id === activePageId);
}

/** Makes a page the active one. A files page shows again what it showed last. */
export function withActivePage(pages: PageList['pages'], id: string): PageList {
  const page = pages.find((each) => each.id === id);
  const list = { ...NO_PAGES, pages, activePageId: id };
  if (page?.type !== 'files') return list;
  const shown = page.selectedPath ?? (page.externalPreview && EXTERNAL);
  return withPreviewStack(list, shown ? [shown] : []);
}

export function pagesWith(pages: PageList['pages'], page: SidePanelPage): PageList['pages'] {
  return pages.some(({ id }) => id === page.id) ? pages : [...pages, page];
}

export function withoutPage(list: PageList, id: string): PageList {
  const pages = list.pages.filter((page) => page.id !== id);
  const last = pages.at(-1);
  if (!last) return NO_PAGES;
  return list.activePageId === id ? withActivePage(pages, last.id) : { ...list, pages };
}

export function withRenamedBoard(list: PageList, pageId: string, newPath: string): PageList {
  if (!list.pages.some(({ id, type }) => id === pageId && type === 'board')) return list;
  const renamed = boardPage(newPath);
  return {
    ...list,
    // A page may still be open for a deleted board of the new name.
    pages: list.pages.flatMap((page) => (page.id === pageId ? renamed : page.id === renamed.id ? [] : page)),
    activePageId: list.activePageId === pageId ? renamed.id : list.activePageId,
  };
}

/** Previews a file in the active files page, or else in the standing one. */
export function withSelectedFile(list: PageList, path: string): PageList {
  if (activePageOf(list)?.type === 'files') {
    const { previewStack } = list;
    return withPreviewStack(list, previewStack.at(-1) === path ? previewStack : [...previewStack, path]);
  }
  const exists = list.pages.some(({ id }) => id === STANDING_FILES_PAGE.id);
  const pages = exists ? list.pages : [STANDING_FILES_PAGE, ...list.pages];
  return withPreviewStack({ ...list, pages, activePageId: STANDING_FILES_PAGE.id }, [path]);
}

/** Shows the last entry of the stack, and names the active files page after it. */
export function withPreviewStack(list: PageList, previewStack: readonly string[]): PageList {
  const page = activePageOf(list);
  if (page?.type !== 'files') return { ...list, previewStack: [], selectedPath: null, externalPreview: null };
  const shown = previewStack.at(-1);
  const selectedPath = shown === EXTERNAL ? undefined : shown;
  const externalPreview = shown === EXTERNAL ? page.externalPreview : undefined;
  const changed: SidePanelPage = {
    ...page,
    selectedPath,
    externalPreview: shown ? page.externalPreview : undefined,
    title: selectedPath ? pathBaseName(selectedPath) : externalPreview?.filename || ALL_FILES_TITLE,
  };
  return {
    pages: list.pages.map((each) => (each === page ? changed : each)),
    activePageId: page.id,
    previewStack,
    selectedPath: selectedPath ?? null,
    externalPreview: externalPreview ?? null,
  };
}

/** Browser pages have the titles of their tabs. A tab without a title does not change its page. */
export function withTabTitles(
  pages: PageList['pages'],
  tabs: readonly { id: string; title: string }[],
): PageList['pages'] {
  const retitled = pages.map((page) => {
    const title = tabs.find(({ id }) => id === page.browserTabId)?.title;
    return title && title !== page.title ? { ...page, title } : page;
  });
  return retitled.some((page, index) => page !== pages[index]) ? retitled : pages;
}
