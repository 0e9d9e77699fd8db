import type { ActionResult } from '@velmor/shared/action-message';
import { createContext, type ReactNode, useMemo, useState } from 'react';
import { type MessageKey, useTranslation } from '../base/translation.ts';
import { fileOpsClient } from '../host/file-ops-client.ts';
import { useProvided } from './provided.ts';

/** The message for a failure that the host does not explain. */
const FAILURES = {
  read: 'fileOps.readFailed',
  create: 'fileOps.createFailed',
  modify: 'fileOps.modifyFailed',
  delete: 'fileOps.deleteFailed',
  rename: 'fileOps.renameFailed',
  move: 'fileOps.moveFailed',
  copy: 'fileOps.copyFailed',
  list: 'fileOps.listFailed',
  info: 'fileOps.getInfoFailed',
  mkdir: 'fileOps.mkdirFailed',
  search: 'fileOps.searchFailed',
  setWorkingDir: 'fileOps.setWorkingDirFailed',
  selectFile: 'common.requestFailed',
  clearHistory: 'common.requestFailed',
} as const satisfies Partial<Record<keyof typeof fileOpsClient, MessageKey>>;

type FileOperations = Pick<typeof fileOpsClient, keyof typeof FAILURES>;

interface FileOps extends FileOperations {
  /** Empty until a view sets it. */
  workingDirectory: string;
  /** The host keeps none. */
  operationHistory: readonly unknown[];
  /** Whether an operation is running. */
  isLoading: boolean;
  /** Why the last operation failed; null when it succeeded. */
  error: string | null;
}

const FileOpsContext = createContext<FileOps | null>(null);
const NO_HISTORY: readonly unknown[] = [];

/** The files of this machine for views that also show whether an operation runs or has failed. */
export function FileOpsProvider({ children }: { children: ReactNode }) {
  const { t } = useTranslation();
  const [workingDirectory, setWorkingDirectory] = useState('');
  const [running, setRunning] = useState(0);
  const [error, setError] = useState<string | null>(null);

  const operations = useMemo(() => {
    const watched = (name: keyof FileOperations) => {
      const operation = fileOpsClient[name] as (...args: unknown[]) => Promise<ActionResult<unknown>>;
      return async (...args: unknown[]) => {
        setRunning((count) => count + 1);
        try {
          const result = await operation(...args);
          setError(result.code === 0 ? null : result.msg || t(FAILURES[name]));
          return result;
        } finally {
          setRunning((count) => count - 1);
        }
      };
    };
    const names = Object.keys(FAILURES) as (keyof FileOperations)[];
    // Each has the parameters and the result of the client's own operation.
    const all = Object.fromEntries(names.map((name) => [name, watched(name)])) as unknown as FileOperations;
    return {
      ...all,
      async setWorkingDir(dirPath: string) {
        const result = await all.setWorkingDir(dirPath);
        if (result.code === 0 && result.data) setWorkingDirectory(result.data.workingDirectory);
        return result;
      },
    };
  }, [t]);

  const value = useMemo<FileOps>(
    () => ({ ...operations, workingDirectory, operationHistory: NO_HISTORY, isLoading: running > 0, error }),
    [operations, workingDirectory, running, error],
  );
  return <FileOpsContext value={value}>{children}</FileOpsContext>;
}

/** @public */
export function useFileOps(): FileOps {
  return useProvided(FileOpsContext, 'useFileOps must be used within a FileOpsProvider');
}
