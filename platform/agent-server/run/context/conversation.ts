import type { ToolPart } from '@velmor/shared/agent-server/message';
import type { SessionMessage } from '@velmor/shared/agent-server/session';
import type { ModelData } from '../../store/session-records.ts';
import type { Answer } from '../answer.ts';
import type { AnsweredCall, AssistantMessage, ModelMessage, UserMessage } from '../providers/model-protocol.ts';
import type { RunScope } from '../run-scope.ts';
import { seesImages } from '../tools/files/file-content.ts';
import { nameForModel } from '../tools/tool-names.ts';
import { type Entry, noteMessage, withoutOutputs } from './compaction.ts';
import { userContent } from './user-content.ts';

/** A browser task takes a screenshot at every step. Old ones go several at a time, so the prompt cache mostly holds. */
const STEPS_WITH_IMAGES = { most: 6, afterRemoval: 3 };

const WELL_FORMED_CALL_ID = /^[\w-]{1,64}$/;

/** Reads a session for the model. All state is in the store, so a message goes out the same in every later request. */
export class Conversation {
  /** Saves parsing stored images at every step of the run. */
  private readonly cachedData = new Map<string, ModelData>();

  constructor(private readonly scope: RunScope) {}

  /** Adds to what is stored for the model with a message. */
  record(messageID: string, change: ModelData): void {
    const data = { ...this.dataOf(messageID), ...change };
    this.scope.store.setModelData(this.scope.sessionID, messageID, data);
    this.cachedData.set(messageID, data);
  }

  keepImages({ id, calls }: Answer): void {
    if (calls.every(({ images }) => images.length === 0)) return;
    this.record(id, { images: calls.map(({ images }) => images) });
    const withImages = this.entries().filter(({ messageID }) => this.dataOf(messageID).images);
    if (withImages.length <= STEPS_WITH_IMAGES.most) return;
    for (const { messageID } of withImages.slice(0, -STEPS_WITH_IMAGES.afterRemoval)) {
      const imagesRemoved = this.dataOf(messageID).images?.flatMap((images, call) => (images.length > 0 ? call : []));
      this.record(messageID, { images: undefined, imagesRemoved });
    }
  }

  removeOutputs(entries: readonly Entry[]): void {
    this.scope.journal.together(() => {
      for (const { messageID, message } of entries) {
        if (message.role === 'user' || this.dataOf(messageID).outputsRemoved) continue;
        this.record(messageID, { outputsRemoved: true, images: undefined });
      }
    });
  }

  /** The messages that no summary covers. Empty answers and those whose stream failed are left out. */
  entries(): Entry[] {
    const { store, sessionID } = this.scope;
    const callIDs = new Set<string>();
    return store.messages(sessionID, { after: store.summary(sessionID)?.lastMessageID }).flatMap((stored) => {
      const message = stored.info.role === 'user' ? this.userMessage(stored) : this.assistantMessage(stored, callIDs);
      const isEmpty = message.role === 'assistant' && message.text === '' && message.calls.length === 0;
      const messageID = stored.info.id;
      if (isEmpty) return [];
      const { broken, outputsRemoved } = this.dataOf(messageID);
      return broken ? [] : { messageID, message: outputsRemoved ? withoutOutputs(message) : message };
    });
  }

  /** What is sent: the summary, the task word for word even when the summary covers it, and the entries. */
  messages(entries: readonly Entry[]): ModelMessage[] {
    const { store, sessionID, userMessageID } = this.scope;
    const summary = store.summary(sessionID);
    const task = entries.some(({ messageID }) => messageID === userMessageID)
      ? undefined
      : store.message(sessionID, userMessageID);
    return [
      ...(summary
        ? [
            noteMessage(
              [
                'Summary of the conversation and of your work so far:',
                summary.text,
                ...(summary.keptResults ?? []),
              ].join('\n\n'),
            ),
          ]
        : []),
      ...(task ? [this.userMessage(task)] : []),
      ...entries.flatMap((entry, index) =>
        this.isContinued(entry, entries[index + 1])
          ? [entry.message, noteMessage('Your answer broke off. Go on from where it stopped.')]
          : entry.message,
      ),
    ];
  }

  /**
   * After an abort or the output limit, the conversation ends with an answer. Providers refuse that on a retry, which
   * then answers the same prompt. Two answers to different prompts are neighbours when the prompt between was deleted.
   */
  private isContinued({ messageID, message }: Entry, next: Entry | undefined): boolean {
    if (message.role === 'user' || message.calls.length > 0 || next?.message.role === 'user') return false;
    return !next || this.promptOf(messageID) === this.promptOf(next.messageID);
  }

  private promptOf(answerID: string): string | undefined {
    const info = this.scope.store.message(this.scope.sessionID, answerID)?.info;
    return info?.role === 'assistant' ? info.parentID : undefined;
  }

  private dataOf(messageID: string): ModelData {
    const data = this.cachedData.get(messageID) ?? this.scope.store.modelData(this.scope.sessionID, messageID) ?? {};
    this.cachedData.set(messageID, data);
    return data;
  }

  private userMessage(stored: SessionMessage): UserMessage {
    const forImageModel = seesImages(this.scope);
    const { content } = this.dataOf(stored.info.id);
    if (content?.forImageModel === forImageModel) return { role: 'user', text: content.text, images: content.images };
    const message = userContent(this.scope, stored);
    this.record(stored.info.id, { content: { text: message.text, images: message.images, forImageModel } });
    return message;
  }

  private assistantMessage({ info, parts }: SessionMessage, callIDs: Set<string>): AssistantMessage {
    const textOf = (type: 'text' | 'reasoning') => parts.map((part) => (part.type === type ? part.text : '')).join('');
    const { provider, model } = this.scope.endpoint;
    const data = this.dataOf(info.id);
    // A signature is valid only for the model that made it.
    const sameModel = info.role === 'assistant' && info.providerID === provider.id && info.modelID === model.key;
    const echoes = sameModel ? data.echoes : undefined;
    const calls = parts
      .filter((part) => part.type === 'tool')
      .map((part, index) => {
        const call = this.answeredCall(part, callIDs);
        const images = data.images?.[index] ?? [];
        const removed = data.imagesRemoved?.includes(index) || (images.length > 0 && !seesImages(this.scope));
        return removed ? { ...call, result: `${call.result}\n[The image is no longer shown.]` } : { ...call, images };
      });
    return {
      role: 'assistant',
      text: textOf('text').trim(),
      reasoning: echoes ? textOf('reasoning') : '',
      echoes: echoes ?? [],
      calls,
    };
  }

  private answeredCall({ id: partID, callID, tool, state }: ToolPart, callIDs: Set<string>): AnsweredCall {
    // The session may have begun with a provider that is less strict about ids.
    const id = WELL_FORMED_CALL_ID.test(callID) && !callIDs.has(callID) ? callID : partID;
    callIDs.add(id);
    const failed = state.status !== 'completed';
    const result = state.status === 'error' ? state.error : failed ? 'The call did not finish' : state.output;
    return {
      id,
      name: nameForModel(tool),
      input: state.input,
      result: result.trim() ? result : '(no output)',
      failed,
      images: [],
    };
  }
}
