import { wordsOfPrompt } from '../prompt/session-title.ts';
import { firstSkillMention } from '../prompt/skill-mentions.ts';
import type { SessionMessage } from '../runtime/message-model.ts';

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
    const texts = parts.flatMap((part) => (part.type === 'text' && !part.synthetic && !part.ignored ? part.text : []));
    const text = wordsOfPrompt(texts).trim();
    return {
      messageId: info.id,
      text: firstSkillMention(text, skills)?.text || text || emptyText,
      index: position + 1,
    };
  });
}
