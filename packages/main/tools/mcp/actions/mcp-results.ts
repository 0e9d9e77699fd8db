import type { ActionResult } from '@velmor/shared/action-message';
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import { messageOf } from '../../../core/base/error-message.ts';
import type { Logger } from '../../../core/base/host-logger.ts';
import { Refusal, refused } from '../../../core/channel/action-results.ts';

interface FailureForm<Data> {
  /** The message for a failure without one. */
  fallback?: string;
  data?: Data;
  level?: 'warn' | 'error';
}

export function ok<Data>(data: Data | null, msg = 'ok'): ActionResult<Data> {
  return { code: 0, data, msg };
}

/** A request that cannot be carried out as it stands. Unlike a failure it is not logged. */
export function refusal(message: string, reason?: RefusalReason): Refusal {
  return new Refusal(message, -1, reason);
}

/** The answer of an MCP action: what `run` gives is the data, what it throws the message of code -1. */
export async function mcpResult<Data = null>(
  log: Logger,
  action: string,
  run: () => Data | Promise<Data>,
  { fallback = '', data, level = 'error' }: FailureForm<NoInfer<Data>> = {},
): Promise<ActionResult<Data>> {
  try {
    return ok(await run());
  } catch (error) {
    if (error instanceof Refusal) return refused(error, data);
    log[level](`[${action}] Failed:`, error);
    return { code: -1, data: data ?? null, msg: messageOf(error) || fallback };
  }
}
