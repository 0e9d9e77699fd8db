import { isDeepStrictEqual } from 'node:util';
import {
  connectionTarget,
  NEEDS_CONSENT,
  type ProjectEmployeeConfig,
} from '@velmor/shared/digital-employee/project-config';
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import type { Logger } from '../../core/base/host-logger.ts';
import { Refusal } from '../../core/channel/action-results.ts';
import { JsonDocument } from '../../core/storage/json-document.ts';
import { sha256 } from '../../tools/hub/digest.ts';

const OWNER_ONLY = 0o600;

/** What the user is asked before an action. The pages say it in the user's language, by its reason. */
export interface Question {
  text: string;
  reason: RefusalReason;
}

interface Program {
  /** What is stored of it, as a digest. */
  identity: unknown;
  /** As the user reads it. */
  line: string;
}

interface Needs {
  file: string;
  log: Logger;
  /** Whether the user has given the agent of this workspace full access. */
  hasFullAccess: (workspaceId: string) => boolean;
}

/**
 * The programs and services that projects may use, as their own files name them. Such a file may have come with a cloned
 * folder, so the user has to see all of them once before the first use, and any that was changed since.
 */
export class AllowedConnections {
  /** Digests. */
  private readonly document: JsonDocument<string[]>;
  private readonly hasFullAccess: Needs['hasFullAccess'];

  constructor({ file, log, hasFullAccess }: Needs) {
    const accept = (value: unknown) => (Array.isArray(value) ? value.filter((each) => typeof each === 'string') : null);
    this.document = new JsonDocument(file, { accept, log, mode: OWNER_ONLY });
    this.hasFullAccess = hasFullAccess;
  }

  /**
   * Refuses with a question that shows what the project would start or call and the user has not allowed yet.
   * @param answered The reason of an earlier refusal, to which the user has said yes.
   */
  requireAllowed(
    { workspaceId, project }: { workspaceId: string; project: string | null },
    config: ProjectEmployeeConfig,
    answered?: RefusalReason,
  ): void {
    if (this.hasFullAccess(workspaceId)) return;
    const allowed = this.document.read() ?? [];
    const digestOf = ({ identity }: Program) => sha256(JSON.stringify([project, identity]));
    const others = programsOf(config).filter((program) => !allowed.includes(digestOf(program)));
    if (others.length === 0) return;
    const programs = [...new Set(others.map(({ line }) => line))].join('\n');
    const text = `需要您先允许该项目使用以下程序或服务（来自 .velmor/digital-employee.json）：\n${programs}`;
    requireConsent({ text, reason: { key: 'projectPrograms', values: { programs } } }, answered);
    this.document.write([...allowed, ...others.map(digestOf)]);
  }
}

/** Refuses with the question, unless there is none or it is the one to which the user has said yes. */
export function requireConsent(question: Question | null | undefined, answered?: RefusalReason): void {
  if (question && !isDeepStrictEqual(answered, question.reason)) {
    throw new Refusal(question.text, NEEDS_CONSENT, question.reason);
  }
}

/** All that the engine starts or calls by itself, from the sync of feedback to the regression after a merge. */
function programsOf({ integrations = {}, mrProvider, regressionCommand }: ProjectEmployeeConfig): Program[] {
  const { context = [], feedback, mergeRequest, regression } = integrations;
  const bindings = [...context, feedback, mrProvider === 'mcp' ? mergeRequest : undefined, regression];
  const programs = bindings.flatMap((binding): Program[] => {
    if (!binding) return [];
    const { target, settings } = connectionTarget(binding.connection);
    const line = [target, ...settings.map((setting) => `(${setting})`)].join('\n');
    return [{ identity: binding.connection, line }];
  });
  // A job of an MCP server takes its place.
  if (regression || !regressionCommand) return programs;
  return [...programs, { identity: { regressionCommand }, line: regressionCommand }];
}
