import { textList } from '../../../shell/base/text-values.ts';

/** A JSON list of texts in the page's storage. What cannot be read counts as empty. */
export function readStoredNameList(key: string, storage: Storage = localStorage): string[] {
  try {
    return textList(JSON.parse(storage.getItem(key) ?? '[]'));
  } catch {
    return [];
  }
}

export function writeStoredNameList(key: string, names: readonly string[], storage: Storage = localStorage): void {
  try {
    storage.setItem(key, JSON.stringify(names));
  } catch {
    // These lists only order suggestions: a full storage must not fail the user's action.
  }
}
