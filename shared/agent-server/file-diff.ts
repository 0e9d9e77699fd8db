/** What the agent's file tools did to one file, from the first touch to the last. */
export interface FileDiff {
  /** Absolute path. */
  file: string;
  /** "" for a new file. */
  before: string;
  /** null for a deleted one. */
  after: string | null;
  additions: number;
  deletions: number;
  status: 'added' | 'modified' | 'deleted';
}
