import { showHudToast } from '../../shell/base/hud-toast.ts';
import { pathBaseName } from '../../shell/base/local-paths.ts';
import { i18n } from '../../shell/base/translation.ts';
import { accountClient } from '../../shell/host/account-client.ts';
import { fileOpsClient } from '../../shell/host/file-ops-client.ts';
import { SILENT } from '../../shell/host/page-bridge.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { revealFolder } from '../model/reveal-folder.ts';

const CANDIDATE = 'data-local-file-candidate';
const LINK_CLASS = 'markdown-local-file';
const PLACE_IN_FILE = /(?:#[^#\\/]*|(?::\d+(?:-\d+)?)+)$/;

/** Turns the inline code that names an existing file into a link, with one request for all of it. */
export async function upgradeLocalFileLinks(root: Element): Promise<void> {
  const elements = root.querySelectorAll(`[${CANDIDATE}]`);
  const candidates = Array.from(elements, (code) => ({ code, path: code.getAttribute(CANDIDATE) ?? '' }));
  if (candidates.length === 0) return;
  const existing = await confirmExistingFiles(candidates.map(({ path }) => path));
  for (const { code, path } of candidates) {
    code.removeAttribute(CANDIDATE);
    if (!existing.has(path)) continue;
    code.classList.add(LINK_CLASS);
    code.setAttribute('role', 'link');
    code.setAttribute('tabindex', '0');
    code.setAttribute('data-local-file-path', path);
  }
}

/** A link whose file is gone becomes plain code again. */
export async function followLocalFileLink(link: Element): Promise<void> {
  if (await openLocalFile(link.getAttribute('data-local-file-path') ?? '')) return;
  link.classList.remove(LINK_CLASS);
  for (const name of ['role', 'tabindex', 'data-local-file-path']) link.removeAttribute(name);
}

/**
 * Opens the file or shows the folder of a Markdown link. A "#" or ":" is part of its name, or begins a place in the file,
 * as in "a.ts#L10" and "a.ts:10".
 */
export async function openLinkedFile(path: string): Promise<void> {
  if (await openLocalFile(path)) return;
  const withoutPlace = path.replace(PLACE_IN_FILE, '');
  if (withoutPlace !== path && (await openLocalFile(withoutPlace))) return;
  const { data } = await fileOpsClient.info(path, SILENT);
  if (data?.isDirectory) return revealFolder(path);
  showHudToast(i18n.t('markdown.fileNotFound', { name: pathBaseName(withoutPlace) }));
}

/** @returns Whether the file exists. */
async function openLocalFile(path: string): Promise<boolean> {
  const exists = (await confirmExistingFiles([path])).has(path);
  if (exists) accountClient.openInBuiltInBrowser({ path });
  return exists;
}

async function confirmExistingFiles(paths: string[]): Promise<Set<string>> {
  try {
    const { code, data } = await fileOpsClient.infoBatch([...new Set(paths)], SILENT);
    return new Set(code === 0 ? paths.filter((path) => data?.[path] === true) : []);
  } catch (error) {
    rendererLogger.warn('[markdown] confirming local files failed:', error);
    return new Set();
  }
}
