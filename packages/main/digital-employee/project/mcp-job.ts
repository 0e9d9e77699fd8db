import { setTimeout as sleep } from 'node:timers/promises';
import type { McpJobBinding } from '@velmor/shared/digital-employee/project-config';
import { isRecord } from '@velmor/shared/is-record';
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
const KEPT_OUTPUT_CHARACTERS = 32_000;
const TIMED_OUT = 'MCP 作业等待超时，保留作业标识以便恢复';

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

/** Starts a job of an MCP server and follows it until it has passed or failed. */
export async function runMcpJob(
  { connection, name, runTool, statusTool }: McpJobBinding,
  options: McpJobOptions,
): Promise<McpJobResult> {
  const { cwd, idempotencyKey, resumeId, timeoutMs = DEFAULT_TIMEOUT_MS, pollMs = DEFAULT_POLL_MS, onUpdate } = options;
  const deadline = Date.now() + timeoutMs;

  async function call(tool: string, parameters: Record<string, unknown>): Promise<McpJobResult> {
    const left = deadline - Date.now();
    if (left <= 0) throw new Error(TIMED_OUT);
    const limits = { cwd, timeoutMs: Math.min(CALL_TIMEOUT_MS, left) };
    const answer = await callMcpTool({ connection, tool }, { ...parameters, name, idempotencyKey }, limits).catch(
      (error) => {
        // The last call may have been cut short by the deadline, which says nothing about the server.
        throw Date.now() < deadline ? error : new Error(TIMED_OUT);
      },
    );
    return checkedResult(answer);
  }

  let result = await (resumeId ? call(statusTool, { id: resumeId }) : call(runTool, options.arguments));
  const { id } = result;
  if (resumeId && id !== resumeId) throw new Error('MCP 作业标识与恢复记录不一致');
  onUpdate?.(result);
  while (result.status === 'running') {
    await sleep(Math.max(0, Math.min(pollMs, deadline - Date.now())));
    result = await call(statusTool, { id });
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
