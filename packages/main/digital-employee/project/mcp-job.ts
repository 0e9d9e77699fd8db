import { setTimeout as sleep } from 'node:timers/promises';
import type { McpJobBinding } from '@velmor/shared/digital-employee/project-config';
import { isRecord } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import { McpCallFailure } from './mcp-call-failure.ts';
import { callMcpTool } from './mcp-tool-call.ts';

export interface McpJobResult {
  id: string;
  status: 'running' | 'passed' | 'failed';
  exitCode: number | null;
  output: string;
}

const DEFAULT_TIMEOUT_MS = 600_000;
const DEFAULT_POLL_MS = 1500;
const CALL_TIMEOUT_MS = 30_000;
const MAX_ID_LENGTH = 200;
/** A status tool may pass on a short failure of the system behind it. One that is missing never stops failing. */
const MAX_STATUS_ERRORS = 20;
const KEPT_OUTPUT_CHARACTERS = 32_000;
const TIMED_OUT = 'MCP 作业等待超时，保留作业标识以便恢复';

/** The job may have started, and nobody has said how it ended. A later run can follow it with the same key. */
export class McpJobOutcomeUnknown extends Error {}

export interface McpJobOptions {
  cwd?: string;
  /** The key by which the server recognises a job that it has already started. */
  idempotencyKey: string;
  /** The id of a job that was started earlier. It is only followed, not started again. */
  resumeId?: string;
  arguments: Record<string, unknown>;
  timeoutMs?: number;
  pollMs?: number;
  /** Called with every state. When it throws, the job is no longer followed. */
  onUpdate?: (result: McpJobResult) => void;
}

/**
 * Starts a job of an MCP server and follows it until it has passed or failed. Only the question for its status is
 * repeated: a server that ignores the key would start the job twice.
 */
export async function runMcpJob(
  { connection, name, runTool, statusTool }: McpJobBinding,
  options: McpJobOptions,
): Promise<McpJobResult> {
  const { cwd, idempotencyKey, resumeId, timeoutMs = DEFAULT_TIMEOUT_MS, pollMs = DEFAULT_POLL_MS, onUpdate } = options;
  const deadline = Date.now() + timeoutMs;

  async function call(tool: string, parameters: Record<string, unknown>): Promise<unknown> {
    const left = deadline - Date.now();
    if (left <= 0) throw new McpJobOutcomeUnknown(TIMED_OUT);
    const limits = { cwd, timeoutMs: Math.min(CALL_TIMEOUT_MS, left) };
    return callMcpTool({ connection, tool }, { ...parameters, name, idempotencyKey }, limits).catch((error) => {
      // The last call may have been cut short by the deadline, which says nothing about the server.
      throw Date.now() < deadline ? error : new McpJobOutcomeUnknown(TIMED_OUT);
    });
  }

  const pause = () => sleep(Math.max(0, Math.min(pollMs, deadline - Date.now())));

  async function start(): Promise<McpJobResult> {
    try {
      return checkedResult(await call(runTool, options.arguments));
    } catch (error) {
      const mayHaveStarted = error instanceof McpCallFailure && error.kind === 'lost';
      throw mayHaveStarted ? new McpJobOutcomeUnknown(error.message) : error;
    }
  }

  async function statusOf(id: string): Promise<McpJobResult> {
    for (let errors = 0; ; await pause()) {
      let answer: unknown;
      try {
        answer = await call(statusTool, { id });
      } catch (error) {
        if (error instanceof McpJobOutcomeUnknown) throw error;
        const kind = error instanceof McpCallFailure ? error.kind : 'answered';
        if (kind === 'lost' || kind === 'unreachable') continue;
        errors += 1;
        if (errors < MAX_STATUS_ERRORS) continue;
        // A server that does not know a job from an earlier run will never say more about it.
        throw kind === 'answered' && id === resumeId ? error : new McpJobOutcomeUnknown(messageOf(error));
      }
      return checkedResult(answer);
    }
  }

  let result = await (resumeId ? statusOf(resumeId) : start());
  const { id } = result;
  if (resumeId && id !== resumeId) throw new Error('MCP 作业标识与恢复记录不一致');
  onUpdate?.(result);
  while (result.status === 'running') {
    await pause();
    result = await statusOf(id);
    if (result.id !== id) throw new Error('MCP 作业查询返回了其他作业');
    onUpdate?.(result);
  }
  return result;
}

function checkedResult(answer: unknown): McpJobResult {
  if (!isRecord(answer)) throw new Error('MCP 作业结果不合法');
  const { id, status, exitCode, output = '' } = answer;
  const isKnown = status === 'running' || status === 'passed' || status === 'failed';
  const hasExitCode = exitCode === null || (typeof exitCode === 'number' && Number.isInteger(exitCode));
  const isId = typeof id === 'string' && id.trim() !== '' && id.length <= MAX_ID_LENGTH;
  if (!isId || !isKnown || !hasExitCode || typeof output !== 'string') throw new Error('MCP 作业字段不合法');
  if (status === 'passed' && exitCode !== 0) throw new Error('MCP 作业没有成功退出证据');
  if (status === 'failed' && exitCode === 0) throw new Error('MCP 作业失败状态与退出码矛盾');
  if (status === 'running' && exitCode !== null) throw new Error('MCP 作业运行中不能已有退出码');
  return { id, status, exitCode, output: output.slice(-KEPT_OUTPUT_CHARACTERS) };
}
