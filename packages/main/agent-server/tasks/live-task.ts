import type { WorkEvent, WorkTaskMessage } from '@velmor/shared/actions/work-task';
import type { AgentEvent } from '@velmor/shared/agent-server/event';
import type { MessagePart } from '@velmor/shared/agent-server/message';
import type { SessionMessage } from '@velmor/shared/agent-server/session';
import { taskMessagesOf } from './task-records.ts';

/** The messages of a running task, built from its events, and what the pages already know of them. */
export class LiveTask {
  /** Why the run has failed. */
  error = '';
  private readonly messages = new Map<string, SessionMessage>();
  private readonly told = new Map<string, WorkTaskMessage>();
  /** The messages that have changed since `takeChanges`. */
  private readonly changed = new Set<string>();

  constructor(private readonly taskId: string) {}

  apply(event: AgentEvent): void {
    if (event.type === 'message.updated') {
      const { info } = event.properties;
      this.messages.set(info.id, { info, parts: this.messages.get(info.id)?.parts ?? [] });
    } else if (event.type === 'message.part.updated') {
      const { part } = event.properties;
      this.changeParts(part.messageID, (parts) => {
        const index = parts.findIndex(({ id }) => id === part.id);
        return index < 0 ? [...parts, part] : parts.with(index, part);
      });
    } else if (event.type === 'message.part.delta') {
      const { messageID, partID, delta } = event.properties;
      this.changeParts(messageID, (parts) =>
        parts.map((part) => (part.id === partID && 'text' in part ? { ...part, text: part.text + delta } : part)),
      );
    }
  }

  /** Merges the stored messages with the newer ones from the events. The caller sends them to the pages. */
  merge(stored: SessionMessage[]): WorkTaskMessage[] {
    const storedIds = new Set(stored.map(({ info }) => info.id));
    const newer = [...this.messages.values()].filter(({ info }) => !storedIds.has(info.id));
    const messages = [...stored.map((message) => this.newerOf(message)), ...newer].flatMap(taskMessagesOf);
    for (const message of messages) this.told.set(message.id, message);
    this.changed.clear();
    return messages;
  }

  /** Returns the changes that the pages do not know yet. */
  takeChanges(): WorkEvent[] {
    const { taskId } = this;
    const added: WorkTaskMessage[] = [];
    const updates: WorkEvent[] = [];
    for (const id of this.changed) {
      const message = this.messages.get(id);
      for (const current of message ? taskMessagesOf(message) : []) {
        const before = this.told.get(current.id);
        this.told.set(current.id, current);
        const { id: messageId, content, thinkContent, isError } = current;
        if (!before) added.push(current);
        else if (before.content !== content || before.thinkContent !== thinkContent || before.isError !== isError) {
          updates.push({ type: 'work:messageUpdated', taskId, messageId, content, thinkContent, isError });
        }
      }
    }
    this.changed.clear();
    const [first, ...others] = added;
    if (!first) return updates;
    if (others.length === 0) return [...updates, { type: 'work:messageAdded', taskId, message: first }];
    return [...updates, { type: 'work:messagesAdded', taskId, messages: added }];
  }

  /** Ignores events of a message whose beginning was missed: the stored message contains them. */
  private changeParts(messageId: string, change: (parts: MessagePart[]) => MessagePart[]): void {
    const message = this.messages.get(messageId);
    if (!message) return;
    this.messages.set(messageId, { ...message, parts: change(message.parts) });
    this.changed.add(messageId);
  }

  /** Takes the latest version of each part, and stores the result for the message's next events. */
  private newerOf(stored: SessionMessage): SessionMessage {
    const { info, parts = [] } = this.messages.get(stored.info.id) ?? {};
    const storedIds = new Set(stored.parts.map(({ id }) => id));
    const merged = {
      info: info ?? stored.info,
      parts: [
        ...stored.parts.map((part) => parts.find(({ id }) => id === part.id) ?? part),
        ...parts.filter(({ id }) => !storedIds.has(id)),
      ],
    };
    this.messages.set(stored.info.id, merged);
    return merged;
  }
}
