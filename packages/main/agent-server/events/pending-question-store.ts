import { EventEmitter } from 'node:events';
import type { ActivityMessages, PendingQuestion, PendingQuestionEntry } from '@velmor/shared/actions/activity';
import type { Logger } from '../../core/host-logger.ts';
import type { EventSource, HostEvent } from './event-dispatcher.ts';

type Change = ActivityMessages['workspacePendingQuestionChanged'];

/** The open question of each session. A newer one takes the place of the older. */
export class PendingQuestionStore extends EventEmitter<{ change: [Change] }> {
  private readonly entries = new Map<string, PendingQuestionEntry>();

  constructor(
    private readonly source: EventSource,
    private readonly log: Logger,
  ) {
    super();
  }

  start(): void {
    this.source.on('event', this.apply);
    this.log.info('[PendingQuestionStore] start');
  }

  /** Takes back every question: the server that asked is gone, and nobody could answer it. */
  stop(): void {
    this.source.off('event', this.apply);
    this.log.info(`[PendingQuestionStore] stop (tracked=${this.entries.size})`);
    this.remove(() => true);
  }

  snapshot(): PendingQuestionEntry[] {
    return structuredClone([...this.entries.values()]);
  }

  listByDirectory(directory: string): PendingQuestionEntry[] {
    return this.snapshot().filter((entry) => entry.directory === directory);
  }

  private readonly apply = (event: HostEvent): void => {
    switch (event.type) {
      case 'question':
      case 'question.asked':
        this.add(event);
        break;
      case 'question.replied':
      case 'question.rejected':
        this.remove(({ question }) => question.id === event.requestID);
        break;
      case 'session.deleted':
        this.remove(({ sessionID }) => sessionID === event.sessionID);
        break;
      case 'server.instance.disposed':
        this.remove(({ directory }) => directory === event.directory);
        break;
      default: {
        const entry = this.entries.get(event.sessionID);
        if (entry && event.directory) entry.directory = event.directory;
      }
    }
  };

  private add({ sessionID, requestID, directory, properties: { questions, tool } }: HostEvent): void {
    if (!sessionID || !requestID || !Array.isArray(questions)) return;
    if (!directory) {
      this.log.warn(
        `[PendingQuestionStore] question event without directory (sessionID=${sessionID}, requestID=${requestID})`,
      );
    }
    const question: PendingQuestion = { id: requestID, sessionID, questions };
    if (typeof tool === 'object' && tool !== null) question.tool = tool;
    this.entries.set(sessionID, { directory, sessionID, receivedAt: Date.now(), question });
    this.emit('change', { directory, sessionID, question: structuredClone(question) });
  }

  private remove(isOver: (entry: PendingQuestionEntry) => boolean): void {
    for (const { directory, sessionID } of [...this.entries.values()].filter(isOver)) {
      this.entries.delete(sessionID);
      this.emit('change', { directory, sessionID, question: null });
    }
  }
}
