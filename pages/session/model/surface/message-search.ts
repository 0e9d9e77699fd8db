import { stripThinkBlocks } from '../../../conversation/model/think-blocks.ts';
import type { MessagePart, SessionMessage } from '../runtime/message-model.ts';

export interface SearchMatch {
  messageId: string;
  partId: string;
  /** The position in the part's searchable text. */
  offset: number;
  /** The id on the conversation's element. For an assistant turn, only the first message has one. */
  anchorId: string;
}

/** Every occurrence of the query in any letter case, overlapping ones included. */
export function findMatches(messages: readonly SessionMessage[], query: string): SearchMatch[] {
  if (query.trim() === '') return [];
  const wanted = query.toLowerCase();
  const matches: SearchMatch[] = [];
  let turnId: string | undefined;
  for (const { info, parts } of messages) {
    turnId = info.role === 'assistant' ? (turnId ?? info.id) : undefined;
    for (const part of parts) {
      const text = searchableText(part).toLowerCase();
      for (let offset = text.indexOf(wanted); offset >= 0; offset = text.indexOf(wanted, offset + 1)) {
        matches.push({ messageId: info.id, partId: part.id, offset, anchorId: turnId ?? info.id });
      }
    }
  }
  return matches;
}

function searchableText(part: MessagePart): string {
  if (part.type === 'text') return stripThinkBlocks(part.text);
  return part.type === 'reasoning' ? part.text : '';
}
