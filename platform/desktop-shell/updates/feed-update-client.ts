/*
 * Leads an update through check, download and install, with `found` and `downloaded` as the state
 * that passes between them. check() stores a newer record once its signature holds, download() has
 * the install folder add that version, and the switch happens either in quitAndInstall() or, for a
 * download that is still waiting, in finishAtExit(). Failures of check() and download() are both
 * emitted as 'error' and thrown to the caller.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Emitter } from '../emitter.ts';
import { reportFailure } from '../report-failure.ts';
import type { UpdateClient, UpdateClientOptions, UpdateEvents } from '../update-contract.ts';
import { Feed, type FeedRecord, verifyRecord } from './feed.ts';
import { InstallFolder } from './install-folder.ts';
import { CancellationError, UpdateFailure } from './update-failure.ts';

const KEY_FILE = 'update-key.pem';

/** Updates an installed copy from a signed feed. */
export class FeedUpdateClient extends Emitter<UpdateEvents> implements UpdateClient {
  private readonly feed: Feed;
  /**
   * Null when the program does not run from an installed folder. A check can still run then, but
   * download() ends with 'notInstalled'.
   */
  private readonly folder: InstallFolder | null;
  /** Its signature is verified. */
  private found: FeedRecord | null = null;
  /**
   * A version such as "1.3.0", not a path. It is set only when that version's folder is complete.
   */
  private downloaded: string | null = null;
  /**
   * `settled` never rejects, so the next download can wait for this one whether it failed or not.
   */
  private lastDownload: { superseded: AbortController; settled: Promise<unknown> } | null = null;
  private restartAtExit = false;

  constructor(
    private readonly options: UpdateClientOptions,
    private readonly quit: () => void,
  ) {
    super();
    this.feed = new Feed(options.feedUrl, options.network);
    this.folder = InstallFolder.around(options.versionFolder);
  }

  async check(): Promise<{ version: string } | null> {
    try {
      const record = await this.feed.latest();
      // This comes before the signature, so a copy without a key still learns that it is up to
      // date instead of failing.
      if (!this.options.isNewer(record.version)) {
        this.found = null;
        this.emit('update-not-available');
        return null;
      }
      verifyRecord(record, this.publicKey());
      this.found = record;
      this.emit('update-available', { version: record.version });
      return { version: record.version };
    } catch (error) {
      throw this.reported(error);
    }
  }

  download(cancellation: AbortSignal): Promise<void> {
    const earlier = this.lastDownload;
    // Abort first and wait afterwards: otherwise the new download would sit behind the whole of
    // the old one.
    earlier?.superseded.abort();
    const superseded = new AbortController();
    const signal = AbortSignal.any([cancellation, superseded.signal]);
    // One at a time, because each begins by removing what others have left.
    const running = Promise.resolve(earlier?.settled)
      .then(() => this.downloadFound(signal))
      .catch((error: unknown) => {
        // An abort can surface as different errors depending on the step it hits, so the signal
        // decides and not the error.
        throw this.reported(signal.aborted ? new CancellationError() : error);
      });
    this.lastDownload = { superseded, settled: Promise.allSettled([running]) };
    return running;
  }

  hasDownloadedUpdate(): boolean {
    return this.downloaded !== null;
  }

  quitAndInstall(): void {
    if (!this.folder || !this.downloaded) throw this.inUserLanguage(new UpdateFailure('nothingDownloaded'));
    // Do this before the program quits, so that the user sees a failure.
    this.folder.switchTo(this.downloaded);
    this.restartAtExit = true;
    this.emit('before-quit-for-update');
    this.quit();
  }

  /** The shell calls this last of all, when it has released its single-instance lock. */
  finishAtExit(): void {
    try {
      // With `restartAtExit` set, quitAndInstall() has already switched, and only the start is
      // left. After an ordinary quit the switch happens here and nothing is started.
      if (this.restartAtExit) this.folder?.startCurrent();
      else if (this.downloaded) this.folder?.switchTo(this.downloaded);
    } catch (error) {
      reportFailure('The update could not be installed', error);
    }
  }

  private async downloadFound(signal: AbortSignal): Promise<void> {
    const { folder, found } = this;
    if (!folder) throw new UpdateFailure('notInstalled');
    if (!found) throw new UpdateFailure('nothingFound');
    const { version } = found;
    // A version that is already in place is not fetched again. If 1.2.0 runs and `current` already
    // points to 1.3.0, finding 1.3.0 goes straight to the announcement. Adding it again would fail
    // at the rename, because that folder exists and is kept.
    if (version !== this.downloaded && version !== folder.currentVersion()) {
      // folder.add() begins by removing unused versions, and the one named here can be among them.
      // If the add then fails, no exit may switch to it.
      this.downloaded = null;
      await folder.add(version, (path) =>
        this.feed.download(found, path, signal, (progress) => this.emit('download-progress', progress)),
      );
    }
    // folder.add() hands the signal only to the transfer, so an abort during unpacking is noticed
    // here, before the version counts as downloaded.
    signal.throwIfAborted();
    this.downloaded = version;
    this.emit('update-downloaded', { version });
  }

  /** An installed copy trusts only the key that was packed with it. */
  private publicKey(): string | undefined {
    if (!this.folder) return process.env.VELMOR_UPDATE_KEY;
    const file = join(this.options.versionFolder, KEY_FILE);
    return existsSync(file) ? readFileSync(file, 'utf8') : undefined;
  }

  private reported(failure: unknown): Error {
    const error = this.inUserLanguage(failure);
    this.emit('error', error);
    return error;
  }

  private inUserLanguage(failure: unknown): Error {
    // Translated when it is needed, so the text follows the language that is set at that moment.
    if (failure instanceof UpdateFailure) return failure.translated(this.options.language());
    return failure instanceof Error ? failure : new Error(String(failure));
  }
}
