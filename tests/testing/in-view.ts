import type { Locator } from 'playwright-core';

/** Whether the user sees the whole row, and not only a part or another element over it. */
export function isInView(row: Locator): Promise<boolean> {
  return row.evaluate((element) => {
    const { left, top, bottom } = element.getBoundingClientRect();
    const shownAt = (y: number) => element.contains(element.ownerDocument.elementFromPoint(left + 20, y));
    return shownAt(top + 2) && shownAt(bottom - 2);
  });
}
