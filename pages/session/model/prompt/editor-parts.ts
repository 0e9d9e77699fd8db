/** One piece of a prompt as the user composed it. */
export type EditorPart =
  | { type: 'text'; text: string }
  | {
      type: 'file';
      /** The absolute local path, or the URL of content that has none. */
      path: string;
      label?: string;
      url?: string;
      mime?: string;
      /** The path of a copy that is sent to the model in place of the picture at `path`. */
      pictureForModel?: string;
    }
  | { type: 'directory'; path: string }
  | { type: 'agent'; name: string }
  /** The MCP server chosen for this prompt; always the last part. */
  | { type: 'mcp'; name: string };

/** Drops the white space at both ends of a prompt. Nothing is left of a blank one. */
export function trimEditorParts(parts: readonly EditorPart[]): EditorPart[] {
  const hasContent = (part: EditorPart) => part.type !== 'text' || part.text.trim() !== '';
  const kept = parts.slice(Math.max(0, parts.findIndex(hasContent)), parts.findLastIndex(hasContent) + 1);
  return kept.map((part, index) => {
    if (part.type !== 'text') return part;
    const text = index === 0 ? part.text.trimStart() : part.text;
    return { type: 'text', text: index === kept.length - 1 ? text.trimEnd() : text };
  });
}
