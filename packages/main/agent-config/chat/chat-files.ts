import { openAsBlob, statSync } from 'node:fs';
import { basename } from 'node:path';
import type { Dialogs } from '@velmor/desktop-shell';
import type { ActionResult } from '@velmor/shared/action-message';
import type { CloudResult, ImageFile } from '@velmor/shared/actions/account';
import type { CloudChatActions } from '@velmor/shared/actions/cloud-chat';
import type { Logger } from '../../core/base/host-logger.ts';
import { success } from '../../core/channel/action-results.ts';
import { requireRegularFile } from '../../core/local-files/regular-file.ts';
import type { CloudApi } from '../cloud/cloud-api.ts';

const ATTACHMENTS = { name: '图片文件', extensions: ['jpg', 'jpeg', 'png', 'pdf'] };
const LARGEST_ATTACHMENT_BYTES = 20_971_520;
/** The limit for slow requests to the cloud: large uploads, reading a file, transcribing speech. */
const LONG_TIMEOUT_MS = 180_000;

/** Lets the user choose a file for a question. Without a valid choice, `data` is null and `msg` gives the reason. */
export async function chooseChatFile(dialogs: Pick<Dialogs, 'openFiles'>): Promise<ActionResult<ImageFile>> {
  const { canceled, filePaths } = await dialogs.openFiles({ filters: [ATTACHMENTS] });
  const [filePath] = filePaths;
  if (canceled || !filePath) return { code: 0, data: null, msg: '用户取消选择' };
  const { size: fileSize } = statSync(filePath);
  if (fileSize > LARGEST_ATTACHMENT_BYTES) return { code: 0, data: null, msg: '文件过大，请调整后重试' };
  const fileExtension = filePath.split('.').pop() ?? '';
  return success({ filePath, fileExtension, fileSize, originalName: basename(filePath) });
}

/** Uploads an attachment and waits until the cloud has read it. */
export async function chatUploadFile(
  { filePath }: { filePath: string },
  cloudApi: Pick<CloudApi, 'get' | 'post'>,
  log: Logger,
): Promise<CloudResult<{ fileKey: string }>> {
  const failed = { code: -1, data: null, msg: '上传错误，请稍后重试' };
  try {
    await requireRegularFile(filePath);
    const form = new FormData();
    form.append('file', await openAsBlob(filePath, { type: 'application/octet-stream' }), basename(filePath));
    const { code, data } = await cloudApi.post<{ fileKey: string }>('/api/v1/file/upload', form, {
      timeout: LONG_TIMEOUT_MS,
    });
    const fileKey = data?.fileKey;
    if (code !== 0 || !fileKey) return failed;
    const path = `/api/v1/file/parse/${encodeURIComponent(fileKey)}`;
    const parsed = await cloudApi.get<{ fileKey: string }>(path, { timeout: LONG_TIMEOUT_MS });
    return parsed.code === 0 ? success({ fileKey }) : parsed;
  } catch (error) {
    // The file may have been deleted meanwhile.
    log.error('[对话] 上传附件失败:', error);
    return failed;
  }
}

/** Transcribes speech. */
export function audioToText(
  { buffer, mimeType, fileName }: CloudChatActions['audioToText']['params'],
  cloudApi: Pick<CloudApi, 'post'>,
): Promise<CloudResult<{ text: string }>> {
  const form = new FormData();
  form.append('file', new File([new Uint8Array(buffer)], fileName, { type: mimeType }));
  return cloudApi.post('/api/v1/chat/audioToText', form, { timeout: LONG_TIMEOUT_MS });
}
