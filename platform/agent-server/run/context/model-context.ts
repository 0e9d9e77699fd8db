import type { Answer } from '../answer.ts';
import { askModel } from '../providers/model-client.ts';
import type { Finish, ModelRequest } from '../providers/model-protocol.ts';
import { RunFailure } from '../run-failure.ts';
import type { RunScope } from '../run-scope.ts';
import {
  type Entry,
  keptResults,
  shortenedToFit,
  sizeOfRequest,
  startOfNewest,
  summaryRequest,
  withoutOutputs,
} from './compaction.ts';
import { Conversation } from './conversation.ts';

/**
 * Shares of the model's context: how much a request may fill, and how much of it stays unchanged when it is too large.
 */
const USABLE_SHARE = 0.9;
const NEWEST_SHARE = 0.3;
/** Pruning must get a request below this share. Otherwise it would repeat every few steps and defeat the prompt cache. */
const SHARE_AFTER_PRUNING = 0.75;
const KEPT_RESULTS_SHARE = 0.25;
const MAX_OVERFLOWS = 5;
/** When a provider finds a request too long that we took for short enough, the next one is this much of it. */
const SHARE_AFTER_OVERFLOW = 0.6;

/** Between Chinese and English text. The provider's counts correct it, within what any text can come to. */
const BYTES_PER_TOKEN = { assumed: 3.3, least: 1.5, most: 6 };

type Frame = Omit<ModelRequest, 'messages'>;

/** Limits the requests of a run to the model's context. The stored messages are not changed. */
export class ModelContext {
  private readonly conversation: Conversation;
  /** Set by an overflow in this run. It becomes the model's limit once a request within it has been accepted. */
  private triedMaxBytes = Number.POSITIVE_INFINITY;

  constructor(private readonly scope: RunScope) {
    this.conversation = new Conversation(scope);
  }

  keepImages(answer: Answer): void {
    this.conversation.keepImages(answer);
  }

  /** Asks the model with as much of the conversation as fits, and writes what it says into `answer`. */
  async ask(frame: Frame, answer: Answer): Promise<Finish> {
    try {
      const finish = await this.sendFitting(frame, answer);
      this.conversation.record(answer.id, { echoes: answer.echoes });
      return finish;
    } catch (error) {
      // The text of an aborted answer stays: the user's next prompt may refer to it.
      if (answer.hasBegun && !this.scope.signal.aborted) this.conversation.record(answer.id, { broken: true });
      throw error;
    }
  }

  private get maxBytes(): number {
    const { model, traits } = this.scope.endpoint;
    const configured = model.limit.context * USABLE_SHARE * (traits.bytesPerToken ?? BYTES_PER_TOKEN.assumed);
    return Math.min(configured, traits.maxRequestBytes ?? configured, this.triedMaxBytes);
  }

  /** The configured limit may be a guess, so an overflow is answered with shorter requests. */
  private async sendFitting(frame: Frame, answer: Answer): Promise<Finish> {
    let refused: { error: RunFailure; size: number } | undefined;
    for (let overflows = 0; ; overflows += 1) {
      let size = Number.POSITIVE_INFINITY;
      try {
        const request = await this.fitting(frame);
        size = sizeOfRequest(request);
        if (refused && size >= refused.size) throw refused.error;
        const finish = await this.send(request, answer);
        // 413 is about the bytes of the body, mostly of images, and says nothing about the model's context.
        if (refused && refused.error.details.statusCode !== 413) {
          this.scope.endpoint.traits.maxRequestBytes = Math.max(size, this.triedMaxBytes);
        }
        return finish;
      } catch (error) {
        if (!(error instanceof RunFailure && error.name === 'ContextOverflowError')) throw error;
        if (error === refused?.error || answer.hasBegun || overflows >= MAX_OVERFLOWS) throw error;
        refused = { error, size };
        this.triedMaxBytes = Math.min(size, this.maxBytes) * SHARE_AFTER_OVERFLOW;
      }
    }
  }

  private async send(request: ModelRequest, answer: Answer): Promise<Finish> {
    const { endpoint, signal } = this.scope;
    const finish = await askModel(endpoint, request, signal, (piece) => answer.add(piece));
    const { tokens } = answer;
    const measured = sizeOfRequest(request) / (tokens.input + tokens.cache.read + tokens.cache.write);
    if (measured >= BYTES_PER_TOKEN.least && measured <= BYTES_PER_TOKEN.most) endpoint.traits.bytesPerToken = measured;
    return finish;
  }

  /** Old outputs go first; a summary costs a call and loses more. The newest step is shortened last. */
  private async fitting(frame: Frame): Promise<ModelRequest> {
    const { maxBytes } = this;
    const requestOf = (entries: Entry[]) => ({ ...frame, messages: this.conversation.messages(entries) });
    const entries = this.conversation.entries();
    const whole = requestOf(entries);
    if (sizeOfRequest(whole) <= maxBytes) return whole;

    const start = startOfNewest(entries, maxBytes * NEWEST_SHARE);
    const old = entries.slice(0, start);
    const pruned = old.map(({ messageID, message }) => ({ messageID, message: withoutOutputs(message) }));
    // The newest entries count with their share at most: a summary of the old ones cannot make them smaller.
    const fitsPruned = (newest: Entry[], share: number) =>
      sizeOfRequest(requestOf([...pruned, ...newest])) <= maxBytes * share;
    if (fitsPruned(entries.slice(start), SHARE_AFTER_PRUNING) || fitsPruned([], SHARE_AFTER_PRUNING - NEWEST_SHARE)) {
      this.conversation.removeOutputs(old);
    } else await this.summarise(old, maxBytes);
    return shortenedToFit(requestOf(this.conversation.entries()), maxBytes);
  }

  private async summarise(entries: Entry[], maxBytes: number): Promise<void> {
    const { store, journal, sessionID, userMessageID, endpoint, signal } = this.scope;
    const lastMessageID = entries.at(-1)?.messageID;
    // The task itself is sent in any case, so a summary of nothing else would only add to it.
    if (!lastMessageID || entries.every(({ messageID }) => messageID === userMessageID)) return;
    const earlier = store.summary(sessionID);
    const known = earlier && [earlier.text, ...(earlier.keptResults ?? [])].join('\n\n');
    const request = summaryRequest(known, entries, maxBytes * (1 - NEWEST_SHARE));
    let text = '';
    await askModel(endpoint, request, signal, (piece) => {
      if (piece.type === 'text') text += piece.text;
    });
    if (text.trim() === '')
      throw new RunFailure('ContextOverflowError', 'The context length is exceeded, and no summary came');
    const kept = keptResults(earlier?.keptResults ?? [], entries, maxBytes * KEPT_RESULTS_SHARE);
    store.setSummary(sessionID, { lastMessageID, text: text.trim(), keptResults: kept });
    journal.publish(sessionID, 'session.compacted', {});
  }
}
