/*
 * Types both directions of a program update: the actions with which a page checks, downloads and
 * installs, and the messages in which the host reports events. Every action except the version
 * query answers with an `Outcome`; progress and stages travel apart from it, as messages.
 */
import type { DownloadProgress } from '../update-status.ts';
import type { PlainRequest } from './action.ts';

/** Checking and installing give the reason of a failure as `message`, downloading as `msg`. */
export type Outcome = { code: number; data?: null; message?: string; msg?: string };

/** The user has kept the program open, because a restart would interrupt running tasks. */
export const INSTALL_DECLINED = 1;

interface AppVersion {
  version: string;
  platform: 'mac' | 'win' | 'linux';
  arch: 'x64' | 'arm64';
  updateChannel: string;
  updateReleasePath: string;
  runtimeVersion: string;
  scriptEngineVersion: string;
  webEngineVersion: string;
}

/**
 * `HostActions` extends this, so a name declared here with a type that conflicts with another
 * domain's stops compiling there.
 */
export interface UpdaterActions {
  checkForUpdate: PlainRequest<{ manual?: boolean }, Outcome>;
  getAppVersion: PlainRequest<undefined, { code: number; data: AppVersion }>;
  downloadUpdate: PlainRequest<undefined, Outcome>;
  restartUpdate: PlainRequest<undefined, Outcome>;
  cancelUpdate: PlainRequest<undefined, Outcome>;
  installUpdate: PlainRequest<undefined, Outcome>;
}

export interface UpdaterMessages {
  'updater:menu-check': Record<string, never>;
  'updater:update-available': { version: string };
  'updater:update-not-available': { version: string };
  'updater:download-progress': DownloadProgress;
  'updater:download-paused': { reason: string };
  'updater:error': { message: string };
  'updater:update-downloaded': { version: string };
  'updater:install-progress': {
    /**
     * A closed set: a new stage must be added here before typed code can send it.
     */
    stage: 'stopping-services' | 'closing-browser' | 'destroying-views' | 'finalizing' | 'installing';
  };
}
