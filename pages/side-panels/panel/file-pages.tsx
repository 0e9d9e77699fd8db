/*
 * Draws the two kinds of page that preview a file: the shared files page with its tree, and the
 * page of a single artifact. Both put a header above the same preview pane and resolve paths
 * against the workspace of the panel's scope. The files page takes its selection from the panel's
 * state, and a choice in the tree is written back there, which changes header and preview
 * together. An artifact page gets its path from outside and goes away when the user goes back.
 */
import { Folder, Globe } from 'lucide-react';
import { isHtmlPath, localPathOfAddress, resolveAgainstBase } from '../../shell/base/local-paths.ts';
import { revealText } from '../../shell/base/platform.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { callHost } from '../../shell/host/page-bridge.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { useHalden } from '../../shell/state/halden-context.ts';
import { focusPageAfter } from '../browser/focus-shown-page.ts';
import { FilesPanel } from '../files/files-panel.tsx';
import { useCatalogTree } from '../files/use-catalog-tree.ts';
import { useFileSession } from '../files/use-file-session.ts';
import type { SidePanelState } from '../model/side-panel-store.ts';
import { FilePreviewPane } from '../preview/file-preview-pane.tsx';
import { PreviewHeader } from './preview-header.tsx';

/** The tree beside the previewed file. All files pages share it, and it keeps its state while it is not `shown`. */
export function FilesPage({ state, shown }: { state: SidePanelState; shown: boolean }) {
  const { t } = useTranslation();
  const { selectedPath, externalPreview } = state;
  // Without a workspace the root is "", because the hooks and panels below take a string.
  const root = state.scope.workspacePath ?? '';
  // `refresh` is split off because the rest is spread over `FilesPanel`, which gets it as
  // `onRefresh` without the promise.
  const { refresh, ...catalog } = useCatalogTree(root, shown);
  // Follows the open panel and not `shown`, so a change to another tab does not alter what the
  // hook is given.
  const fileSession = useFileSession(state.open);
  // Hooks must run on each render, so a missing selection is passed on as "" and not skipped.
  const localPath = useLocalPath(selectedPath ?? '', root);

  return (
    <div hidden={!shown} className="flex h-full">
      <div className="flex min-w-0 flex-1 flex-col">
        {(selectedPath || externalPreview) && (
          <PreviewHeader
            title={selectedPath ?? externalPreview?.filename ?? t('halden.filesPanel.externalFile')}
            path={selectedPath}
            openWithPath={externalPreview ? localPathOfAddress(externalPreview.url) : localPath}
            onBack={state.popPreview}
          />
        )}
        <div className="min-h-0 flex-1">
          {shown && (
            <FilePreviewPane
              key={state.activePageId}
              path={selectedPath ?? ''}
              workspaceRoot={root}
              fileSessionId={fileSession.sessionId}
              onReveal={reveal}
              externalPreview={externalPreview}
              onCloseExternalPreview={() => state.setExternalPreview(null)}
              headless
            />
          )}
        </div>
      </div>
      <div className="flex w-[42%] max-w-80 shrink-0 flex-col border-line border-l">
        {fileSession.error && (
          <p role="alert" className="select-text bg-bad-soft px-3 py-2 text-bad text-cap wrap-anywhere">
            {t('halden.filesPanel.fileSessionError', { error: fileSession.error })}
          </p>
        )}
        <FilesPanel
          {...catalog}
          onRefresh={() => void refresh()}
          selectedPath={selectedPath}
          onSelect={state.setSelectedPath}
          fileSessionId={fileSession.sessionId}
          workspaceRoot={root}
          onReveal={reveal}
        />
      </div>
    </div>
  );
}

/**
 * The back button closes the whole page, since there is no tree or earlier preview to return to.
 * The path may be relative to the workspace, so it is resolved before it is revealed, while the
 * preview gets path and root separately.
 */
export function ArtifactPage({ state, pageId, path }: { state: SidePanelState; pageId: string; path: string }) {
  const { t } = useTranslation();
  const root = state.scope.workspacePath ?? '';
  const localPath = useLocalPath(path, root);
  return (
    <div className="flex h-full flex-col">
      <PreviewHeader title={path} path={path} openWithPath={localPath} onBack={() => state.closePage(pageId)}>
        <IconButton
          size={28}
          title={t(revealText('halden.filesPanel.revealInFinderText'))}
          onClick={() => reveal(resolveAgainstBase(path, root))}
        >
          <Folder size={14} />
        </IconButton>
        {isHtmlPath(path) && (
          <IconButton
            size={28}
            title={t('halden.filesPanel.openInBrowser')}
            onClick={() => void focusPageAfter(state.openFile({ path, kind: 'website', workspaceRoot: root }))}
          >
            <Globe size={14} />
          </IconButton>
        )}
      </PreviewHeader>
      <div className="min-h-0 flex-1">
        <FilePreviewPane path={path} workspaceRoot={root} onReveal={reveal} headless />
      </div>
    </div>
  );
}

export function reveal(path: string): void {
  // An empty path does nothing. The call is not awaited, so the caller learns nothing about its
  // result.
  if (path) void callHost('revealInFinder', { path });
}

/** The absolute path of a workspace's file, or "" when the workspace is not on this machine. */
function useLocalPath(path: string, root: string): string {
  // The type is that of the selected workspace. If no workspace has the selected id, the type is
  // undefined and the result is "", as for a workspace that is not local.
  const type = useHalden(
    ({ workspaces, selectedWsId }) => workspaces.find(({ id }) => id === selectedWsId)?.workspaceType,
  );
  return type === 'local' ? resolveAgainstBase(path, root) : '';
}
