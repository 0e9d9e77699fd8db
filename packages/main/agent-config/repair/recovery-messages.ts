import { dirname } from 'node:path';
import type { ConfigRecoveredAction, ConfigRecoveryRequest, HaldenMessages } from '@velmor/shared/actions/halden';
import type { Logger } from '../../core/base/host-logger.ts';
import { OpenQuestions } from '../../core/channel/open-questions.ts';
import type { PageAddressing } from '../../core/channel/page-addressing.ts';
import type { ZarnConfigError } from './config-error-parser.ts';
import { removedEntries } from './config-repair.ts';
import { type PendingType, pendingFilePath } from './pending-config-entries.ts';
import type { SurgicalAction } from './surgical-delete.ts';

type AutoFixedNotice = HaldenMessages['haldenConfigAutoFixed'];
/** The answer to a question that nobody has answered in time, or that was withdrawn. */
export const UNANSWERED = 'unanswered';

type Occasion = Pick<ConfigRecoveryRequest, 'workspacePath' | 'attempt' | 'maxAttempts' | 'isGlobal'>;

/**
 * The questions and notices of a repair for the pages. They never contain removed values, because the pages log them.
 */
export class RecoveryMessages {
  private readonly pendingRecoveryRequests: OpenQuestions;
  /** What has happened before any page asked for the server; null once one has. */
  private early: { notice?: AutoFixedNotice; setAside: string[] } | null = { setAside: [] };

  constructor(
    private readonly pages: Pick<PageAddressing, 'broadcastToWindows'>,
    private readonly log: Logger,
  ) {
    this.pendingRecoveryRequests = new OpenQuestions(
      {
        idPrefix: 'config-recovery',
        fallback: UNANSWERED,
        notSent: '[HaldenService] askUserForRecovery broadcast failed:',
        timedOut: '[HaldenService] askUserForRecovery timeout for',
        unknownId: '[HaldenService] resolveRecoveryRequest: unknown requestId',
      },
      log,
    );
  }

  askUserForRecovery(error: ZarnConfigError, occasion: Occasion, signal?: AbortSignal): Promise<string> {
    const { filePath, isSyntaxError, fieldPaths, rawMessage: message } = error;
    const canSurgical = !isSyntaxError && fieldPaths.length > 0;
    const facts = { filePath, isSyntaxError, fieldPath: fieldPaths[0] ?? null, fieldPaths, canSurgical, message };
    return this.pendingRecoveryRequests.ask(
      (requestId, onFailure) =>
        this.pages.broadcastToWindows('haldenConfigErrorAsk', { requestId, ...occasion, ...facts }, onFailure),
      signal,
    );
  }

  resolveRecoveryRequest(requestId: string, choice: string): void {
    this.pendingRecoveryRequests.answer(requestId, choice);
  }

  /**
   * For a page that asks for the server. The server starts with the program, and a page that was loading or signed out
   * then has missed the messages: it would wait five minutes for a question that it does not show.
   */
  repeatForNewPage(): void {
    const { early } = this;
    this.early = null;
    if (early?.notice) this.sendAutoFixed(early.notice);
    for (const file of early?.setAside ?? []) this.notifyDatabaseSetAside(file);
    this.pendingRecoveryRequests.repeat();
  }

  notifyConfigAutoFixed(workspacePath: string, error: ZarnConfigError, actions: SurgicalAction[]): void {
    const removed = (wanted: PendingType) =>
      removedEntries(error, actions)
        .filter(({ type }) => type === wanted)
        .map(({ name, path, message }) => ({ name, path, message }));
    const unlisted = (['agent', 'other'] as const).filter((type) => removed(type).length > 0);
    const notice = {
      workspacePath,
      filePath: error.filePath,
      removedMcps: removed('mcp'),
      removedAgents: removed('agent'),
      removedOthers: removed('other').map(({ path, message }) => ({ path, message })),
      keptIn: unlisted.map((type) => pendingFilePath(dirname(error.filePath), type)),
      actions: withoutValues(actions),
    };
    if (this.early) this.early.notice = notice;
    this.sendAutoFixed(notice);
  }

  notifyConfigRecovery(workspacePath: string, action: ConfigRecoveredAction): void {
    this.pages.broadcastToWindows('haldenConfigRecovered', { workspacePath, action }, (error) =>
      this.log.warn('[HaldenService] notifyConfigRecovery failed:', error),
    );
  }

  /** The user's data has begun anew, and the damaged file is now at this path. */
  notifyDatabaseSetAside(file: string): void {
    if (this.early) {
      this.early.setAside.push(file);
      return;
    }
    this.pages.broadcastToWindows('haldenDatabaseSetAside', { file }, (error) =>
      this.log.warn('[HaldenService] notifyDatabaseSetAside failed:', error),
    );
  }

  private sendAutoFixed(notice: AutoFixedNotice): void {
    this.pages.broadcastToWindows('haldenConfigAutoFixed', notice, (error) =>
      this.log.warn('[HaldenService] notifyConfigAutoFixed failed:', error),
    );
  }
}

export function withoutValues(actions: SurgicalAction[]): AutoFixedNotice['actions'] {
  return actions.map(({ kind, path }) => ({ kind, path }));
}
