import { type BoardWebpage, HTML_CARD_LINK } from '@velmor/shared/board-document';
import { fieldsOf } from '@velmor/shared/is-record';
import { percentDecoded } from '@velmor/shared/percent-decoding';
import { isAbsolutePath, isHtmlPath } from '../../../shell/base/local-paths.ts';
import { i18n } from '../../../shell/base/translation.ts';
import { accountClient } from '../../../shell/host/account-client.ts';
import { fileOpsClient } from '../../../shell/host/file-ops-client.ts';
import { SILENT } from '../../../shell/host/page-bridge.ts';
import {
  type BoardLinkTarget,
  classifyBoardLink,
  normalizeHttpUrl,
  resolveWorkspaceLink,
} from './board-link-targets.ts';

interface LinkContext {
  webpages: readonly BoardWebpage[];
  workspaceRoot: string;
  setMessage(message: string | null): void;
}

/** Opens an element's link in the side panel. A link that it does not take is opened by the canvas. */
export async function handleLinkOpen(
  element: { link?: unknown; customData?: unknown },
  event: Pick<Event, 'preventDefault'>,
  context: LinkContext,
): Promise<void> {
  const { velmorWebpageId } = fieldsOf(element.customData);
  if (typeof velmorWebpageId === 'string') {
    const record = context.webpages.find(({ id }) => id === velmorWebpageId);
    if (!record) return;
    if (isCardsOwnLink(element.link, record)) {
      event.preventDefault();
      context.setMessage(await openWebpageRecord(record, context.workspaceRoot));
      return;
    }
  }
  const target = classifyBoardLink(element.link, context.workspaceRoot);
  if (target.kind === 'unknown') {
    // The canvas opens nothing for the name of a file.
    const path = target.file && (await findFile(target.file));
    if (path) accountClient.openInBuiltInBrowser({ path });
    return;
  }
  event.preventDefault();
  context.setMessage(await openTarget(target, 'Failed to inspect linked file'));
}

/** The user and the agent can give a card another link. */
function isCardsOwnLink(link: unknown, record: BoardWebpage): boolean {
  if (typeof link !== 'string' || link === '') return true;
  return record.type === 'url' ? decoded(link) === decoded(String(record.url)) : link.startsWith(HTML_CARD_LINK);
}

/** The canvas stores a link without its percent-encoding. */
function decoded(link: string): string {
  const text = percentDecoded(link) ?? link;
  return text === link ? text : decoded(text);
}

/** Answers why it could not be opened, or null. The record is from the file, where nothing has checked it. */
async function openWebpageRecord(record: BoardWebpage, root: string): Promise<string | null> {
  const uninspected = 'Failed to inspect webpage file';
  if (record.type === 'url' && record.url) {
    const url = normalizeHttpUrl(record.url);
    return url ? openTarget({ kind: 'url', url }, uninspected) : i18n.t('halden.board.invalidWebpageUrl');
  }
  const path = String(fieldsOf(record).path ?? '').trim();
  const isRelativeHtml = isHtmlPath(path) && !isAbsolutePath(path);
  return openTarget(isRelativeHtml ? resolveWorkspaceLink(path, root) : { kind: 'blocked' }, uninspected);
}

async function openTarget(target: BoardLinkTarget, uninspected: string): Promise<string | null> {
  if (target.kind === 'url') {
    const path = target.file && (await findFile(target.file));
    accountClient.openInBuiltInBrowser(path ? { path } : { url: target.url });
    return null;
  }
  if (target.kind !== 'path') return i18n.t('halden.board.invalidWebpagePath');
  for (const path of possiblePaths(target.path)) {
    const { code, data: exists, msg } = await fileOpsClient.exists(path);
    if (code !== 0) return msg || uninspected;
    if (!exists) continue;
    accountClient.openInBuiltInBrowser({ path });
    return null;
  }
  return i18n.t('halden.board.webpageNotFound', { path: target.displayPath });
}

async function findFile(linked: string): Promise<string | undefined> {
  const { data } = await fileOpsClient.infoBatch(possiblePaths(linked), SILENT);
  return possiblePaths(linked).find((path) => data?.[path]);
}

/** A "#" belongs to the file's name, or it begins the name of a place in the page. */
function possiblePaths(linked: string): string[] {
  return [...new Set([linked, linked.replace(/#[^/\\]*$/, '')])];
}
