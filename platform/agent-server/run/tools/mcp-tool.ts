/*
 * Turns a tool of an MCP server into a tool that a run can offer. Each call asks for permission
 * with a detail made from its input, then goes to the server, and the answer comes back as text
 * and images. An answer marked as an error is thrown, so that it reaches the model as a failed
 * call.
 */
import type { McpTool } from '../../mcp/mcp-contract.ts';
import { permitTool } from '../permissions/permits.ts';
import { imageOf, seesImages } from './files/file-content.ts';
import { reportingFileChanges } from './files/folder-scan.ts';
import { detailOfCall, noteOutline } from './mcp-call-detail.ts';
import type { Tool } from './tool.ts';

/** The pages read the delivered files from this server's output. */
const ARTIFACTS_SERVER = 'velmor-artifacts';

export function mcpTool(tool: McpTool): Tool {
  const judgedLike = tool.isReadOnly ? 'read' : undefined;
  return {
    name: tool.id,
    permission: tool.id,
    judgedLike,
    description: tool.description,
    // Some providers refuse an object without a list of properties, and with it the whole request.
    inputSchema: { type: 'object', properties: {}, ...tool.inputSchema },
    wholeOutput: tool.server === ARTIFACTS_SERVER,
    async run(input, scope, call) {
      await permitTool(scope, tool.id, detailOfCall(scope, tool, input), judgedLike);
      const caller = { sessionID: scope.sessionID, messageID: call.messageID, seesImages: seesImages(scope) };
      const { text, isError, images } = await reportingFileChanges(scope, call, () =>
        scope.mcp.call(scope.folder, tool, input, scope.signal, caller),
      );
      // Stands before the error check, so that an outline in a failed answer is remembered too and
      // a later permission request can name its elements.
      noteOutline(scope, tool, text);
      if (isError) throw new Error(text || 'The tool reported an error without a text');
      const shown = caller.seesImages
        ? images.flatMap(({ base64 }) => imageOf(Buffer.from(base64, 'base64')) ?? [])
        : [];
      // An image that imageOf gives nothing for is dropped, so a shorter list means a loss: with 2
      // of 3 shown, the text ends with "[1 image(s) not shown: ...]".
      if (shown.length === images.length) return { output: text, images: shown };
      const reason = caller.seesImages ? 'too large or of an unsupported format' : 'this model cannot see images';
      return {
        output: `${text}\n[${images.length - shown.length} image(s) not shown: ${reason}.]`.trim(),
        images: shown,
      };
    },
  };
}
