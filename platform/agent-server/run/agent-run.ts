import { setImmediate as nextTurnOfLoop } from 'node:timers/promises';
import type { AgentError } from '@velmor/shared/agent-server/message';
import type { SessionMessage } from '@velmor/shared/agent-server/session';
import type { SessionJournal } from '../events/session-journal.ts';
import { requireFolder } from '../files/confinement.ts';
import { Answer } from './answer.ts';
import { ModelContext } from './context/model-context.ts';
import { systemPrompt } from './context/system-prompt.ts';
import type { Finish } from './providers/model-protocol.ts';
import { agentErrorOf, RunFailure, wordsOf } from './run-failure.ts';
import type { RunScope } from './run-scope.ts';
import { Toolbox } from './tools/toolbox.ts';
import { TurnRetries } from './turn-retries.ts';

/** A model whose calls fail this often in a row would never stop, and the user may not notice it. */
const MAX_FRUITLESS_STEPS = 12;

export interface RunEnd {
  /** Absent when the run completed. */
  error?: AgentError;
  lastText: string;
}

/**
 * The loop of one run: ask the model, do what it asks for, ask again, until it answers without a tool call. After a
 * failure that may pass, the loop goes on where it was, and the session stays busy meanwhile: whoever waits for the run,
 * like a scheduled job, waits for its outcome.
 */
export class AgentRun {
  readonly retries = new TurnRetries();
  private readonly toolbox: Toolbox;
  private readonly context: ModelContext;
  /** The assistant message of the current step. Every failure is stored in such a message. */
  private answer: Answer;
  private lastText = '';
  private usedTools = false;
  private fruitlessSteps = 0;

  constructor(private readonly scope: RunScope) {
    this.toolbox = new Toolbox(scope);
    this.context = new ModelContext(scope);
    this.answer = new Answer(scope);
  }

  /** Resolves after the run's last event, and never rejects. */
  async run(): Promise<RunEnd> {
    const { signal } = this.scope;
    // The caller learns that the prompt is stored before any work on it starts.
    await nextTurnOfLoop();
    let error = await this.attempt();
    while (error && !signal.aborted) {
      const nextAttempt = this.retries.attemptAfter(error);
      if (nextAttempt === null) break;
      this.reportFailure(error, nextAttempt);
      const reason = await this.retries.pause(signal);
      if (reason === 'prompt') return { error, lastText: this.lastText };
      error = reason === 'stop' ? this.errorOf(signal.reason) : await this.attempt(() => this.reopen());
    }
    this.close(error);
    return { error, lastText: this.lastText };
  }

  /** Resolves with the failure that ended the attempt. */
  private async attempt(prepare?: () => void): Promise<AgentError | undefined> {
    try {
      prepare?.();
      while (await this.step()) this.answer = new Answer(this.scope);
      return undefined;
    } catch (thrown) {
      return this.errorOf(thrown);
    }
  }

  private reopen(): void {
    const { journal, store, sessionID, agent, wishes, folder } = this.scope;
    requireFolder(folder.run);
    const failed = store.message(sessionID, this.answer.id);
    journal.together(() => {
      journal.beginRun(sessionID, { agent: agent.name, model: wishes.model });
      if (failed) removeFailure(journal, failed);
    });
    this.answer = new Answer(this.scope);
  }

  /** Answers whether the model is to be asked again. */
  private async step(): Promise<boolean> {
    const { answer } = this;
    answer.open();
    const finish = await this.ask();
    answer.endText();
    this.lastText = answer.text.trim() || this.lastText;

    const calledTools = answer.calls.length > 0;
    if (calledTools) await this.runCalls(finish);
    else this.requireWholeAnswer(finish);
    this.context.keepImages(answer);
    answer.close();
    this.retries.onProgress();
    return calledTools;
  }

  private async ask(): Promise<Finish> {
    const { scope } = this;
    scope.signal.throwIfAborted();
    const tools = await this.toolbox.offers();
    const frame = { system: systemPrompt(scope, tools), tools, temperature: scope.agent.temperature };
    return this.context.ask(frame, this.answer);
  }

  private async runCalls(finish: Finish): Promise<void> {
    const { calls } = this.answer;
    await this.toolbox.run(calls, finish);
    this.scope.signal.throwIfAborted();
    this.usedTools = true;
    this.fruitlessSteps = calls.every((call) => call.failed) ? this.fruitlessSteps + 1 : 0;
    if (this.fruitlessSteps >= MAX_FRUITLESS_STEPS) {
      throw new RunFailure('UnknownError', `The model's tool calls failed ${MAX_FRUITLESS_STEPS} times in a row`);
    }
  }

  private requireWholeAnswer(finish: Finish): void {
    if (finish === 'length') throw new RunFailure('APIError', "The answer was cut off at the model's output limit");
    if (finish === 'refused') throw new RunFailure('APIError', 'The model declined to go on with this answer');
    // Some models have nothing to add once their last call has worked.
    if (this.answer.text.trim() === '' && !this.usedTools) {
      throw new RunFailure('APIError', 'The provider returned empty output');
    }
  }

  private errorOf(thrown: unknown): AgentError {
    const { signal, withoutSecrets } = this.scope;
    return agentErrorOf(signal.aborted ? signal.reason : thrown, withoutSecrets);
  }

  private reportFailure(error: AgentError, nextAttempt: number | null): void {
    const { journal, sessionID, log, signal } = this.scope;
    if (!signal.aborted) {
      const plan = nextAttempt === null ? '' : `; attempt ${nextAttempt} will follow`;
      log.warn('run', `The run of ${sessionID} failed: ${error.name} ${error.data.statusCode ?? ''}${plan}`);
    }
    this.evenOnFullDisk(() => this.answer.close(error));
    this.evenOnFullDisk(() => journal.publish(sessionID, 'session.error', { error, nextAttempt }));
  }

  private close(error: AgentError | undefined): void {
    const { journal, sessionID, signal } = this.scope;
    if (error) this.reportFailure(error, null);
    const outcome = !error ? 'completed' : signal.aborted ? 'interrupted' : 'failed';
    this.evenOnFullDisk(() => journal.endRun(sessionID, { outcome, error }));
  }

  /** On a full disk, a failed write of a large record must not prevent the small one that ends the run. */
  private evenOnFullDisk(write: () => void): void {
    try {
      write();
    } catch (error) {
      this.scope.log.error('run', `The end of the run of ${this.scope.sessionID} was not stored: ${wordsOf(error)}`);
    }
  }
}

/** Prepares the session for a further attempt: an empty answer goes, and one with parts loses only its error. */
export function removeFailure(journal: SessionJournal, { info, parts }: SessionMessage): void {
  if (parts.length === 0) journal.publish(info.sessionID, 'message.removed', { messageID: info.id });
  else if (info.role === 'assistant')
    journal.publish(info.sessionID, 'message.updated', { info: { ...info, error: null } });
}
