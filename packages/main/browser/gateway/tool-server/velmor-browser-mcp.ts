import { existsSync, realpathSync } from 'node:fs';
import { resolve } from 'node:path';
import { messageOf } from '../../../core/base/error-message.ts';
import { browserRuntimeId } from '../../tabs/runtime-id.ts';
import { GatewayClient } from './gateway-client.ts';
import { serveTools } from './stdio-server.ts';
import { TOOLS } from './tool-catalogue.ts';
import { failureOf, resultOf, type ToolResult } from './tool-results.ts';

// A program of its own, which the agent server starts in the folder of a run. It passes each tool call on to the host's
// browser gateway, which checks the arguments and does the work.

const gateway = new GatewayClient(browserRuntimeId(workspaceFolder()), process.env);
// Without the gateway, every tool call returns that error.
gateway.heartbeat().catch(() => undefined);
serveTools({ name: 'velmor-browser', tools: TOOLS, callTool });

async function callTool(
  name: string,
  args: Record<string, unknown>,
  signal: AbortSignal,
  caller: Record<string, unknown>,
): Promise<ToolResult> {
  try {
    const files = Array.isArray(args.files) ? args.files.map((file) => resolve(String(file))) : undefined;
    const answer = await gateway.callTool({ name: `browser_${name}`, arguments: { ...args, files }, caller }, signal);
    return answer.ok ? resultOf(answer.result, args) : failureOf(answer.error);
  } catch (error) {
    const message = `The app's browser cannot be reached: ${messageOf(error)}`;
    return failureOf({ code: 'INTERNAL_ERROR', message, retryable: false });
  }
}

/** The folder as the user named it, from which the host derives the id. The working folder has its links resolved. */
function workspaceFolder(): string {
  const named = process.env.PWD;
  return named && existsSync(named) && realpathSync(named) === realpathSync('.') ? named : process.cwd();
}
