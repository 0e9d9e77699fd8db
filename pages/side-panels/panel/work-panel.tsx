/*
 * Puts the whole side panel together: the header, the area for the shown page and the handle for
 * its width. One page is chosen from the state, and its type decides which part becomes visible.
 * The browser area and the files page stay mounted and are told whether they are shown, while the
 * other kinds are built by `PageBody` on demand. The panel also follows the conversation's
 * requests to open an artifact.
 */
import { PanelRight } from 'lucide-react';
import { memo, type Ref, useEffect } from 'react';
import { useSessionArtifacts } from '../../conversation/artifacts/use-session-artifacts.ts';
import { cn } from '../../shell/base/class-names.ts';
import { relativeToRoot, resolveAgainstBase } from '../../shell/base/local-paths.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { BoardEditor } from '../board/board-editor.tsx';
import { BrowserArea } from '../browser/browser-area.tsx';
import { focusPageAfter } from '../browser/focus-shown-page.ts';
import { noteKey } from '../model/browser/typing.ts';
import { activePageOf } from '../model/page-list.ts';
import { conversationMinWidth, sidePanelMinWidth } from '../model/panel-width.ts';
import type { SidePanelPage } from '../model/side-panel-page.ts';
import type { SidePanelState } from '../model/side-panel-store.ts';
import { ArtifactsPanel } from '../preview/artifacts-panel.tsx';
import { ArtifactPage, FilesPage, reveal } from './file-pages.tsx';
import { PanelHeader } from './panel-header.tsx';
import { PanelResizeHandle } from './panel-resize-handle.tsx';

/** In a row too narrow for both, the conversation is hidden. */
const MAX_WIDTH = `min(100%, max(100% - ${conversationMinWidth}px, ${sidePanelMinWidth}px))`;

export interface WorkPanelProps {
  state: SidePanelState;
  /** Receives the element over which the browser host lays the active tab. */
  browserSlotRef: Ref<HTMLDivElement>;
}

/** The panel beside the conversation. The browser area and the file tree keep their state while it is closed. */
export const WorkPanel = memo(function WorkPanel({ state, browserSlotRef }: WorkPanelProps) {
  const { t } = useTranslation();
  const { open, covering, pages } = state;
  // An open panel without an active page falls back to its first one, and with no pages it shows
  // the empty state. A closed panel has no shown page, so the browser area and the files page
  // count as hidden.
  const shown = open ? (activePageOf(state) ?? pages[0]) : undefined;
  useArtifactFocus(state);

  // Keys are noted in the capture phase, before an element inside can stop the event. When the
  // panel covers the conversation it has no width of its own and no handle, because it fills the
  // row. The key on `PageBody` gives each page a fresh start, so that two boards do not share
  // state.
  return (
    <section
      data-side-panel
      data-view-controls={shown?.type === 'browser' || undefined}
      aria-label={t('halden.workPanel.title')}
      hidden={!open}
      style={covering ? undefined : { width: state.width, maxWidth: MAX_WIDTH }}
      className={cn('relative flex flex-col bg-surface', covering ? 'min-w-0 flex-1' : 'shrink-0 border-line border-l')}
      onKeyDownCapture={({ target, nativeEvent }) => target instanceof Element && noteKey(target, nativeEvent)}
    >
      {open && <PanelHeader state={state} shownId={shown?.id} />}
      <div className="min-h-0 flex-1">
        <BrowserArea state={state} visible={shown?.type === 'browser'} slotRef={browserSlotRef} />
        {pages.some(({ type }) => type === 'files') && <FilesPage state={state} shown={shown?.type === 'files'} />}
        {shown && <PageBody key={shown.id} page={shown} state={state} />}
        {open && !shown && <EmptyState icon={PanelRight} title={t('halden.workPanel.emptyPage')} />}
      </div>
      {open && !covering && <PanelResizeHandle width={state.width} onResize={state.setWidth} />}
    </section>
  );
});

/** The pages that exist only while they are shown. */
function PageBody({ page, state }: { page: SidePanelPage; state: SidePanelState }) {
  const { workspacePath: root = '', workspaceId, sessionId } = state.scope;
  // The paths are checked before the type. What is left after them is the list of artifacts, or a
  // browser or files page, for which null is right because `WorkPanel` draws those itself.
  if (page.artifactPath) return <ArtifactPage state={state} pageId={page.id} path={page.artifactPath} />;
  // The editor works with an absolute path, while the page keeps one relative to the workspace. So
  // a new name is converted back, and a path for which there is no relative form is kept as it is.
  if (page.boardPath) {
    return (
      <BoardEditor
        path={resolveAgainstBase(page.boardPath, root)}
        workspaceRoot={root}
        workspaceId={workspaceId}
        sessionId={sessionId}
        onRenamed={(path) => state.renameBoardPage(page.id, relativeToRoot(path, root) ?? path)}
      />
    );
  }
  if (page.type !== 'artifact-list') return null;
  // Revealing needs an absolute path, so the path is resolved first. Opening takes the path and
  // the root separately.
  return (
    <ArtifactsPanel
      workspaceRoot={root}
      onReveal={(path) => reveal(resolveAgainstBase(path, root))}
      onPreview={(path) => void focusPageAfter(state.openFile({ path, workspaceRoot: root }))}
    />
  );
}

/** Opens the artifact that the conversation points at. A path that is no artifact of the session opens nothing. */
function useArtifactFocus({ focusArtifactPath, setFocusArtifactPath, openFile, scope }: SidePanelState): void {
  const { artifacts } = useSessionArtifacts(scope.sessionId);
  useEffect(() => {
    if (!focusArtifactPath) return;
    const artifact = artifacts.find(({ path }) => path === focusArtifactPath);
    // The request is cleared before the result is looked at, so it is used up even if no artifact
    // matches. The effect then runs again with null and stops at its first line. Without this, a
    // later change of the artifacts would open the same file again.
    setFocusArtifactPath(null);
    if (!artifact) return;
    const { path, kind } = artifact;
    // The focus moves after the file has been opened, since the page that should get it may not
    // exist before.
    void focusPageAfter(openFile({ path, kind, workspaceRoot: scope.workspacePath }));
  }, [focusArtifactPath, setFocusArtifactPath, openFile, artifacts, scope]);
}
