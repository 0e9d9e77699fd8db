import { createHash } from 'node:crypto';
import {
  connectionTarget,
  type McpConnection,
  NEEDS_CONSENT,
  type ProjectEmployeeConfig,
} from '@velmor/shared/digital-employee/project-config';
import type { Logger } from '../../core/base/host-logger.ts';
import { Refusal } from '../../core/channel/action-results.ts';
import { JsonDocument } from '../../core/storage/json-document.ts';

const OWNER_ONLY = 0o600;

/**
 * The programs and services of a project's configuration that may be used. The file may have come with a cloned folder, so
 * the user has to see each of them once before its first use, and again after any change.
 */
export class AllowedConnections {
  /** Digests. */
  private readonly document: JsonDocument<string[]>;

  constructor(file: string, log: Logger) {
    const accept = (value: unknown) => (Array.isArray(value) ? value.filter((each) => typeof each === 'string') : null);
    this.document = new JsonDocument(file, { accept, log, mode: OWNER_ONLY });
  }

  /**
   * Refuses with a question that names those of the project's connections which are not allowed yet.
   * @param answered The question to which the user has said yes.
   */
  requireAllowed(project: string | null, connections: McpConnection[], answered?: string): void {
    const allowed = this.document.read() ?? [];
    const digestOf = (connection: McpConnection) =>
      createHash('sha256')
        .update(JSON.stringify([project, connection]))
        .digest('hex');
    const others = connections.filter((connection) => !allowed.includes(digestOf(connection)));
    if (others.length === 0) return;
    const names = [...new Set(others.map(describe))].join('\n');
    const question = `需要您先允许该项目使用以下程序或服务（来自 .velmor/digital-employee.json）：\n${names}`;
    requireConsent(question, answered);
    this.document.write([...allowed, ...others.map(digestOf)]);
  }
}

/** Refuses with the question, unless it is empty or the one to which the user has said yes. */
export function requireConsent(question: string, answered?: string): void {
  if (question && answered !== question) throw new Refusal(question, NEEDS_CONSENT);
}

/** Those that a task uses by itself, from its start to the regression after the merge. */
export function connectionsOfTask({ integrations = {}, mrProvider }: ProjectEmployeeConfig): McpConnection[] {
  const { context = [], feedback, mergeRequest, regression } = integrations;
  const bindings = [
    ...context,
    feedback?.logTool ? feedback : undefined,
    mrProvider === 'mcp' ? mergeRequest : undefined,
    regression,
  ];
  return bindings.flatMap((binding) => binding?.connection ?? []);
}

/** With the names of the environment variables whose values it gets. */
function describe(connection: McpConnection): string {
  const { target, variables } = connectionTarget(connection);
  return variables.length > 0 ? `${target}（读取环境变量 ${variables.join('、')}）` : target;
}
