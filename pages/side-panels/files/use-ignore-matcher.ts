import { useEffect, useState } from 'react';
import { useHalden } from '../../shell/state/halden-context.ts';
import type { CatalogNode, FileChangeEvent } from '../model/files/catalog-tree.ts';
import { EMPTY_MATCHER, IGNORE_FILE, ignoreMatcherOf } from '../model/files/ignore-rules.ts';

/** The rules of the workspace's ".gitignore", read again after each change of it. */
export function useIgnoreMatcher(
  tree: CatalogNode | null,
  events: readonly FileChangeEvent[],
  fileSessionId: string | null,
) {
  const client = useHalden((halden) => halden.client);
  const [matcher, setMatcher] = useState(EMPTY_MATCHER);
  const exists = tree?.children?.has(IGNORE_FILE) ?? false;
  const lastChange = events.findLast(({ path }) => path === IGNORE_FILE)?.seq;

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new `lastChange` means that the file has new content.
  useEffect(() => {
    if (!exists || !client || !fileSessionId) return setMatcher(EMPTY_MATCHER);
    let wanted = true;
    void client
      .readFileBatch(fileSessionId, [IGNORE_FILE])
      .then(({ items: [file] }) => (file?.ok ? ignoreMatcherOf(decodeText(file.contentBase64)) : EMPTY_MATCHER))
      // Without the rules, the tree shows all files.
      .catch(() => EMPTY_MATCHER)
      .then((read) => wanted && setMatcher(read));
    return () => {
      wanted = false;
    };
  }, [exists, client, fileSessionId, lastChange]);

  return matcher;
}

function decodeText(base64 = ''): string {
  return new TextDecoder().decode(Uint8Array.from(atob(base64), (character) => character.charCodeAt(0)));
}
