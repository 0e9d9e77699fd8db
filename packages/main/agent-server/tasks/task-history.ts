import { join } from 'node:path';
import { fieldsOf } from '@velmor/shared/is-record';
import type { Logger } from '../../core/base/host-logger.ts';
import { trimmedText } from '../../core/base/json-texts.ts';
import { JsonDocument } from '../../core/storage/json-document.ts';

interface StartedTask {
  workspaceId: string;
  /** The user's first prompt. */
  prompt: string;
}

interface HistoryFile {
  /** By session id. */
  tasks: Record<string, StartedTask>;
  /** By workspace id. */
  workspaceDescriptions: Record<string, string>;
}

/**
 * Records which sessions were started as tasks, and texts that neither the agent server nor the workspace list stores.
 */
export class TaskHistory {
  private readonly document: JsonDocument<HistoryFile>;
  private loaded: HistoryFile | undefined;

  constructor(userDataFolder: string, log: Logger) {
    this.document = new JsonDocument(join(userDataFolder, 'work-task-history.json'), { accept: historyOrNull, log });
  }

  find(taskId: string): StartedTask | undefined {
    const { tasks } = this.file;
    return Object.hasOwn(tasks, taskId) ? tasks[taskId] : undefined;
  }

  /** The ids of the workspaces in which a task was ever started. */
  workspaceIds(): Set<string> {
    return new Set(Object.values(this.file.tasks).map(({ workspaceId }) => workspaceId));
  }

  add(taskId: string, task: StartedTask): void {
    this.file.tasks[taskId] = task;
    this.save();
  }

  remove(taskId: string): void {
    if (!this.find(taskId)) return;
    delete this.file.tasks[taskId];
    this.save();
  }

  descriptionOf(workspaceId: string): string | undefined {
    return this.file.workspaceDescriptions[workspaceId];
  }

  describe(workspaceId: string, description: string): void {
    if (description) this.file.workspaceDescriptions[workspaceId] = description;
    else delete this.file.workspaceDescriptions[workspaceId];
    this.save();
  }

  /** Read at first use, so that the program's start does not wait for it. */
  private get file(): HistoryFile {
    this.loaded ??= this.document.read() ?? { tasks: {}, workspaceDescriptions: {} };
    return this.loaded;
  }

  private save(): void {
    this.document.write(this.file);
  }
}

function historyOrNull(value: unknown): HistoryFile | null {
  const { tasks, workspaceDescriptions } = fieldsOf(value);
  if (typeof tasks !== 'object' || tasks === null) return null;
  const texts = Object.entries(fieldsOf(workspaceDescriptions)).map(([id, text]) => [id, trimmedText(text)]);
  const started = Object.entries(tasks).map(([id, task]) => {
    const { workspaceId, prompt } = fieldsOf(task);
    return [id, { workspaceId: trimmedText(workspaceId), prompt: trimmedText(prompt) }];
  });
  return { tasks: Object.fromEntries(started), workspaceDescriptions: Object.fromEntries(texts) };
}
