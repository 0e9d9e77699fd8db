import type { OstrelResult } from './hub.ts';

/**
 * The pages of a hub list, one after another, up to the last or to the first that failed.
 * @param repeatedCursor The error text for a cursor that comes a second time, which would never end.
 */
export async function* hubPages<Item>(
  request: (cursor?: string) => Promise<OstrelResult<Item[]>>,
  repeatedCursor: string,
  firstCursor?: string,
): AsyncGenerator<OstrelResult<Item[]>, void> {
  const used = new Set<string | undefined>();
  let cursor = firstCursor;
  while (!used.has(cursor)) {
    used.add(cursor);
    const page = await request(cursor);
    yield page;
    if (page.code !== 0 || !page.nextCursor) return;
    cursor = page.nextCursor;
  }
  yield { code: -1, msg: repeatedCursor, data: null };
}
