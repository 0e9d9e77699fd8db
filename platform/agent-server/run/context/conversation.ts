import type { ToolPart } from '@velmor/shared/agent-server/message';
import type { SessionMessage } from '@velmor/shared/agent-server/session';
import type { Answer } from '../answer.ts';
import type { AnsweredCall, AssistantMessage, Image, ModelMessage, UserMessage } from '../providers/model-protocol.ts';
import type { RunScope } from '../run-scope.ts';
import { nameForModel } from '../tools/tool-names.ts';
import { userContent } from './user-content.ts';

/** Every step sends them all again, and a run that drives a browser takes a picture at every step. */
const MAX_RESULTS_WITH_IMAGES = 6;

const WELL_FORMED_CALL_ID = /^[\w-]{1,64}$/;

/** A stored message in the form for the model. */
export interface Entry {
  messageID: string;
  message: ModelMessage;
}

/** Reads a session for the model. The store is the memory; only what it does not hold is kept here, for one run. */
export class Conversation {
  /** Attached files are read once in a run. */
  private readonly userMessages = new Map<string, UserMessage>();
  /** By message, for all the answers of this run. */
  private readonly echoes = new Map<string, readonly unknown[]>();
  /** By tool part, oldest first. */
  private readonly images = new Map<string, readonly Image[]>();

  constructor(private readonly scope: RunScope) {}

  keep({ id, echoes, calls }: Answer): void {
    this.echoes.set(id, echoes);
    for (const { partID, images } of calls) if (images.length > 0) this.images.set(partID, images);
    const kept = Math.max(MAX_RESULTS_WITH_IMAGES, calls.length);
    for (const partID of [...this.images.keys()].slice(0, -kept)) this.images.delete(partID);
  }

  /** The messages that no summary covers. Answers that failed before their first word are left out. */
  entries(): Entry[] {
    const { store, sessionID } = this.scope;
    const callIDs = new Set<string>();
    return store.messages(sessionID, { after: store.summary(sessionID)?.lastMessageID }).flatMap((stored) => {
      const message = stored.info.role === 'user' ? this.userMessage(stored) : this.assistantMessage(stored, callIDs);
      const isEmpty = message.role === 'assistant' && message.text === '' && message.calls.length === 0;
      return isEmpty ? [] : { messageID: stored.info.id, message };
    });
  }

  /** What is sent: the summary, the task word for word even when the summary covers it, and the entries. */
  messages(entries: readonly Entry[]): ModelMessage[] {
    const { store, sessionID, userMessageID } = this.scope;
    const summary = store.summary(sessionID);
    const task = entries.some(({ messageID }) => messageID === userMessageID)
      ? undefined
      : store.message(sessionID, userMessageID);
    const messages = [
      ...(summary ? [said(`Summary of the conversation and of your work so far:\n\n${summary.text}`)] : []),
      ...(task ? [this.userMessage(task)] : []),
      ...entries.map(({ message }) => message),
    ];
    // After a retry an answer that broke off has no word of the user behind it, and providers want one.
    return messages.flatMap((message, index) =>
      message.role === 'assistant' && message.calls.length === 0 && messages[index + 1]?.role !== 'user'
        ? [message, said('Your answer broke off. Go on from where it stopped.')]
        : message,
    );
  }

  private userMessage(stored: SessionMessage): UserMessage {
    const message = this.userMessages.get(stored.info.id) ?? userContent(this.scope, stored);
    this.userMessages.set(stored.info.id, message);
    return message;
  }

  private assistantMessage({ info, parts }: SessionMessage, callIDs: Set<string>): AssistantMessage {
    const textOf = (type: 'text' | 'reasoning') => parts.map((part) => (part.type === type ? part.text : '')).join('');
    const echoes = this.echoes.get(info.id);
    return {
      role: 'assistant',
      text: textOf('text').trim(),
      reasoning: echoes ? textOf('reasoning') : '',
      echoes: echoes ?? [],
      calls: parts.flatMap((part) => (part.type === 'tool' ? this.answeredCall(part, callIDs) : [])),
    };
  }

  private answeredCall({ id: partID, callID, tool, state }: ToolPart, callIDs: Set<string>): AnsweredCall {
    // The session may have begun with a provider that is less strict about ids.
    const id = WELL_FORMED_CALL_ID.test(callID) && !callIDs.has(callID) ? callID : partID;
    callIDs.add(id);
    const failed = state.status !== 'completed';
    const result = state.status === 'error' ? state.error : failed ? 'The call did not finish' : state.output;
    const images = this.images.get(partID) ?? [];
    return {
      id,
      name: nameForModel(tool),
      input: state.input,
      result: result.trim() ? result : '(no output)',
      failed,
      images,
    };
  }
}

export function said(text: string): UserMessage {
  return { role: 'user', text, images: [] };
}
