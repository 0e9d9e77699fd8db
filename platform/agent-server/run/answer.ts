/*
 * Builds one assistant message from streamed pieces and reports each change to the session
 * journal. `open` comes first, since it fixes the creation time that `close` reuses; between them,
 * `add` extends the current text part or starts a tool call. At most one text or reasoning part is
 * being written at a time, and a change of type, a call or `close` ends it.
 */
import type { AgentError, AssistantMessageInfo, TextPart, TokenUsage } from '@velmor/shared/agent-server/message';
import { newId, newMessageId } from '../identifiers.ts';
import type { AnswerPiece } from './providers/model-protocol.ts';
import type { RunScope } from './run-scope.ts';
import { ToolCall } from './tools/tool-call.ts';

/** One assistant message while it is written: turns the pieces that a model sends into parts and their events. */
export class Answer {
  readonly id = newMessageId();
  readonly calls: ToolCall[] = [];
  /** What the provider wants back unchanged with this message. */
  readonly echoes: unknown[] = [];
  /** All that was said, without the reasoning. */
  text = '';
  tokens: TokenUsage = { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } };

  private created = Date.now();
  private writing: TextPart | undefined;

  constructor(private readonly scope: RunScope) {}

  get hasBegun(): boolean {
    return this.writing !== undefined || this.calls.length > 0;
  }

  open(): void {
    const { journal, sessionID } = this.scope;
    // The journal's time replaces the provisional one set at construction.
    this.created = journal.nextMessageTime(sessionID);
    journal.publish(sessionID, 'message.updated', { info: this.info() });
  }

  add(piece: AnswerPiece): void {
    switch (piece.type) {
      case 'text':
      case 'reasoning':
        this.addText(piece.type, piece.text);
        break;
      case 'call':
        this.addCall(piece.name, piece.id);
        break;
      case 'arguments':
        // `piece.call` is an index into `calls`, in order of arrival; arguments for an index
        // without a call are dropped.
        this.calls[piece.call]?.addArguments(piece.text);
        break;
      case 'echo':
        this.echoes.push(piece.value);
        break;
      case 'usage':
        // Replaces the earlier counts and does not add to them, so the last usage piece counts.
        this.tokens = piece.tokens;
        break;
    }
  }

  /** Publishes the current text once more as a whole. */
  endText(): void {
    const { journal, sessionID } = this.scope;
    if (this.writing) journal.publish(sessionID, 'message.part.updated', { part: this.writing });
    this.writing = undefined;
  }

  close(error?: AgentError): void {
    const { journal, sessionID } = this.scope;
    // The creation time may be ahead of the clock: created at 1005 and closed at 1003 gives 1005,
    // so a message never ends before it began.
    const completed = Math.max(Date.now(), this.created);
    const time = { created: this.created, updated: completed, completed };
    journal.together(() => {
      this.endText();
      // Runs before the final update, so the calls are told of the failure before the message
      // carries it.
      if (error) for (const call of this.calls) call.giveUp(error.data.message);
      journal.publish(sessionID, 'message.updated', { info: { ...this.info(), time, error } });
    });
  }

  private addText(type: TextPart['type'], text: string): void {
    const { journal, sessionID } = this.scope;
    if (text === '') return;
    if (type === 'text') this.text += text;
    if (this.writing?.type === type) {
      this.writing.text += text;
      const delta = { messageID: this.id, partID: this.writing.id, field: 'text', delta: text } as const;
      journal.publish(sessionID, 'message.part.delta', delta);
      return;
    }
    this.endText();
    this.writing = { id: newId('prt'), messageID: this.id, sessionID, type, text };
    // Publishes a copy, because later deltas change `writing.text` in place.
    journal.publish(sessionID, 'message.part.updated', { part: { ...this.writing } });
  }

  private addCall(name: string, id: string | undefined): void {
    this.endText();
    // Small model servers give their calls no id, or always the same one.
    const usable = this.calls.some((call) => call.id === id) ? undefined : id;
    // With an id that an earlier call already has, `usable` is undefined, so two calls never share
    // the provider's id.
    const call = new ToolCall(this.scope, this.id, name, usable);
    this.calls.push(call);
    call.announce();
  }

  private info(): AssistantMessageInfo {
    const { sessionID, userMessageID, agent, endpoint } = this.scope;
    return {
      id: this.id,
      sessionID,
      role: 'assistant',
      parentID: userMessageID,
      agent: agent.name,
      providerID: endpoint.provider.id,
      modelID: endpoint.model.key,
      time: { created: this.created },
      tokens: this.tokens,
      cost: 0,
    };
  }
}
