import { release } from 'node:os';
import type { DesktopShell } from '@velmor/desktop-shell';

/** What a reader of the log needs to know about the program and the machine. */
export interface AppInfo {
  version: string;
  platform: string;
  arch: string;
  runtimeVersion: string;
  scriptEngineVersion: string;
  webEngineVersion: string;
  osVersion: string;
  locale: string;
}

export function getAppInfo(shell: Pick<DesktopShell, 'version' | 'versions' | 'locale'>): AppInfo {
  return {
    version: shell.version,
    platform: process.platform,
    arch: process.arch,
    runtimeVersion: shell.versions.shell,
    scriptEngineVersion: shell.versions.scriptRuntime,
    webEngineVersion: shell.versions.webEngine,
    osVersion: release(),
    locale: shell.locale,
  };
}
