import type { ActionResult } from '@velmor/shared/action-message';
import type { ImageFile } from '@velmor/shared/actions/account';
import { createContext, type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import { toAppFileUrlOfPath } from '../../shell/base/local-paths.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { fileOpsClient } from '../../shell/host/file-ops-client.ts';
import { useHubEvent, useSignOut } from '../../shell/host/hub-event.ts';
import { SILENT } from '../../shell/host/page-bridge.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { readUnsentText, writeUnsentText } from '../../shell/host/unsent-texts.ts';
import { toast } from '../../shell/kit/toast.ts';
import { useProvided } from '../../shell/state/provided.ts';
import type { ChatAttachment, CloudFileMeta } from '../model/attachment.ts';
import { classicChatApi } from '../model/classic-chat-api.ts';

interface FileState {
  /** The attachments of the next question. */
  fileList: ChatAttachment[];
  setFileList(files: ChatAttachment[]): void;
  /** True while a paste is being read. After that `fileList` shows its files, and which are being uploaded. */
  uploading: boolean;
  showPreview: boolean;
  setShowPreview(shown: boolean): void;
  imageName: string;
  /** Empty while the file is being downloaded. */
  imageUrl: string;
  /** Lets the user choose a file. */
  handleFileUpload(): Promise<void>;
  /** Adds the pictures that were copied as files, else the image from the clipboard. */
  handleClipboardUpload(pictures: readonly File[]): Promise<void>;
  handleFileRemove(file: Pick<ChatAttachment, 'filePath'>): void;
  /** Shows an uploaded file in the preview panel. */
  handleFileClick(file: ChatAttachment | CloudFileMeta): Promise<void>;
  handlePreviewClose(): void;
}

const FileContext = createContext<FileState | null>(null);
/** What the host's dialog lets the user choose, "tool.uploadHint" says. */
const ACCEPTED_PICTURE = /\.(?:jpe?g|png)$/i;
const LARGEST_FILE_BYTES = 20_971_520;
const STORED_NAME = 'chat-files';
const NO_PREVIEW = { shown: false, name: '', url: '' };

/**
 * The attachments of the cloud chat. Like the question's text, the uploaded ones are also stored, for a reload and a
 * restart. This code is loaded before the login view shows, so it may not import the kit's
 * views.
 */
export function FileProvider({ children }: { children: ReactNode }) {
  const { t } = useTranslation();
  const [fileList, setFileList] = useState(storedFiles);
  /** Pastes whose files are not in the list yet. */
  const [unlisted, setUnlisted] = useState(0);
  const [preview, setPreview] = useState(NO_PREVIEW);
  /** The latest upload of each file in the list, by its path. */
  const uploads = useRef(new Map<string, symbol>());
  const latestPreview = useRef(0);

  const operations = useMemo(() => {
    const replaceFiles = (files: ChatAttachment[]) => {
      const kept = files.map(({ filePath }) => filePath);
      for (const path of uploads.current.keys()) if (!kept.includes(path)) uploads.current.delete(path);
      setFileList(files);
    };
    const handleFileRemove = ({ filePath }: Pick<ChatAttachment, 'filePath'>) => {
      uploads.current.delete(filePath);
      setFileList((list) => list.filter((each) => each.filePath !== filePath));
    };
    const addFile = async (
      { filePath, fileExtension, fileSize, originalName = '' }: ImageFile,
      isTemporary = false,
    ) => {
      const upload = Symbol(filePath);
      uploads.current.set(filePath, upload);
      const added = { filePath, fileExtension, fileSize, originalName, isTemporary, status: 0, fileKey: '' };
      const replace = (file: ChatAttachment) => (list: ChatAttachment[]) =>
        list.map((each) => (each.filePath === filePath ? file : each));
      // A file that is chosen again may have been changed since.
      setFileList((list) =>
        list.some((each) => each.filePath === filePath) ? replace(added)(list) : [...list, added],
      );
      const uploaded = await classicChatApi.chatUploadFile({ filePath }, SILENT).catch(logged);
      // The user may have removed the file meanwhile, or chosen it again.
      if (uploads.current.get(filePath) !== upload) return;
      const fileKey = uploaded?.code === 0 && uploaded.data?.fileKey;
      if (fileKey) return setFileList(replace({ ...added, status: 1, fileKey }));
      handleFileRemove({ filePath });
      toast.error(uploaded?.msg || t('fileOps.uploadFailed'));
    };
    const addChosenFile = async (
      { code, data, msg }: ActionResult<ImageFile> | ActionResult<null>,
      isTemporary?: boolean,
    ) => {
      if (code !== 0) return;
      if (!data) return toast.error(msg);
      await addFile(data, isTemporary);
    };
    const untilFound = <T,>(files: Promise<T>) => {
      setUnlisted((count) => count + 1);
      return files.finally(() => setUnlisted((count) => count - 1));
    };
    const closePreview = () => {
      latestPreview.current += 1;
      setPreview(NO_PREVIEW);
    };

    return {
      setFileList: replaceFiles,
      handleFileRemove,
      async handleFileUpload() {
        // Neither a question nor another choice waits for the dialog: it may lie behind the window, forgotten.
        try {
          await addChosenFile(await classicChatApi.chooseChatFile());
        } catch (error) {
          logged(error);
          toast.error(t('fileOps.uploadFailed'));
        }
      },
      async handleClipboardUpload(pictures: readonly File[]) {
        try {
          const copied = await untilFound(copiedFiles(pictures));
          if (!Array.isArray(copied)) return await addChosenFile(copied, true);
          const accepted = copied.filter(
            ({ filePath, fileSize }) => ACCEPTED_PICTURE.test(filePath) && fileSize <= LARGEST_FILE_BYTES,
          );
          if (accepted.length < copied.length) toast.error(t('tool.uploadHint'));
          await Promise.all(accepted.map((file) => addFile(file)));
        } catch (error) {
          logged(error);
          toast.error(t('fileOps.uploadFailed'));
        }
      },
      async handleFileClick(file: ChatAttachment | CloudFileMeta) {
        latestPreview.current += 1;
        const asked = latestPreview.current;
        const { originalName, fileExtension } = file;
        const name = originalName || fileExtension || '';
        setPreview({ shown: true, name, url: '' });
        const reply = await classicChatApi.cfileDownload({ ...file }, SILENT).catch(logged);
        // The user may have closed the preview meanwhile, or opened another file.
        if (asked !== latestPreview.current) return;
        const path = reply?.code === 0 && reply.data?.filePath;
        if (path) return setPreview({ shown: true, name, url: toAppFileUrlOfPath(path) });
        toast.error(t('fileOps.previewFailed'));
        closePreview();
      },
      setShowPreview: (shown: boolean) => setPreview((before) => ({ ...before, shown })),
      handlePreviewClose: closePreview,
    };
  }, [t]);

  useEffect(() => {
    const uploaded = fileList.filter(({ status }) => status === 1);
    writeUnsentText(STORED_NAME, uploaded.length > 0 ? uploaded : null);
  }, [fileList]);
  useEffect(() => {
    void missingFiles(storedFiles()).then((missing) => missing.forEach(operations.handleFileRemove), logged);
  }, [operations]);
  useSignOut(operations.handlePreviewClose);
  useHubEvent('otherUserSignedIn', () => operations.setFileList([]));

  const state = useMemo<FileState>(() => {
    const { shown: showPreview, name: imageName, url: imageUrl } = preview;
    return { ...operations, fileList, uploading: unlisted > 0, showPreview, imageName, imageUrl };
  }, [operations, fileList, unlisted, preview]);
  return <FileContext value={state}>{children}</FileContext>;
}

export function useFileContext(): FileState {
  return useProvided(FileContext, 'useFileContext must be used within a FileProvider');
}

function storedFiles(): ChatAttachment[] {
  const stored = readUnsentText(STORED_NAME);
  return Array.isArray(stored) ? stored : [];
}

/** Those that the user has deleted or moved since. */
async function missingFiles(files: ChatAttachment[]): Promise<ChatAttachment[]> {
  const own = files.filter(({ isTemporary }) => !isTemporary);
  if (own.length === 0) return [];
  const { data } = await fileOpsClient.infoBatch(
    own.map(({ filePath }) => filePath),
    SILENT,
  );
  return own.filter(({ filePath }) => data?.[filePath] === false);
}

/** The copied picture files. Without any, the host's reply with the image from the clipboard, such as a screenshot. */
async function copiedFiles(pictures: readonly File[]) {
  const files = (await Promise.all(pictures.map(copiedFile))).filter((file) => file !== null);
  return files.length > 0 ? files : classicChatApi.clipboardUpload();
}

/** Null for a picture without a file. */
async function copiedFile(picture: File): Promise<ImageFile | null> {
  const filePath = await classicChatApi.localPathOf(picture);
  const { name: originalName, size: fileSize } = picture;
  return filePath ? { filePath, fileExtension: originalName.split('.').pop() ?? '', fileSize, originalName } : null;
}

const logged = (error: unknown) => rendererLogger.error('[FileProvider]', error);
