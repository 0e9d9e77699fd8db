/* A prompt names the MCP server that the user chose for it in a comment, which stays in the stored message. */

/** `<!--vl-mcp name="NAME"-->`, with the name encoded as a URI component. */
type McpMarker = `<!--vl-mcp name="${string}"-->`;

const MAX_NAME_LENGTH = 128;

/** Captures the encoded name. It is global: use it with `matchAll` or `replace`, which keep no position. */
export const mcpMarkerPattern = /<!--vl-mcp name="([A-Za-z0-9_.!~*'()%+-]+)"-->/g;

/** Gives "" for a name that is empty, too long or not encodable. */
export function formatMcpMarker(name: string): McpMarker | '' {
  if (name === '' || name.length > MAX_NAME_LENGTH) return '';
  try {
    return `<!--vl-mcp name="${encodeURIComponent(name)}"-->`;
  } catch {
    return '';
  }
}

export function stripMcpMarkers(text: string): string {
  return text.replace(mcpMarkerPattern, '');
}
