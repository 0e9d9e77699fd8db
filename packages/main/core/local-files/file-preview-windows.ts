import { existsSync, statSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import type { ShellWindow, WindowSystem } from '@velmor/desktop-shell';
import { existingPathOf } from '@velmor/shared/existing-path';
import type { Logger } from '../base/host-logger.ts';
import type { ActionDispatcher } from '../channel/action-dispatcher.ts';
import { Refusal, resultOf } from '../channel/action-results.ts';
import type { TemporaryFiles } from '../storage/temporary-files.ts';
import { resolveAppFile } from './appfile-handler.ts';

const DATA_URL_HEAD = /^data:[^;,]*(;base64)?,/;
/** The reply takes up to four characters for each byte, and the browser ends at a message of about 100 MB. */
const MAX_READ_BYTES = 16 * 1024 * 1024;

interface PreviewRequest {
  url: string;
  name?: string;
  type?: string;
}

interface PreviewWindow {
  window: ShellWindow;
  loaded: Promise<void>;
  /** The file's state when its page began to load it. */
  version: string;
}

export function registerFilePreviewActions(actions: ActionDispatcher, previews: FilePreviewWindows, log: Logger): void {
  actions.on('filePreview:open', async (params) => {
    let existed = false;
    const result = await resultOf(
      async () => {
        if (!params?.url) throw new Refusal('缺少 url 参数');
        const shown = await previews.show(params);
        existed = shown.existed;
        return { windowId: shown.window.id };
      },
      'open failed',
      (error) => log.error('[FilePreview] open failed:', error),
    );
    return existed ? { ...result, msg: 'focused existing window' } : result;
  });
  actions.on('filePreview:readLocal', (params) =>
    resultOf(
      () => readLocal(params?.path, log),
      'read failed',
      (error) => log.error(`[FilePreview] readLocal failed path=${params.path}:`, error),
    ),
  );
}

/** Keeps one preview window per address. */
export class FilePreviewWindows {
  /** Includes windows that are still loading, so that a double click opens only one. */
  private readonly byUrl = new Map<string, PreviewWindow>();

  constructor(
    private readonly windows: Pick<WindowSystem, 'open'>,
    private readonly temporaryFiles: Pick<TemporaryFiles, 'fileOf'>,
  ) {}

  /** Resolves when the window's page has loaded. A window whose page fails to load stays open but is forgotten. */
  async show(request: PreviewRequest): Promise<{ window: ShellWindow; existed: boolean }> {
    const url = request.url.startsWith('data:') ? this.storeDataUrl(request) : request.url;
    const existing = this.byUrl.get(url);
    const { window, loaded } = existing ?? this.open({ ...request, url });
    await loaded;
    if (existing) {
      await reloadIfChanged(existing, url);
      if (window.isMinimized()) window.restore();
      window.focus();
    }
    return { window, existed: existing !== undefined };
  }

  private open(request: PreviewRequest): PreviewWindow {
    const version = versionOf(request.url);
    const window = this.windows.open({
      width: 1200,
      height: 800,
      title: request.name || '文件预览',
      titleFollowsPage: true,
      background: '#000000',
      hash: `file-preview?${queryOf(request)}`,
    });
    const entry = { window, loaded: firstLoadOf(window), version };
    const forget = () => {
      if (this.byUrl.get(request.url) === entry) this.byUrl.delete(request.url);
    };
    this.byUrl.set(request.url, entry);
    entry.loaded.catch(forget);
    window.on('closed', forget);
    return entry;
  }

  /** A data URL is too long for a window's address. The same data gives the same file, and so the same window. */
  private storeDataUrl({ url, name }: PreviewRequest): string {
    return pathToFileURL(this.temporaryFiles.fileOf(bytesOfDataUrl(url), extname(name ?? ''))).href;
  }
}

/** An unchanged file keeps its page, and with it the place to which the user has scrolled. */
async function reloadIfChanged(preview: PreviewWindow, url: string): Promise<void> {
  const version = versionOf(url);
  if (version === preview.version) return;
  preview.version = version;
  await preview.window.page.reload();
}

/** Changes with the content of a local file. Empty for an address without one: on the web, deleted or malformed. */
function versionOf(url: string): string {
  try {
    const { mtimeMs, size } = statSync(/^file:/i.test(url) ? fileURLToPath(url) : resolveAppFile(url));
    return `${mtimeMs} ${size}`;
  } catch {
    return '';
  }
}

function bytesOfDataUrl(url: string): Buffer {
  const [head, base64] = DATA_URL_HEAD.exec(url) ?? [];
  if (!head) throw new Error('invalid data URL');
  const data = url.slice(head.length);
  return base64 ? Buffer.from(data, 'base64') : Buffer.from(decodeURIComponent(data));
}

/** Each value is encoded twice, because the page decodes it once more after parsing the query. */
function queryOf({ url, name, type }: PreviewRequest): URLSearchParams {
  const query = new URLSearchParams();
  for (const [key, value] of Object.entries({ url, name, type })) if (value) query.set(key, encodeURIComponent(value));
  return query;
}

function firstLoadOf({ page }: ShellWindow): Promise<void> {
  return new Promise((resolve, reject) => {
    page.on('load-finished', () => resolve());
    page.on('load-failed', ({ description }) => reject(new Error(`预览页面加载失败: ${description}`)));
    page.on('process-gone', ({ reason }) => reject(new Error(`预览页面加载失败: ${reason}`)));
    // The user closed the window before it had loaded, which is no error.
    page.on('destroyed', () => resolve());
  });
}

async function readLocal(given: string | undefined, log: Logger) {
  const path = given && existingPathOf(given);
  if (!path) {
    log.warn('[FilePreview] readLocal rejected: path is empty');
    throw new Refusal('缺少 path 参数');
  }
  const exists = existsSync(path);
  log.debug(`[FilePreview] readLocal path=${path} exists=${exists}`);
  if (!exists) {
    log.warn(`[FilePreview] readLocal file not found: ${path}`);
    throw new Refusal('文件不存在', 404);
  }
  const stats = await stat(path);
  if (!stats.isFile()) {
    log.warn(`[FilePreview] readLocal rejected non-file path: ${path}`);
    throw new Refusal('预览目标不是文件');
  }
  if (stats.size > MAX_READ_BYTES) throw new Error('文件过大，无法预览');
  const bytes = await readFile(path);
  log.debug(`[FilePreview] readLocal success path=${path} size=${bytes.length}`);
  return { buffer: bytes.toJSON().data, size: bytes.length, name: basename(path) };
}
