/*
 * Takes a session from a prompt or a retry to a running `AgentRun`, and keeps that run in a map
 * under its session until it ends. Both ways in first await the session's folder and
 * configuration, look at the session's state only after that, and then plan and start in one
 * synchronous stretch. A sub-agent takes the same last steps in a new session of its own, with a
 * plan that is derived from its caller's. What the user answers meanwhile goes to the one
 * `UserRequests` that all runs share.
 */
import { setMaxListeners } from 'node:events';
import type { UserMessageInfo } from '@velmor/shared/agent-server/message';
import type { PermissionResponse } from '@velmor/shared/agent-server/permission';
import type { PromptBody, PromptPart } from '@velmor/shared/agent-server/prompt';
import type { QuestionRequest } from '@velmor/shared/agent-server/question';
import type { AgentSession } from '@velmor/shared/agent-server/session';
import type { Configuration } from '../configuration/configuration-contract.ts';
import { secretOutputs, withoutSecrets } from '../environment/child-environment.ts';
import { requireFolder } from '../files/confinement.ts';
import { newId, newMessageId } from '../identifiers.ts';
import { sessionBusy, sessionNotFound, shuttingDown } from '../refusal.ts';
import type { PromptWishes } from '../store/session-records.ts';
import { AgentRun, type RunEnd, removeFailure } from './agent-run.ts';
import { PermissionPolicy } from './permissions/permission-policy.ts';
import { UserRequests } from './permissions/user-requests.ts';
import { ModelTraitsCache } from './providers/model-traits.ts';
import type { Caller, RunManager } from './run-contract.ts';
import { RunFailure } from './run-failure.ts';
import { chooseAgent, chooseEndpoint, isTeamMemberOf } from './run-plan.ts';
import type { RunNeeds, RunPlan, SubAgentTask } from './run-scope.ts';
import { SeenFiles } from './tools/files/seen-files.ts';
import type { TurnRetries } from './turn-retries.ts';

type Place = Pick<RunPlan, 'workspace' | 'folder' | 'configuration'>;

/**
 * The handles by which a run is reached from outside: `stopper` ends it, `retries` steers the
 * pause between two attempts, and `ended` settles when nothing of it is left to wait for.
 */
interface ActiveRun {
  stopper: AbortController;
  retries: TurnRetries;
  ended: Promise<RunEnd>;
}

export function createRunManager(needs: RunNeeds): RunManager {
  return new Runs(needs);
}

/**
 * There is no `await` between the check whether a session is busy and the start of its run, so two runs never start.
 */
class Runs implements RunManager {
  /**
   * By session id. An entry stays during the pause between two attempts, so a session that waits
   * for its next attempt still counts as busy in `requireIdle`.
   */
  private readonly active = new Map<string, ActiveRun>();
  private readonly requests: UserRequests;
  private readonly traits = new ModelTraitsCache();
  private readonly seenFiles = new SeenFiles();
  private stopped = false;

  constructor(private readonly needs: RunNeeds) {
    this.requests = new UserRequests(needs.journal);
  }

  async prompt(sessionID: string, body: PromptBody, { trusted }: Caller): Promise<void> {
    const { messageID = newMessageId(), parts, ...wishes } = body;
    const place = await this.placeOf(sessionID);
    // A message that is already stored ends the call quietly, so a client may send a prompt again
    // under the same `messageID` without starting a second run. This stands before the busy check,
    // because the first sending may still be running.
    if (this.needs.store.message(sessionID, messageID)) return;
    // A failed turn that waits for its next attempt makes room for the new prompt.
    if (!this.nextAttempt(sessionID)) this.requireIdle(sessionID);
    // Planning comes before anything is stored: an unknown agent or a missing model throws here
    // and leaves no message behind.
    const plan = this.plan(place, sessionID, messageID, { ...wishes, trusted });
    this.start(plan, () => this.publishPrompt(plan, parts));
  }

  async retry(sessionID: string, attempt?: number): Promise<'started' | 'nothing_to_retry'> {
    const { store, journal } = this.needs;
    const place = await this.placeOf(sessionID);
    // A run that is pausing can go on by itself. Then no new plan is made and nothing is removed
    // from the session.
    if (this.active.get(sessionID)?.retries.attemptNow(attempt)) return 'started';
    this.requireIdle(sessionID);
    const userMessageID = store.lastUserMessageID(sessionID);
    const [last] = store.messages(sessionID, { limit: 1 });
    // Only an assistant message that ended in an error can be tried again. If the last message is
    // the user's, or an answer without an error, nothing starts.
    if (!userMessageID || last?.info.role !== 'assistant' || !last.info.error) return 'nothing_to_retry';
    // The attempts are over. Only after a restart, which interrupts a pause, may the page's countdown go on.
    if (attempt !== undefined && store.session(sessionID)?.outcome === 'failed') return 'nothing_to_retry';

    // The new run keeps the wishes of the prompt but takes the agent that gave the failed answer.
    // Without recorded wishes the run counts as not trusted.
    const wishes = store.promptWishes(sessionID, userMessageID) ?? { trusted: false };
    const plan = this.plan(place, sessionID, userMessageID, { ...wishes, agent: last.info.agent });
    this.start(plan, () => removeFailure(journal, last));
    return 'started';
  }

  nextAttempt(sessionID: string): number | undefined {
    return this.active.get(sessionID)?.retries.nextAttempt;
  }

  async abort(sessionID: string): Promise<void> {
    const run = this.active.get(sessionID);
    // The word "aborted" in this message matters: it marks the end as the user's own, after which
    // no further attempt follows. Without an active run the method returns with nothing done.
    run?.stopper.abort(new RunFailure('MessageAbortedError', 'The run was aborted'));
    await run?.ended;
  }

  answerPermission(sessionID: string, requestID: string, response: PermissionResponse): void {
    this.requests.answerPermission(sessionID, requestID, response);
  }

  openQuestions(workspaceID: string, sessionID?: string): QuestionRequest[] {
    return this.requests.openQuestions(workspaceID, sessionID);
  }

  answerQuestion(sessionID: string, requestID: string, answers: string[][]): void {
    this.requests.answerQuestion(sessionID, requestID, answers);
  }

  rejectQuestion(sessionID: string, requestID: string): void {
    // `null` in place of the answers stands for the rejection.
    this.requests.answerQuestion(sessionID, requestID, null);
  }

  forgetAnswers(workspaceID: string): void {
    this.requests.forgetAnswers(workspaceID);
  }

  async stop(): Promise<void> {
    // Set before the runs are aborted, so that a prompt which is still loading its configuration
    // is refused when it reaches `requireIdle`.
    this.stopped = true;
    // All runs get their abort before the first end is awaited. A sub-agent may get it twice, from
    // its caller and from here; the second abort of a controller has no effect.
    await Promise.all([...this.active.keys()].map((sessionID) => this.abort(sessionID)));
  }

  /**
   * The step that awaits. Another prompt may start a run while the configuration loads, so callers
   * must look at `active` and the messages after this call, not before it.
   */
  private async placeOf(sessionID: string): Promise<Place> {
    const { session, workspace } = this.find(sessionID);
    const folder = { workspace: workspace.directory, run: session.directory };
    requireFolder(folder.run);
    return { workspace, folder, configuration: await this.needs.configuration.load(folder) };
  }

  private find(sessionID: string): { session: AgentSession; workspace: Place['workspace'] } {
    const session = this.needs.store.session(sessionID);
    const workspace = this.needs.store.workspaceOf(sessionID);
    if (!session || !workspace) throw sessionNotFound();
    return { session, workspace };
  }

  /**
   * The shutdown is checked first, so a busy session also reports the shutdown once the server is
   * stopping.
   */
  private requireIdle(sessionID: string): void {
    if (this.stopped) throw shuttingDown();
    if (this.active.has(sessionID)) throw sessionBusy();
  }

  private plan(place: Place, sessionID: string, userMessageID: string, wishes: PromptWishes): RunPlan {
    const { workspace, folder, configuration } = place;
    // Read again rather than passed on from `placeOf`, as the session may have changed while the
    // configuration was loading.
    const { session } = this.find(sessionID);
    const agent = chooseAgent(configuration, wishes.agent);
    // The first model that is set wins, in the order prompt, session, agent, configuration. If the
    // session has model A and the agent names B, a prompt without a model runs on A.
    const endpoint = chooseEndpoint(
      configuration,
      wishes.model ?? session.model ?? agent.model ?? configuration.model,
      this.traits,
    );
    const policy = new PermissionPolicy([...configuration.permissions, ...agent.permissions, ...session.permission]);
    return { sessionID, userMessageID, workspace, folder, configuration, agent, endpoint, wishes, policy };
  }

  /** `opening` publishes what the run starts from; it is stored together with the session's turning busy. */
  private start(plan: RunPlan, opening: () => void): ActiveRun {
    const { journal } = this.needs;
    journal.together(() => {
      journal.beginRun(plan.sessionID, { agent: plan.agent.name, model: plan.wishes.model });
      opening();
    });
    // This comes after the opening is stored. If storing throws, the code never gets here and the
    // old run keeps its waiting attempt.
    this.active.get(plan.sessionID)?.retries.giveWay();
    const stopper = new AbortController();
    // Every call that runs beside others listens, and every command that stays in the background.
    setMaxListeners(0, stopper.signal);
    // Collected once from the plan's configuration, so the run goes on masking the keys it was
    // started with.
    const secrets = this.secretsOf(plan.configuration);
    const run = new AgentRun({
      ...this.needs,
      ...plan,
      signal: stopper.signal,
      requests: this.requests,
      seenFiles: this.seenFiles,
      withoutSecrets: (text) => withoutSecrets(text, secrets),
      delegate: (task) => this.delegate(plan, stopper.signal, task),
    });
    const letServersGo = this.needs.mcp.keepForRun(plan.folder);
    // The callback uses `active`, which is declared further down. That works because a `finally`
    // callback runs at the earliest after the present synchronous code.
    const ended = run.run().finally(() => {
      letServersGo();
      // A prompt may have replaced this run during a pause.
      if (this.active.get(plan.sessionID) === active) this.active.delete(plan.sessionID);
    });
    const active = { stopper, retries: run.retries, ended };
    // This may overwrite the entry of a run that gave way. When run A is replaced by B, the late
    // end of A finds B here and deletes nothing.
    this.active.set(plan.sessionID, active);
    return active;
  }

  private publishPrompt({ sessionID, userMessageID: messageID, agent, wishes }: RunPlan, parts: PromptPart[]): void {
    const { journal, store } = this.needs;
    const time = { created: journal.nextMessageTime(sessionID) };
    const info: UserMessageInfo = { id: messageID, sessionID, role: 'user', time, agent: agent.name };
    journal.publish(sessionID, 'message.updated', { info });
    // `retry` reads these wishes back to plan its new run.
    store.recordPrompt(sessionID, messageID, wishes);
    for (const part of parts) {
      journal.publish(sessionID, 'message.part.updated', { part: { ...part, id: newId('prt'), messageID, sessionID } });
    }
  }

  /** A sub-agent gets the session's rules and the prompt's `system` and `tools`, and may do no more than its caller. */
  private delegate(parent: RunPlan, signal: AbortSignal, { agent, title, prompt }: SubAgentTask) {
    // An agent from elsewhere may name a provider that this user doesn't have.
    const hasOwnModel = agent.model && parent.configuration.providers.has(agent.model.providerID);
    // An agent without a usable model of its own runs on the endpoint of its caller.
    const { provider, model } = hasOwnModel
      ? chooseEndpoint(parent.configuration, agent.model, this.traits)
      : parent.endpoint;
    // The chosen model is stored in the session because `plan` prefers it to the agent's.
    // Otherwise an agent whose provider is missing would be refused there, although the caller's
    // endpoint was chosen for it.
    const { id: sessionID } = this.needs.journal.createSession({
      workspace: parent.workspace,
      directory: parent.folder.run,
      parentID: parent.sessionID,
      permission: this.find(parent.sessionID).session.permission,
      model: { providerID: provider.id, modelID: model.key },
      title,
    });
    // For a team member `caller` is empty, so neither the leader's tool switches nor the leader's
    // policy limits it.
    const caller = isTeamMemberOf(parent.agent, agent) ? undefined : parent;
    const switches = [caller?.agent.tools, parent.wishes.tools].flatMap((tools) => Object.entries(tools ?? {}));
    // Only switches that are off are handed down, and an "on" cannot undo an "off": `{ bash: false
    // }` from the caller and `{ bash: true, read: true }` from the prompt give `{ bash: false }`.
    const tools = Object.fromEntries(switches.filter(([, isOn]) => !isOn));
    const wishes = { agent: agent.name, system: parent.wishes.system, tools, trusted: false };
    // The caller's plan serves as the place, so the sub-agent works in the same folder and with
    // the configuration that was fixed when its caller started.
    const own = this.plan(parent, sessionID, newMessageId(), wishes);
    const plan = { ...own, policy: caller ? own.policy.within(caller.policy) : own.policy, parent };
    const { ended, stopper } = this.start(plan, () => this.publishPrompt(plan, [{ type: 'text', text: prompt }]));
    // Also when the sub-agent has finished by then: it may have left commands in the background.
    signal.addEventListener('abort', () => stopper.abort(signal.reason));
    // A failed run resolves `ended` with an `error`. Here that becomes a rejection, so the caller
    // cannot take a half-finished text for the answer.
    const answer = ended.then(({ error, lastText }) => {
      if (error) throw new Error(`The sub-agent did not finish: ${error.data.message}`);
      return lastText;
    });
    return { sessionID, answer };
  }

  private secretsOf({ providers }: Configuration): string[] {
    return [...secretOutputs(this.needs.variables), ...[...providers.values()].flatMap(({ apiKey }) => apiKey ?? [])];
  }
}
