import { createInterface } from 'node:readline';
import { fieldsOf } from '@velmor/shared/is-record';

const PROTOCOL_VERSIONS = ['2025-11-25', '2025-06-18', '2025-03-26', '2024-11-05'];
const PARSE_ERROR = -32700;
const METHOD_NOT_FOUND = -32601;

interface ToolServer {
  name: string;
  tools: object[];
  /**
   * Must not fail: a failure is a result too.
   * @param caller What the client says about the one who has made the call.
   */
  callTool(
    name: string,
    args: Record<string, unknown>,
    signal: AbortSignal,
    caller: Record<string, unknown>,
  ): Promise<object>;
}

/**
 * Serves tools over MCP on the standard streams until the input ends. The server runs once for every workspace in use,
 * and the MCP library would about double its start time for these five messages.
 */
export function serveTools({ name, tools, callTool }: ToolServer): void {
  const calls = new Map<unknown, AbortController>();
  const send = (message: object) => process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);

  async function call(id: unknown, params: Record<string, unknown>): Promise<void> {
    const controller = new AbortController();
    calls.set(id, controller);
    const { name: tool, arguments: args, _meta: caller } = params;
    const result = await callTool(String(tool), fieldsOf(args), controller.signal, fieldsOf(caller));
    calls.delete(id);
    if (!controller.signal.aborted) send({ id, result });
  }

  function handle({ id, method, params: given }: Record<string, unknown>): void {
    const params = fieldsOf(given);
    if (method === 'notifications/cancelled') calls.get(params.requestId)?.abort();
    if (id === undefined || method === undefined) return;
    if (method === 'initialize') {
      const protocolVersion = PROTOCOL_VERSIONS.find((each) => each === params.protocolVersion) ?? PROTOCOL_VERSIONS[0];
      send({ id, result: { protocolVersion, capabilities: { tools: {} }, serverInfo: { name, version: '1.0.0' } } });
    } else if (method === 'ping') send({ id, result: {} });
    else if (method === 'tools/list') send({ id, result: { tools } });
    else if (method === 'tools/call') void call(id, params);
    else send({ id, error: { code: METHOD_NOT_FOUND, message: `Method not found: ${method}` } });
  }

  createInterface({ input: process.stdin })
    .on('line', (line) => {
      try {
        handle(fieldsOf(JSON.parse(line)));
      } catch {
        send({ id: null, error: { code: PARSE_ERROR, message: 'Parse error' } });
      }
    })
    .on('close', () => {
      for (const controller of calls.values()) controller.abort();
    });
}
