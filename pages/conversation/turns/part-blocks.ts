import type { FilePart, MessagePart, ToolPart, VisualWidgetPart } from '../../session/model/runtime/message-model.ts';
import { fileUrlOfPart } from '../model/file-addresses.ts';
import { firstThinkBlock, stripThinkBlocks } from '../model/think-blocks.ts';

/** One step of a turn's timeline. Its id is that of its first part. */
export type PartBlock =
  | { kind: 'reasoning' | 'text'; id: string; messageId: string; text: string }
  | { kind: 'tool-group'; id: string; parts: ToolPart[] }
  | { kind: 'file'; id: string; part: FilePart }
  | { kind: 'visual-widget'; id: string; part: VisualWidgetPart };

const MARKDOWN_SIGNS = [/^\s*```/m, /^#{1,6}\s/m, /[*_]/, /\[[^[\]]*\]\([^()]*\)/, /^[^\S\n]*(?:[-+]|\d+\.)\s/m];

/** A program's output has these at the start or the end of a line, where people write words. */
const LOG_SIGNS = [
  // A level, a program's name or a time: "[info] started", "[12:03:11] Starting"
  /^\[(?:[a-z][\w.:@/-]+|[A-Z]{2,}|\d[\d:.,/TZ+ -]*[:-]\d[\d:.,/TZ+ -]*)\]\s/m,
  // The position of a message or the time of an entry: "a.ts:1:2 - error", "2026-01-31 12:03:11 Starting"
  /^(?:[\d/-]+ )?\S+:\d+:\d+(?=[\s:.,Z]|$)/m,
  // A step of a stack trace
  /^\s*at \S.*\D:\d+(?::\d+)?\)?$/m,
  /^\s*File ".+", line \d+/m,
  // A statement
  /^\s*(?:import|from|const|let|var|function|class|if|for|while|return)\b.*[;{]$/m,
];

export function isPartVisible(part: MessagePart): boolean {
  if (part.synthetic || part.ignored) return false;
  switch (part.type) {
    case 'text':
      return stripThinkBlocks(part.text) !== '' || firstThinkBlock(part.text) !== '';
    case 'reasoning':
      return part.text.trim() !== '';
    case 'file':
      return Boolean(part.filename || fileUrlOfPart(part));
    case 'tool':
      return part.tool !== 'todowrite' || Boolean(part.state?.error);
    case 'visual_widget':
      return Boolean(part.content?.trim() || part.error);
    default:
      return false;
  }
}

export function groupPartsIntoBlocks(parts: readonly MessagePart[]): PartBlock[] {
  const blocks: PartBlock[] = [];
  for (const part of parts) {
    const last = blocks.at(-1);
    const { id } = part;
    if (part.type === 'reasoning' || part.type === 'text') {
      const text = part.type === 'text' ? stripThinkBlocks(part.text) : part.text.trim();
      if (last?.kind === part.type) last.text += text;
      else if (text !== '') blocks.push({ kind: part.type, id, messageId: part.messageID, text });
    } else if (part.type === 'tool') {
      if (last?.kind === 'tool-group') last.parts.push(part);
      else blocks.push({ kind: 'tool-group', id, parts: [part] });
    } else if (part.type === 'file') {
      blocks.push({ kind: 'file', id, part });
    } else if (part.type === 'visual_widget') {
      blocks.push({ kind: 'visual-widget', id, part });
    }
  }
  return blocks.map((block) => (block.kind === 'text' ? { ...block, text: wrapLogText(block.text) } : block));
}

/** Puts a log, a stack trace or code into a code fence, so that Markdown does not change it. Prose stays prose. */
export function wrapLogText(text: string): string {
  const lines = text.split('\n');
  const hasParagraphs = lines.length > 1 && lines.some((line) => line.trim() === '');
  if (hasParagraphs || MARKDOWN_SIGNS.some((sign) => sign.test(text))) return text;
  return LOG_SIGNS.some((sign) => sign.test(text)) ? `\`\`\`log\n${text}\n\`\`\`` : text;
}
