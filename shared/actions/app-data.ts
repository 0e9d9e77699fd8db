import type { Request } from './action.ts';

export interface CleanupEntry {
  /** Relative to the user-data folder. */
  name: string;
  path: string;
  sizeBytes: number;
  /** What clearing the caches deletes of it. Absent when that is all of it. */
  cacheBytes?: number;
  category: 'auto-safe' | 'needs-confirm';
  description: string;
}

export interface CleanupResult {
  name: string;
  success: boolean;
  error?: string;
}

/** What the program keeps on this machine: removing it, and sending its logs along with a report. */
export interface AppDataActions {
  'app:get-cleanup-inventory': Request<undefined, CleanupEntry[]>;
  'app:cleanup-data': Request<{ targets: string[]; quitAfter?: boolean }, CleanupResult[]>;
  'feedback:submit': Request<{ content?: string }, { success: boolean; fileKey?: string }>;
}
