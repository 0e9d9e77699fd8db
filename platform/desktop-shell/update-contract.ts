import type { Language } from '@velmor/shared/actions/window';
import type { DownloadProgress } from '@velmor/shared/update-status';
import type { EventSource } from './shell.ts';

/** The connections of the update client. Nothing is cached, and a failure has the system's code in its message. */
export interface UpdateNetwork {
  /** The body of a successful answer. Any other status fails. */
  get(url: string, signal: AbortSignal): AsyncIterable<Uint8Array>;
}

export interface UpdateClientOptions {
  /** The folder on the update server that holds "latest.json" and the package. */
  feedUrl: string;
  /** The top folder of the running version, with its "package.json". */
  versionFolder: string;
  network: UpdateNetwork;
  /** Whether a version of the feed is newer than the running one. */
  isNewer(version: string): boolean;
  /** The language of the error messages for the user. */
  language(): Language;
}

export interface UpdateEvents {
  'update-available': { version: string };
  'update-not-available': undefined;
  /** The first comes before the server has answered. After the last, the package is still checked and unpacked. */
  'download-progress': DownloadProgress;
  'update-downloaded': { version: string };
  /** Every failure of a check or a download. That of a cancelled download has the name "CancellationError". */
  error: Error;
  'before-quit-for-update': undefined;
}

/** Finds, downloads and installs a newer version. It never downloads on its own. */
export interface UpdateClient extends EventSource<UpdateEvents> {
  /** Null when there is no update. */
  check(): Promise<{ version: string } | null>;
  /** Downloads what the last check found, in place of a running download. It is installed when the program ends. */
  download(cancellation: AbortSignal): Promise<void>;
  hasDownloadedUpdate(): boolean;
  /** Installs the downloaded update, asks the shell to quit, and starts the new version afterwards. */
  quitAndInstall(): void;
}
