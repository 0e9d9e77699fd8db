import { parseAttachmentMarkers } from '@velmor/shared/attachment-marker';
import { stripMcpMarkers } from '@velmor/shared/mcp-marker';
import { stripClosedThinkBlocks } from '../../../conversation/model/think-blocks.ts';
import { firstSkillMention } from '../prompt/skill-mentions.ts';
import type { SessionMessage, TextPart } from '../runtime/message-model.ts';

export interface UserQuestion {
  messageId: string;
  text: string;
  /** The position among the user's messages, from 1. */
  index: number;
}

/** The texts of the user's messages, without markers and skill mentions. */
export function userQuestionsOf(
  userMessages: readonly SessionMessage[],
  skills: readonly { name: string }[],
  emptyText: string,
): UserQuestion[] {
  return userMessages.map(({ info, parts }, position) => {
    const first = parts.find((part): part is TextPart => part.type === 'text' && part.text.trim() !== '');
    const segments = parseAttachmentMarkers(stripMcpMarkers(first?.text ?? ''));
    const words = segments.flatMap((segment) => (segment.kind === 'text' ? segment.text : [])).join(' ');
    const text = stripClosedThinkBlocks(words).trim();
    return {
      messageId: info.id,
      text: firstSkillMention(text, skills)?.text || text || emptyText,
      index: position + 1,
    };
  });
}
