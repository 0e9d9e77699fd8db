import type { PromptBody } from '@velmor/shared/agent-server/prompt';
import { parseAttachmentMarkers } from '@velmor/shared/attachment-marker';
import { stripMcpMarkers } from '@velmor/shared/mcp-marker';
import { shortTitle } from '@velmor/shared/short-title';
import { firstSkillMention } from './skill-mentions.ts';

/** The title of a new session, taken from its first prompt. None for a prompt without text. */
export function sessionTitleFromPrompt(
  body: Pick<PromptBody, 'parts'>,
  skills: readonly { name: string; displayName?: string }[],
): string | undefined {
  const words = wordsOfPrompt(body.parts.flatMap((part) => (part.type === 'text' ? part.text : [])));
  const mention = firstSkillMention(words, skills);
  const title = mention ? mention.text || mention.skill.displayName || mention.skill.name : words;
  return shortTitle(title) || undefined;
}

/** The user's text on one line, without markers. An attached file splits a sentence into several texts. */
export function wordsOfPrompt(texts: readonly string[]): string {
  return texts
    .flatMap((text) => parseAttachmentMarkers(stripMcpMarkers(text)))
    .flatMap((segment) => (segment.kind === 'text' ? segment.text : []))
    .join(' ')
    .replace(/\s+/g, ' ')
    .trim();
}
