/*
 * Answers the pages' smaller requests to the cloud and the desktop: the chat's model list, an
 * avatar upload, links to open, and pictures kept as local files. The one piece of state is the
 * model list last fetched. Requests are served from it, and a refresh replaces it and tells the
 * windows. Outcomes are records with a code, where 0 also covers a cancelled dialog or an empty
 * clipboard, both with null data. Pictures go through the temporary-file store, so a page receives
 * a path instead of bytes.
 */
import { openAsBlob } from 'node:fs';
import { basename } from 'node:path';
import type { DesktopShell } from '@velmor/desktop-shell';
import type { ActionResult } from '@velmor/shared/action-message';
import type { ChatModel, CloudResult, ImageFile } from '@velmor/shared/actions/account';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { success } from '../../core/channel/action-results.ts';
import type { PageAddressing } from '../../core/channel/page-addressing.ts';
import type { NetworkRecovery } from '../../core/life-cycle/network-recovery.ts';
import { requireRegularFile } from '../../core/local-files/regular-file.ts';
import type { TemporaryFiles } from '../../core/storage/temporary-files.ts';
import type { CloudApi } from './cloud-api.ts';

export interface GlobalManagerNeeds {
  cloudApi: CloudApi;
  shell: Pick<DesktopShell, 'dialogs' | 'system'>;
  pages: Pick<PageAddressing, 'broadcastToWindows'>;
  recovery: Pick<NetworkRecovery, 'register'>;
  temporaryFiles: Pick<TemporaryFiles, 'create' | 'fileOf'>;
  webOrigin: string;
  log: Logger;
}

/**
 * Fields beyond the two named ones travel through `cfileDownload` unchanged and return to the page
 * next to `filePath`.
 */
type Download = { fileKey: string; originalName: string; [key: string]: unknown };

const PICTURES = {
  name: '图片文件',
  extensions: ['jpg', 'jpeg', 'png', 'gif', 'bmp', 'webp', 'tiff', 'ico', 'svg'],
};
const JPEG_QUALITY = 90;

/** Small cloud and file services for the pages. */
export class GlobalManager {
  /** The models of the cloud chat, from their first arrival on. */
  private modelList: ChatModel[] | null = null;

  constructor(private readonly needs: GlobalManagerNeeds) {
    needs.recovery.register('chat-models', async (reason) => {
      // A list counts as present only when some entry has a non-blank model name. A cached empty
      // array is therefore fetched again once the network is back.
      if (this.modelList?.some(({ model }) => model?.trim())) return;
      needs.log.info(`[对话] 网络恢复(${reason})，模型为空，主动刷新模型列表`);
      await this.refreshModelList();
    });
  }

  async getModelList(): Promise<CloudResult<ChatModel[]>> {
    // An empty array is truthy, so an empty but successful answer is served from memory too, until
    // a refresh replaces it.
    return this.modelList ? { code: 0, data: this.modelList, msg: '' } : this.refreshModelList();
  }

  async refreshModelList(): Promise<CloudResult<ChatModel[]>> {
    const result = await this.needs.cloudApi.get<ChatModel[]>('/api/v1/model/list');
    // A failed fetch leaves the earlier list in place and hands its failure to the caller.
    if (result.code !== 0) return result;
    const modelList = result.data ?? [];
    this.modelList = modelList;
    // An empty list is stored but not announced.
    if (modelList.length > 0) {
      this.needs.pages.broadcastToWindows('chatModelListUpdated', { modelList }, (error) =>
        this.needs.log.warn('[对话] 广播模型列表失败:', messageOf(error)),
      );
    }
    return { code: 0, data: modelList, msg: '' };
  }

  async uploadAvatar(): Promise<CloudResult<{ avatar_url: string }>> {
    const { canceled, filePaths } = await this.needs.shell.dialogs.openFiles({ filters: [PICTURES] });
    const [path] = filePaths;
    if (canceled || !path) return { code: 0, data: null, msg: '用户取消选择' };
    try {
      // Inside the `try`, so a file that is turned down ends as code -1 and nothing is sent.
      await requireRegularFile(path);
      const form = new FormData();
      // The blob is backed by the file and read while the form is sent, so the file must stay
      // unchanged until then.
      form.append('file', await openAsBlob(path, { type: 'application/octet-stream' }), basename(path));
      // Without `await`, a rejected upload would leave the method past the `catch` below.
      return await this.needs.cloudApi.post('/api/v1/account/upload-avatar', form);
    } catch (error) {
      return { code: -1, data: null, msg: messageOf(error) };
    }
  }

  /** An address without a scheme belongs to the web chat. */
  openBrowser({ url }: { url: string }): ActionResult<unknown> {
    try {
      // The origin is joined with nothing in between: "/chat/7" gets it in front, while "mailto:"
      // and the like count as a scheme and stay as they are.
      const address = /^[a-z][a-z0-9+.-]*:/i.test(url) ? url : `${this.needs.webOrigin}${url}`;
      // Not awaited: the page gets its success before the system has opened anything, and a later
      // failure appears only in the log. The outer `catch` handles what is thrown at once.
      this.needs.shell.system
        .openExternal(address)
        .catch((error: unknown) => this.needs.log.error('打开链接失败:', error));
      return success(null);
    } catch (error) {
      return { code: -1, data: messageOf(error), msg: '打开链接失败' };
    }
  }

  fetchFileMeta({ key }: { key: string }): Promise<CloudResult> {
    return this.needs.cloudApi.get(`/api/v1/file/meta/${encodeURIComponent(key)}`);
  }

  /** Fetches a cloud file. Each display of a picture asks again, and gets the same file. */
  async cfileDownload(file: Download): Promise<CloudResult<Download & { filePath: string }>> {
    // Encoding keeps a slash or question mark in the key from changing the request's path.
    const answer = await this.needs.cloudApi.getBytes(`/api/v1/file/view/${encodeURIComponent(file.fileKey)}`);
    // Anything but bytes is the cloud's own result record, so it is passed on as it is.
    if (!(answer instanceof Uint8Array)) return answer;
    // The name comes from the cloud and becomes part of a path here.
    const extension = (file.originalName.split('.').pop() ?? '').replace(/[^\p{L}\p{N}]/gu, '');
    try {
      const filePath = this.needs.temporaryFiles.fileOf(answer, `.${extension}`);
      return success({ ...file, filePath });
    } catch (error) {
      return { code: -1, data: null, msg: messageOf(error) };
    }
  }

  /** Makes a file of the clipboard's image. Nothing is uploaded here. */
  async clipboardUpload(): Promise<ActionResult<ImageFile>> {
    const image = await this.needs.shell.system.readClipboardImage(JPEG_QUALITY);
    if (!image?.length) return { code: 0, data: null, msg: '剪切板中没有图片' };
    const filePath = this.storeClipboardImage(image);
    const data = { filePath, fileSize: image.length, fileExtension: 'jpg', originalName: basename(filePath) };
    return success(data);
  }

  /** Images from the same millisecond get different names. */
  private storeClipboardImage(image: Uint8Array): string {
    // Relies on `create` failing with EEXIST for a name in use. If clipboard_1000.jpg is there,
    // clipboard_1001.jpg is tried next. Any other error ends the loop, which would otherwise never
    // stop on a full disk.
    for (let time = Date.now(); ; time += 1) {
      try {
        return this.needs.temporaryFiles.create(`clipboard_${time}.jpg`, image);
      } catch (error) {
        if (fieldsOf(error).code !== 'EEXIST') throw error;
      }
    }
  }
}
