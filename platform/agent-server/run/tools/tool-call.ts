import type { SessionEventProperties } from '@velmor/shared/agent-server/event';
import type { ToolMetadata, ToolState } from '@velmor/shared/agent-server/message';
import { isRecord } from '@velmor/shared/is-record';
import type { PublishedEventType } from '../../events/session-journal.ts';
import { newId } from '../../identifiers.ts';
import { jsonOf } from '../../json-text.ts';
import type { Image } from '../../store/session-records.ts';
import { cutEnd, cutMiddle } from '../cut-text.ts';
import { locate } from '../permissions/permits.ts';
import { wordsOf } from '../run-failure.ts';
import type { RunScope } from '../run-scope.ts';
import { shortPath } from './files/file-content.ts';
import { MAX_OUTPUT_BYTES, type Tool } from './tool.ts';
import { storedName } from './tool-names.ts';

const MAX_TITLE_CHARACTERS = 200;

/** One call of a tool, from the model's first word of it to its result, and the part that shows it. */
export class ToolCall {
  readonly partID = newId('prt');
  readonly id: string;
  readonly tool: string;
  /** Pictures that only the model gets. */
  images: readonly Image[] = [];

  private written = '';
  private state: ToolState = { status: 'pending', input: {} };
  private readonly consequences: (() => void)[] = [];

  constructor(
    private readonly scope: RunScope,
    readonly messageID: string,
    name: string,
    id: string | undefined,
  ) {
    this.id = id || this.partID;
    this.tool = storedName(name);
  }

  get failed(): boolean {
    return this.state.status === 'error';
  }

  announce(): void {
    this.publish(this.state);
  }

  addArguments(text: string): void {
    this.written += text;
  }

  /** Undefined when the model wrote no JSON object. */
  input(): Record<string, unknown> | undefined {
    const input = this.written.trim() === '' ? {} : jsonOf(this.written);
    return isRecord(input) ? input : undefined;
  }

  /** Whatever goes wrong in the tool is its result, for the model to deal with. */
  async run(tool: Tool, input: Record<string, unknown>): Promise<void> {
    const { journal, withoutSecrets } = this.scope;
    this.publish({ status: 'running', input });
    let end: ToolState;
    try {
      const { output, images = [], metadata } = await tool.run(input, this.scope, this);
      this.images = images;
      const shown = cutMiddle(withoutSecrets(output), tool.wholeOutput ? Number.POSITIVE_INFINITY : MAX_OUTPUT_BYTES);
      end = { status: 'completed', input, title: this.state.title, metadata, output: shown };
    } catch (error) {
      end = this.errorState(wordsOf(error));
    }
    journal.together(() => {
      this.publish(end);
      for (const publish of this.consequences) publish();
    });
  }

  /** Ends a call that has no result yet. */
  giveUp(reason: string): void {
    if (this.state.status === 'pending' || this.state.status === 'running') this.publish(this.errorState(reason));
  }

  /** Sets the short text that describes the call while it runs. */
  showTitle(title: string): void {
    this.publish({ ...this.state, title: cutEnd(title, MAX_TITLE_CHARACTERS) });
  }

  /** Shows a path, given as the model wrote it, as the title. */
  showPath(given: string): void {
    this.showTitle(shortPath(this.scope, locate(this.scope, given).path));
  }

  showProgress(metadata: ToolMetadata): void {
    this.publish({ ...this.state, metadata });
  }

  /** For the tool: an event that follows the result, also a failed one. File events reach the parent session too. */
  publishAfterwards<Type extends PublishedEventType>(type: Type, properties: SessionEventProperties[Type]): void {
    const { journal, parent } = this.scope;
    const turns = parent && type.startsWith('file.') ? [this.scope, parent] : [this.scope];
    for (const { sessionID } of turns) this.consequences.push(() => journal.publish(sessionID, type, properties));
  }

  private errorState(words: string): ToolState {
    const error = cutMiddle(this.scope.withoutSecrets(words), MAX_OUTPUT_BYTES);
    return { status: 'error', input: this.input() ?? {}, title: this.state.title, error };
  }

  private publish(state: ToolState): void {
    const { journal, sessionID } = this.scope;
    const { partID: id, messageID, tool, id: callID } = this;
    journal.publish(sessionID, 'message.part.updated', {
      part: { id, messageID, sessionID, type: 'tool', tool, callID, state },
    });
    this.state = state;
  }
}
