import { useCallback, useMemo, useState } from 'react';
import {
  filesUsedByTools,
  MAX_RECENT_FILES,
  type MessageWithTools,
  recentFilesKey,
  recentPath,
  uniquePaths,
} from '../model/prompt/recent-files.ts';
import { readStoredNameList, writeStoredNameList } from '../model/prompt/stored-names.ts';

const MAX_STORED_FILES = 30;

/** The files that this session's tools and this workspace's prompts used last, relative to the root. */
export function useRecentFiles(
  messages: readonly MessageWithTools[],
  workspaceId: string | null | undefined,
  workspaceRoot: string | null | undefined,
): { recentFiles: string[]; pushUsed: (path: string) => void } {
  // By workspace id. They outlast a storage that refuses to write.
  const [pushed, setPushed] = useState<Record<string, string[]>>({});
  const stored = useMemo(() => storedFiles(pushed, workspaceId), [pushed, workspaceId]);

  // Every streamed token creates a new list of messages. Comparing the paths as one text keeps the result's identity.
  const serialized = useMemo(() => {
    const paths = [...filesUsedByTools(messages, workspaceRoot), ...stored.slice(0, MAX_RECENT_FILES)];
    return JSON.stringify(uniquePaths(paths).slice(0, MAX_RECENT_FILES));
  }, [messages, workspaceRoot, stored]);
  const recentFiles = useMemo((): string[] => JSON.parse(serialized), [serialized]);

  const pushUsed = useCallback(
    (path: string) => {
      const used = recentPath(path, workspaceRoot);
      if (!workspaceId || used === '') return;
      setPushed((lists) => {
        const paths = uniquePaths([used, ...storedFiles(lists, workspaceId)]).slice(0, MAX_STORED_FILES);
        writeStoredNameList(recentFilesKey(workspaceId), paths, sessionStorage);
        return { ...lists, [workspaceId]: paths };
      });
    },
    [workspaceId, workspaceRoot],
  );

  return { recentFiles, pushUsed };
}

function storedFiles(pushed: Record<string, string[]>, workspaceId: string | null | undefined): string[] {
  if (!workspaceId) return [];
  return pushed[workspaceId] ?? readStoredNameList(recentFilesKey(workspaceId), sessionStorage);
}
