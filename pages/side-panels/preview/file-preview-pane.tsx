/*
 * Turns a workspace path or an external address into something that the file preview can show. An
 * address that is no local file goes to the preview directly, while a local file is first read
 * through the host. The file's version drives the reading: each new one starts another read, and
 * the result replaces what is shown. Until the first answer a spinner is visible, and a failed
 * read shows its message in place of the file.
 */
import { CircleAlert, File as FileIcon } from 'lucide-react';
import { useEffect, useState } from 'react';
import { FilePreview } from '../../conversation/file-preview/file-preview.tsx';
import type { PreviewFile } from '../../conversation/file-preview/preview-source.ts';
import { mimeTypeOf } from '../../session/model/artifacts/artifact-kinds.ts';
import { useDarkMode } from '../../shell/base/dark-mode.ts';
import { messageOf } from '../../shell/base/error-message.ts';
import { fileUrlToPath, pathBaseName, resolveAgainstBase, toAppFileUrlOfPath } from '../../shell/base/local-paths.ts';
import { i18n, useTranslation } from '../../shell/base/translation.ts';
import { isLargeFile } from '../../shell/host/large-file.ts';
import { callHost, SILENT } from '../../shell/host/page-bridge.ts';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { useFileVersion } from './use-file-version.ts';

interface FilePreviewPaneProps {
  /** Absolute, or relative to the workspace. Empty while an external preview is shown. */
  path: string;
  workspaceRoot?: string | null;
  /**
   * Takes precedence over `path` when both are given.
   */
  externalPreview?: { url: string; filename?: string; mime?: string } | null;
  /** The work panel's header has the controls for these, and the pane reads files through the host. */
  headless?: true;
  fileSessionId?: string | null;
  onReveal?(path: string): void;
  onCloseExternalPreview?(): void;
}

/**
 * Nothing leads back to `loading` within one mount, so a reread keeps the old content on screen
 * until its result is there.
 */
type LoadState = { status: 'loading' } | { status: 'error'; message: string } | { status: 'ready'; file: PreviewFile };

/** Shows one file, and its new content whenever a local one changes. The work panel draws the header above it. */
export function FilePreviewPane({ path, workspaceRoot, externalPreview }: FilePreviewPaneProps) {
  const { t } = useTranslation();
  if (!externalPreview && !path) {
    return <EmptyState icon={FileIcon} title={t('halden.filesPanel.selectFileToPreview')} />;
  }
  const { url = '', filename, mime } = externalPreview ?? {};
  // A `file:` address yields a path and is treated like a workspace file. For other addresses the
  // result is empty, and the next line passes them on unread.
  const localPath = externalPreview ? fileUrlToPath(url) : resolveAgainstBase(path, workspaceRoot);
  if (!localPath) return <ThemedPreview file={{ url, name: filename || 'file', type: mime }} />;
  const name = filename || pathBaseName(localPath);
  // The key remounts the reader for another path, so it starts with the spinner and not with the
  // previous file's content. A new version of the same path does not remount it.
  return <LocalFilePreview key={localPath} path={localPath} name={name} type={mime || mimeTypeOf(name)} />;
}

function LocalFilePreview({ path, name, type }: { path: string; name: string; type: string }) {
  const { t } = useTranslation();
  const [state, setState] = useState<LoadState>({ status: 'loading' });
  const version = useFileVersion(path);
  useEffect(() => {
    // Null means that no version is known yet. An empty version passes, so that a missing file is
    // still read and its error shown.
    if (version === null) return;
    // Set by the cleanup when the path or version changes or the pane goes away. A slower answer
    // to an earlier read then cannot overwrite a newer one.
    let abandoned = false;
    readLocalFile(path, name, type, version).then(
      (file) => abandoned || setState({ status: 'ready', file }),
      (error) => abandoned || setState({ status: 'error', message: messageOf(error) }),
    );
    return () => {
      abandoned = true;
    };
  }, [path, name, type, version]);

  if (state.status === 'loading') return <CenteredSpinner />;
  if (state.status === 'ready') return <ThemedPreview file={state.file} />;
  return <EmptyState failed icon={CircleAlert} title={state.message || t('halden.filesPanel.readFileFailed')} />;
}

function ThemedPreview({ file }: { file: PreviewFile }) {
  return <FilePreview files={[file]} index={0} theme={useDarkMode() ? 'dark' : 'light'} headless />;
}

/**
 * The version travels with the file because the address stays the same when the content changes.
 */
async function readLocalFile(path: string, name: string, type: string, version: string): Promise<PreviewFile> {
  const file = { url: toAppFileUrlOfPath(path), name, type, version };
  // Without `content` the preview has just the address to load from, and the bytes of a large file
  // are not sent through the host call.
  if (await isLargeFile(path)) return file;
  const { code, data, msg } = await callHost('filePreview:readLocal', { path }, SILENT);
  if (code === 404) throw new Error(i18n.t('halden.filesPanel.fileMissing'));
  // An answer without data is a failure even with code 0. If its message is empty, the pane falls
  // back to a general text.
  if (code !== 0 || !data) throw new Error(msg);
  return { ...file, content: new Blob([Uint8Array.from(data.buffer)], { type }) };
}
