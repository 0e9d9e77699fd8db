/*
 * Keeps at most one open question for each session and reports changes as messages for that
 * session. Question events fill the map. Answers, deleted sessions, disposed directories and the
 * end of the server all go through one removal step, which announces a null question for each
 * entry it takes out. Readers get deep copies, so they cannot alter the stored entries.
 */
import type { ActivityMessages, PendingQuestion, PendingQuestionEntry } from '@velmor/shared/actions/activity';
import type { HostEvent } from './event-dispatcher.ts';
import { EventReader } from './event-reader.ts';

type Change = ActivityMessages['workspacePendingQuestionChanged'];

/** The open question of each session. A newer question replaces the older one. */
export class PendingQuestionStore extends EventReader<{ change: [Change] }> {
  protected readonly tag = 'PendingQuestionStore';
  private readonly entries = new Map<string, PendingQuestionEntry>();

  snapshot(): PendingQuestionEntry[] {
    return structuredClone([...this.entries.values()]);
  }

  listByDirectory(directory: string): PendingQuestionEntry[] {
    return this.snapshot().filter((entry) => entry.directory === directory);
  }

  protected summary(): string {
    return `tracked=${this.entries.size}`;
  }

  /** Removes every question: the server that asked has ended, so no answer could reach it. */
  protected override forgetServer(): void {
    this.remove(() => true);
  }

  protected read(event: HostEvent): void {
    switch (event.type) {
      case 'question':
      case 'question.asked':
        this.add(event);
        break;
      case 'question.replied':
      case 'question.rejected':
        // Compares the question's id, not the session: if q2 has replaced q1, a late reply to q1
        // matches nothing and q2 stays open.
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
        // Later events can move the entry to another directory, which listing and disposal by
        // directory then compare with.
        if (entry && event.directory) entry.directory = event.directory;
      }
    }
  }

  private add({ sessionID, requestID, directory, properties: { questions, tool } }: HostEvent): void {
    // An incomplete event leaves the session's earlier question in place.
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
    // The matches are collected before the first deletion, so a listener that changes the map
    // during an emit does not affect this loop.
    for (const { directory, sessionID } of [...this.entries.values()].filter(isOver)) {
      this.entries.delete(sessionID);
      this.emit('change', { directory, sessionID, question: null });
    }
  }
}
