/*
 * Everything in the conversation that opens a file or a link ends here. For now they go to the system's programs; the
 * side panel replaces this module.
 */
import { useMemo } from 'react';
import { useSessionArtifacts } from '../../../conversation/artifacts/use-session-artifacts.ts';
import { useStableCallback } from '../../../shell/base/stable-callback.ts';
import { useWindowEvent } from '../../../shell/base/use-window-event.ts';
import type { OpenTarget } from '../../../shell/base/window-events.ts';
import { openWithSystem } from '../../model/surface/system-opener.ts';

/** @param showFileList Shows the files that the session has worked on. */
export function useFileOpening(workingDir: string, showFileList: () => void) {
  const openFile = (target: OpenTarget) => void openWithSystem(target, workingDir);
  useWindowEvent('artifact:focus', ({ path, inPanelOnly }) => {
    if (!inPanelOnly) openFile({ path });
  });
  useWindowEvent('browser:open-url-in-tab', openFile);
  useWindowEvent('artifact:list', showFileList);
  return {
    onFileClick: useStableCallback((url: string, filename?: string, mime?: string) =>
      openFile({ url, filename, mime }),
    ),
    onOpenFile: useStableCallback((path: string) => openFile({ path })),
  };
}

/** The list behind "view all artifacts". The recent files alone would lack whatever a command has produced. */
export function useFileList(sessionId: string | null, recentFiles: readonly string[]): string[] {
  const { artifacts } = useSessionArtifacts(sessionId);
  return useMemo(() => [...new Set([...artifacts.map(({ path }) => path), ...recentFiles])], [artifacts, recentFiles]);
}
