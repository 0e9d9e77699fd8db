import { useEffect } from 'react';
import { useStableCallback } from '../../../shell/base/stable-callback.ts';
import { useWindowEvent } from '../../../shell/base/use-window-event.ts';
import type { OpenTarget } from '../../../shell/base/window-events.ts';
import { focusPageAfter } from '../../../side-panels/browser/focus-shown-page.ts';
import { useSidePanelTabs } from '../../../side-panels/panel/use-side-panel-tabs.ts';
import type { Selection } from './use-selection.ts';

export type SidePanelControls = ReturnType<typeof useSidePanel>['controls'];

/** The selection's side panel. Everything in the conversation that opens a file or a link ends here. */
export function useSidePanel({ sessionId, workspaceId, workingDir }: Selection, visible: boolean) {
  const panel = useSidePanelTabs(sessionId, workspaceId || null, workingDir);
  const { openFile, setFullscreen, toggle } = panel;
  const open = (target: OpenTarget) => void focusPageAfter(openFile(target));

  useWindowEvent('artifact:focus', ({ path }) => path && panel.showArtifact(path));
  useWindowEvent('artifact:list', panel.openArtifactListPage);
  useWindowEvent('browser:open-url-in-tab', ({ url, ...target }) => {
    // The link was clicked in the chat mode, which opens it.
    if (!visible) return;
    open({ ...target, url: target.path ? undefined : url, workspaceRoot: workingDir });
  });
  useEffect(() => {
    if (!visible) setFullscreen(false);
  }, [visible, setFullscreen]);

  return {
    panel,
    /** The part of the side panel that the session view needs. */
    controls: {
      open: panel.open,
      toggle: useStableCallback(() => {
        toggle();
        void focusPageAfter();
      }),
      onFileClick: useStableCallback((url: string, filename?: string, mime?: string) => {
        open({ url, filename, mime });
      }),
      onOpenFile: useStableCallback((path: string) => open({ path, workspaceRoot: workingDir })),
    },
  };
}
