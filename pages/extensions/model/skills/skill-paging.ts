import type { ActionResult } from '@velmor/shared/action-message';
import type { HubDictionaryItem, HubPaging, HubSource, OstrelResult } from '@velmor/shared/hub';
import { hubPages } from '@velmor/shared/hub-pages';
import { i18n } from '../../../shell/base/translation.ts';

const DICTIONARY_PAGE_SIZE = 100;

/** The second form is the answer when the host has no such action. */
type Answer<Item> = Promise<OstrelResult<Item[]> | ActionResult<null>>;

export interface FilledPage<Item> {
  items: Item[];
  nextCursor?: string;
}

/** The first page from the cursor on that has items: the hub may answer an empty page with a cursor. */
export async function nextFilledPage<Item>(
  request: (cursor?: string) => Answer<Item>,
  cursor?: string,
): Promise<FilledPage<Item>> {
  const failed = i18n.t('halden.skills.loadFailed');
  for await (const { code, msg, data, nextCursor } of hubPages<Item>(request, failed, cursor)) {
    if (code !== 0) throw new Error(msg || failed);
    if (data?.length) return { items: data, nextCursor: nextCursor ?? undefined };
  }
  return { items: [] };
}

/** All groups or all labels, in the order in which they are offered. */
export async function loadDictionary(
  request: (params: HubPaging) => Answer<HubDictionaryItem>,
  source: HubSource['source'],
): Promise<HubDictionaryItem[]> {
  const entries: HubDictionaryItem[] = [];
  const page = (cursor?: string) => request({ limit: DICTIONARY_PAGE_SIZE, cursor, source });
  for await (const { code, msg, data } of hubPages<HubDictionaryItem>(
    page,
    i18n.t('halden.skills.dictionaryPagingFailed'),
  )) {
    if (code !== 0) throw new Error(msg || i18n.t('halden.skills.dictionaryFailed'));
    entries.push(...(data ?? []));
  }
  return entries.sort((a, b) => a.sortOrder - b.sortOrder || a.name.localeCompare(b.name));
}
