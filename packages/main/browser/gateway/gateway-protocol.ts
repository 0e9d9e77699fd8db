import type { BrowserErrorPayload } from '../driving/automation-errors.ts';
import type { ToolCaller } from '../driving/known-sites.ts';

/** The environment variables through which the tool server finds the gateway. */
export const ENDPOINT_VARIABLE = 'VELMOR_BROWSER_HTTP_ENDPOINT';
export const TOKEN_VARIABLE = 'VELMOR_BROWSER_TOKEN';

export const TOOL_ROUTE = '/v1/tool';
export const HEARTBEAT_ROUTE = '/v1/heartbeat';

export interface BrowserHeartbeatRequest {
  /** Page handles belong to the client that obtained them. */
  clientId: string;
  runtimeId?: string;
  /** If a runtime has two clients, the one that started later replaces the other. */
  clientStartedAt?: number;
}

export interface BrowserToolRequest extends BrowserHeartbeatRequest {
  runtimeId: string;
  tool: { name: string; arguments?: Record<string, unknown>; caller?: ToolCaller };
}

export type BrowserGatewayResponse = { ok: true; result: object } | { ok: false; error: BrowserErrorPayload };
