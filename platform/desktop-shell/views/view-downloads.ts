import { constants } from 'node:fs';
import { copyFile, mkdir, rm } from 'node:fs/promises';
import { join, parse } from 'node:path';
import type { PageTarget } from '../chromium/page-target.ts';
import type { EventPayload } from '../chromium/protocol-client.ts';
import { Emitter } from '../emitter.ts';
import { reportFailure } from '../report-failure.ts';

/** The addresses of what a script has put together in the page. No server and no other program has it. */
const MADE_BY_SCRIPT = /^(blob|data):/i;

export interface DownloadFolders {
  /** Where the browser writes a download, under its id. */
  incoming: string;
  /** Where the user finds what was saved. */
  saved: string;
}

interface DownloadEvents {
  'download-refused': { url: string };
  'file-saved': { path: string };
}

/** Saves the files that scripts of a page make, where the host allows it. All other downloads of the page are cancelled. */
export class ViewDownloads extends Emitter<DownloadEvents> {
  /** The downloads that will be saved, with their names and addresses. */
  private readonly accepted = new Map<string, { name: string; url: string }>();

  constructor(
    private readonly target: PageTarget,
    private readonly folders: DownloadFolders,
    private readonly maySave: (url: string) => boolean,
  ) {
    super();
  }

  begin({ guid, url, suggestedFilename: name }: EventPayload<'Page.downloadWillBegin'>): void {
    if (MADE_BY_SCRIPT.test(url) && this.maySave(url)) {
      this.accepted.set(guid, { name, url });
      return;
    }
    // It may be complete before it can be cancelled; `proceed` then deletes it.
    this.target.cancelDownload(guid);
    this.emit('download-refused', { url });
  }

  async proceed({ guid, state }: EventPayload<'Page.downloadProgress'>): Promise<void> {
    if (state === 'inProgress') return;
    const file = this.accepted.get(guid);
    this.accepted.delete(guid);
    const incoming = join(this.folders.incoming, guid);
    try {
      if (!file) return;
      if (state === 'canceled') throw new Error('The browser could not write the file.');
      this.emit('file-saved', { path: await copyInto(this.folders.saved, file.name, incoming) });
    } catch (error) {
      reportFailure('A file of a page could not be saved', error);
      if (file) this.emit('download-refused', { url: file.url });
    } finally {
      await rm(incoming, { force: true }).catch(() => undefined);
    }
  }
}

/** Never replaces a file: the name gets a number where it is taken. */
async function copyInto(folder: string, wantedName: string, source: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  const { name, ext } = parse(wantedName);
  for (let number = 0; ; number += 1) {
    const path = join(folder, number === 0 ? `${name}${ext}` : `${name} (${number})${ext}`);
    try {
      await copyFile(source, path, constants.COPYFILE_EXCL);
      return path;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}
