import type { PermissionRequest } from '@velmor/shared/agent-server/permission';
import type { McpTool } from '../../mcp/mcp-contract.ts';
import type { RunScope } from '../run-scope.ts';

const BROWSER_SERVER = 'velmor-browser';

/** The latest outline of each page that a run uses, by page handle. */
const outlines = new WeakMap<RunScope, Map<string, string>>();

/** Remembers what the browser's references stand for. */
export function noteOutline(scope: RunScope, tool: McpTool, output: string): void {
  const pageHandle = tool.server === BROWSER_SERVER && /^\{"pageHandle":"(\w+)"/.exec(output)?.[1];
  if (!pageHandle || !output.includes('[ref=')) return;
  outlines.set(scope, (outlines.get(scope) ?? new Map()).set(pageHandle, output));
}

/** What a call will do, for the user who is asked for permission: the address where that is all, else the whole input. */
export function detailOfCall(
  scope: RunScope,
  tool: McpTool,
  input: Record<string, unknown>,
): PermissionRequest['metadata'] {
  const shown = tool.server === BROWSER_SERVER ? withNamedElement(scope, input) : input;
  const [first, ...others] = Object.entries(shown);
  if (!first) return {};
  const [name, value] = first;
  if (others.length === 0 && typeof value === 'string') return name === 'url' ? { url: value } : { command: value };
  return { command: JSON.stringify(shown, null, 2) };
}

/** The handle and the place of a page mean nothing to the user, and a reference only what its line in the outline says. */
function withNamedElement(scope: RunScope, call: Record<string, unknown>): Record<string, unknown> {
  const { pageHandle, presentation: _, ...input } = call;
  const outline = outlines.get(scope)?.get(String(pageHandle)) ?? '';
  // A name in the outline may contain such a mark as well, but it ends with a quotation mark.
  const mark = ` [ref=${input.ref}]`;
  const line = outline.split('\n').find((each) => each.endsWith(mark));
  return line ? { ...input, ref: line.slice(0, -mark.length).trim() } : input;
}
