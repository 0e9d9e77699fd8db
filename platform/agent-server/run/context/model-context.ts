import type { Answer } from '../answer.ts';
import { askModel } from '../providers/model-client.ts';
import type { Finish, ModelRequest } from '../providers/model-protocol.ts';
import { RunFailure } from '../run-failure.ts';
import type { RunScope } from '../run-scope.ts';
import { sizeOfRequest, startOfNewest, summaryRequest, withoutOldOutputs } from './compaction.ts';
import { Conversation, type Entry } from './conversation.ts';

/** Shares of the model's context: how much a request may fill, and how much of that stays as it is when it is too much. */
const USABLE_SHARE = 0.9;
const NEWEST_SHARE = 0.3;
/** When a provider finds a request too long that we took for short enough, the next one is this much of it. */
const SHARE_AFTER_OVERFLOW = 0.6;

/** Between Chinese and English text. The provider's counts correct it, within what any text can come to. */
const BYTES_PER_TOKEN = { assumed: 3.3, least: 1.5, most: 6 };

type Frame = Omit<ModelRequest, 'messages'>;

/** Keeps the requests of a run within the model's context. The stored messages stay as they are. */
export class ModelContext {
  private readonly conversation: Conversation;
  private bytesPerToken = BYTES_PER_TOKEN.assumed;
  private usableTokens: number;

  constructor(private readonly scope: RunScope) {
    this.conversation = new Conversation(scope);
    this.usableTokens = scope.endpoint.model.limit.context * USABLE_SHARE;
  }

  keepWhatIsNotStored(answer: Answer): void {
    this.conversation.keep(answer);
  }

  /** Asks the model with as much of the conversation as fits, and writes what it says into `answer`. */
  async ask(frame: Frame, answer: Answer): Promise<Finish> {
    const request = await this.fitting(frame);
    try {
      return await this.send(request, answer);
    } catch (error) {
      if (!(error instanceof RunFailure && error.name === 'ContextOverflowError') || answer.hasBegun) throw error;
      // The limit of a user's own endpoint is a guess. Without this, the session would fail at every further prompt.
      this.usableTokens = (sizeOfRequest(request) / this.bytesPerToken) * SHARE_AFTER_OVERFLOW;
      const shorter = await this.fitting(frame);
      if (sizeOfRequest(shorter) >= sizeOfRequest(request)) throw error;
      return this.send(shorter, answer);
    }
  }

  private async send(request: ModelRequest, answer: Answer): Promise<Finish> {
    const finish = await askModel(this.scope.endpoint, request, this.scope.signal, (piece) => answer.add(piece));
    const { tokens } = answer;
    const measured = sizeOfRequest(request) / (tokens.input + tokens.cache.read + tokens.cache.write);
    if (measured >= BYTES_PER_TOKEN.least && measured <= BYTES_PER_TOKEN.most) this.bytesPerToken = measured;
    return finish;
  }

  /** Old outputs go first; a summary costs a call and forgets more. */
  private async fitting(frame: Frame): Promise<ModelRequest> {
    const room = this.usableTokens * this.bytesPerToken;
    const requestOf = (entries: Entry[]) => ({ ...frame, messages: this.conversation.messages(entries) });
    const entries = this.conversation.entries();
    const whole = requestOf(entries);
    if (sizeOfRequest(whole) <= room) return whole;

    const start = startOfNewest(entries, room * NEWEST_SHARE);
    const pruned = requestOf(withoutOldOutputs(entries, start));
    if (sizeOfRequest(pruned) <= room) return pruned;

    await this.summarise(entries.slice(0, start), room);
    return requestOf(entries.slice(start));
  }

  private async summarise(entries: Entry[], room: number): Promise<void> {
    const { store, journal, sessionID, userMessageID, endpoint, signal } = this.scope;
    const lastMessageID = entries.at(-1)?.messageID;
    // The task itself is sent in any case, so a summary of nothing else would only add to it.
    if (!lastMessageID || entries.every(({ messageID }) => messageID === userMessageID)) return;
    const request = summaryRequest(store.summary(sessionID)?.text, entries, room * (1 - NEWEST_SHARE));
    let text = '';
    await askModel(endpoint, request, signal, (piece) => {
      if (piece.type === 'text') text += piece.text;
    });
    if (text.trim() === '')
      throw new RunFailure('ContextOverflowError', 'The context length is exceeded, and no summary came');
    store.setSummary(sessionID, { lastMessageID, text: text.trim() });
    journal.publish(sessionID, 'session.compacted', {});
  }
}
