export interface DownloadProgress {
  percent: number;
  /** Bytes, as is `total`. */
  transferred: number;
  total: number;
  bytesPerSecond: number;
}

/** What the update window shows. The host sends it whole, on the channel "update-status". */
export interface UpdateStatus {
  type: 'checking' | 'downloading' | 'not-available' | 'error';
  version: string | null;
  currentVersion: string;
  error: string | null;
  progress?: DownloadProgress;
}
