import { createContext, use } from 'react';

/** The folder against which the relative paths of the shown conversation are resolved. */
export const WorkingDirContext = createContext('');

export function useWorkingDir(): string {
  return use(WorkingDirContext);
}
