import type { McpTool } from '../../mcp/mcp-contract.ts';
import { permit } from '../permissions/permits.ts';
import { imageOf, seesImages } from './file-content.ts';
import type { Tool } from './tool.ts';

/** The pages read the delivered files from this server's output. */
const ARTIFACTS_SERVER = 'velmor-artifacts';

export function mcpTool(tool: McpTool): Tool {
  return {
    name: tool.id,
    permission: tool.id,
    description: tool.description,
    // Some providers refuse an object without a list of properties, and with it the whole request.
    inputSchema: { type: 'object', properties: {}, ...tool.inputSchema },
    wholeOutput: tool.server === ARTIFACTS_SERVER,
    async run(input, scope) {
      await permit(scope, tool.id, '*');
      const { text, isError, images } = await scope.mcp.call(scope.folder, tool, input, scope.signal);
      if (isError) throw new Error(text || 'The tool reported an error without a text');
      const shown = seesImages(scope) ? images : [];
      return { output: text, images: shown.flatMap(({ base64 }) => imageOf(Buffer.from(base64, 'base64')) ?? []) };
    },
  };
}
