import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AgentError, ToolPart } from '@velmor/shared/agent-server/message';
import type { PermissionResponse } from '@velmor/shared/agent-server/permission';
import type { RunOutcome, SessionMessage } from '@velmor/shared/agent-server/session';
import { expect, onTestFinished } from 'vitest';
import type { EventReader } from './event-reader.ts';
import { type RunningServer, type ServerSetUp, startServer, writeTestFile } from './running-server.ts';
import { SCRIPTED_VARIABLES, type ScriptedProvider, type Step, startScriptedProvider } from './scripted-provider.ts';
import type { Protocol } from './scripted-requests.ts';

interface AgentSetUp extends Omit<ServerSetUp, 'configuration'> {
  protocol?: Protocol;
  /** Over the provider's options and the model's entry. */
  options?: object;
  model?: object;
  /** Further keys of the global configuration. */
  configuration?: object;
  /** The workspace's `permission`. */
  permission?: object | string;
  /** The body with which the session is created. */
  session?: object;
}

interface EndedRun {
  outcome: RunOutcome;
  error?: AgentError;
  /** The assistant messages of the last turn. */
  answers: SessionMessage[];
  tools: ToolPart[];
}

/** The built server with a scripted provider and one session, all ended with the test. */
export async function startAgent(setUp: AgentSetUp = {}): Promise<AgentActivity> {
  const provider = await startScriptedProvider();
  onTestFinished(() => provider.close());
  const server = await startServer({
    configuration: { ...provider.configuration(setUp.protocol, setUp), ...setUp.configuration },
    files: { '.zarn/zarn.jsonc': { permission: setUp.permission }, ...setUp.files },
    variables: { ...SCRIPTED_VARIABLES, ...setUp.variables },
  });
  onTestFinished(() => server.dispose());
  const events = await server.events();
  return new AgentActivity(provider, server, events, (await server.createSession(setUp.session)).id);
}

/** Matches the result of a failed call in which the pattern occurs. */
export function failure(pattern: string): unknown {
  return expect.stringMatching(new RegExp(`^Error: [^]*(${pattern})`));
}

export class AgentActivity {
  constructor(
    readonly provider: ScriptedProvider,
    readonly server: RunningServer,
    readonly events: EventReader,
    readonly id: string,
  ) {}

  path(name: string): string {
    return join(this.server.workspace, name);
  }

  read(name: string): string {
    return readFileSync(this.path(name), 'utf8');
  }

  write(name: string, content: object | string): void {
    writeTestFile(this.path(name), content);
  }

  post(action: string, body: object = {}) {
    return this.server.ok('POST', `${this.server.agent}/session/${this.id}/${action}`, body);
  }

  prompt(text = 'Go', more: object = {}): Promise<void> {
    return this.server.prompt(this.id, text, more);
  }

  async run(text?: string, more?: object): Promise<EndedRun> {
    await this.prompt(text, more);
    return this.ended();
  }

  /**
   * Resolves with the run's next failure. With a `nextAttempt` the server waits before it repeats the turn; a retry, an
   * abort and a prompt all end that pause.
   */
  async failure() {
    const { error, nextAttempt } = (await this.events.next('session.error', this.id)).properties;
    const last = (await this.server.snapshot(this.id)).messages.at(-1);
    return { error, nextAttempt, parts: last?.parts ?? [] };
  }

  /** Lets the model make these calls in one answer, and resolves with the results as it got them. */
  async results(...calls: Step[]): Promise<string[]> {
    this.provider.reply(calls, 'Done');
    expect((await this.run()).error).toBeUndefined();
    return this.provider.calls.at(-1)?.results ?? [];
  }

  /** Waits for the next request for permission, of any session, and answers it. */
  async permit(response: PermissionResponse) {
    const { sessionID, id, permission, patterns } = (await this.events.next('permission.asked')).properties;
    await this.server.ok('POST', `${this.server.agent}/session/${sessionID}/permissions/${id}`, { response });
    return [permission, ...patterns];
  }

  /** Waits for the end of the run, and checks what must hold at every end. */
  async ended(): Promise<EndedRun> {
    const { outcome } = (await this.events.next('session.idle', this.id)).properties;
    const { messages, status } = await this.server.snapshot(this.id);
    const answers = messages.slice(messages.findLastIndex(({ info }) => info.role === 'user') + 1);
    const tools = answers.flatMap(({ parts }) => parts.filter((part) => part.type === 'tool'));
    const last = answers.at(-1)?.info;
    const error = (last?.role === 'assistant' && last.error) || undefined;
    const types = this.events.of(this.id).map(({ type }) => type);
    const count = (...wanted: string[]) => types.filter((type) => wanted.includes(type)).length;

    const closing = [
      'message.updated',
      ...(error ? ['session.error'] : []),
      'session.updated',
      'session.status',
      'session.idle',
    ];
    expect(types.slice(-closing.length)).toEqual(closing);
    expect(count('permission.asked', 'question.asked')).toBe(
      count('permission.replied', 'question.replied', 'question.rejected'),
    );
    expect(answers.filter(({ info }) => !info.time.completed)).toEqual([]);
    expect(tools.filter(({ state }) => state.status === 'pending' || state.status === 'running')).toEqual([]);
    expect([status.type, outcome === 'completed', this.server.output.stderr]).toEqual(['idle', !error, '']);
    return { outcome, error, answers, tools };
  }
}
