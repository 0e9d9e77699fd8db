import type { UntypedRequests } from './action.ts';

/** A credential that an entry refers to. Its value never leaves the host. */
export interface McpInputField {
  /** The variable as the entry names it now. */
  key: string;
  /** The variable's name before the host managed it. */
  label: string;
  configured: boolean;
  managed: boolean;
}

export type McpActions = UntypedRequests<
  | 'mcp:listGlobal'
  | 'mcp:installGlobal'
  | 'mcp:installWorkspace'
  | 'mcp:removeGlobal'
  | 'mcp:removeWorkspace'
  | 'mcp:listConfigNames'
  | 'mcp:inspectGlobal'
  | 'mcp:callGlobalTool'
  | 'mcp:listPending'
  | 'mcp:removePending'
  | 'mcp:restorePending'
  | 'mcp:listMarket'
  | 'mcp:installMarket'
  | 'mcp:listInputs'
  | 'mcp:saveInputs'
  | 'mcp:clearInputs'
  | 'mcp:applyInputs'
  | 'mcp:connectCli'
  | 'mcp:cliState'
  | 'mcp:cancelCli'
  | 'mcp:disconnectCli'
  | 'fetchMcpMarketplace'
>;
