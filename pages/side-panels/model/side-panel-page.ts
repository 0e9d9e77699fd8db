import { pathBaseName } from '../../shell/base/local-paths.ts';

/** A file that is shown by its address instead of a path in the workspace. */
export interface ExternalPreview {
  url: string;
  filename?: string;
  mime?: string;
}

/** One tab of the side panel. */
export interface SidePanelPage {
  id: string;
  type: 'files' | 'artifact' | 'artifact-list' | 'browser' | 'board';
  /** Plain text, or one of the two catalogue keys below. */
  title: string;
  /** Of a files page: the previewed file, relative to the workspace or absolute. */
  selectedPath?: string;
  /** Of a files page that was opened for one. */
  externalPreview?: ExternalPreview;
  artifactPath?: string;
  browserTabId?: string;
  boardPath?: string;
}

export const ALL_FILES_TITLE = 'halden.filesPanel.allFiles';
export const ARTIFACTS_TITLE = 'halden.filesPanel.artifacts';

const MAX_BROWSER_PAGES = 8;
const WINDOWS_PATH = /^(?:[a-z]:[\\/]|\\\\)/i;

export const STANDING_FILES_PAGE: SidePanelPage = { id: 'files', type: 'files', title: ALL_FILES_TITLE };
export const ARTIFACT_LIST_PAGE: SidePanelPage = { id: 'artifacts', type: 'artifact-list', title: ARTIFACTS_TITLE };

export function newFilesPage(externalPreview?: ExternalPreview): SidePanelPage {
  return {
    id: newPageId('files'),
    type: 'files',
    title: externalPreview?.filename || ALL_FILES_TITLE,
    externalPreview,
  };
}

export function newArtifactPage(path: string): SidePanelPage {
  return { id: newPageId('artifact'), type: 'artifact', title: pathBaseName(path), artifactPath: path };
}

export function boardPage(path: string): SidePanelPage {
  const normalized = path.replace(/[\\/]+/g, '/');
  // Outside Windows, names that differ in case are different files.
  const key = WINDOWS_PATH.test(path) ? normalized.toLowerCase() : normalized;
  return { id: `board:${key}`, type: 'board', title: pathBaseName(normalized), boardPath: path };
}

export function browserPageId(tabId: string | null): string {
  return tabId ? `browser:${tabId}` : 'browser';
}

export function browserPage(tabId: string | null, title: string): SidePanelPage {
  return { id: browserPageId(tabId), type: 'browser', title, browserTabId: tabId ?? undefined };
}

export function isAtBrowserPageLimit(pages: readonly SidePanelPage[]): boolean {
  return pages.filter(({ type }) => type === 'browser').length >= MAX_BROWSER_PAGES;
}

function newPageId(prefix: string): string {
  return `${prefix}:${Date.now()}:${Math.random().toString(36).slice(2, 7)}`;
}
