import type { SessionMessage } from '../../session/model/runtime/message-model.ts';
import { withoutHiddenMarkup } from '../markdown/hidden-markup.ts';
import type { WorkspaceSkill } from '../model/workspace-skill.ts';
import { isVisibleInBubble, readPrompt } from '../turns/message-markers.ts';
import { groupPartsIntoBlocks } from '../turns/part-blocks.ts';
import { readTurn } from '../turns/turn-content.ts';
import { groupMessageItems, type MessageListItem } from './message-groups.ts';

export interface SearchMatch {
  messageId: string;
  /** The part whose text is shown there. A step of several parts has the id of its first one. */
  partId: string;
  /** The position in the shown text. */
  offset: number;
  /** The id on the conversation's element. For an assistant turn, only the first message has one. */
  anchorId: string;
}

type ShownText = Pick<SearchMatch, 'messageId' | 'partId'> & { text: string };

/** Every occurrence of the query that the conversation shows, in any letter case, overlapping ones included. */
export function findMatches(
  messages: readonly SessionMessage[],
  query: string,
  skills: readonly WorkspaceSkill[] = [],
): SearchMatch[] {
  if (query.trim() === '') return [];
  const wanted = query.toLowerCase();
  const matches: SearchMatch[] = [];
  for (const item of groupMessageItems(messages)) {
    // Reading the rows of a session of thousands of messages would be felt at every key.
    if (!storedTexts(item).some((text) => text.toLowerCase().includes(wanted))) continue;
    const texts = shownTexts(item, skills);
    const anchorId = item.kind === 'assistantGroup' ? item.messages[0]?.info.id : texts[0]?.messageId;
    for (const { text, ...place } of texts) {
      const searched = text.toLowerCase();
      for (let offset = searched.indexOf(wanted); offset >= 0; offset = searched.indexOf(wanted, offset + 1)) {
        matches.push({ ...place, offset, anchorId: anchorId ?? place.messageId });
      }
    }
  }
  return matches;
}

function storedTexts(item: MessageListItem): string[] {
  const messages = item.kind === 'assistantGroup' ? item.messages : item.kind === 'single' ? [item.message] : [];
  return messages.flatMap(({ parts }) => parts.flatMap((part) => ('text' in part ? (part.text ?? '') : [])));
}

/** The texts of a row in their order on the screen, also those that are folded. */
function shownTexts(item: MessageListItem, skills: readonly WorkspaceSkill[]): ShownText[] {
  if (item.kind === 'single' && item.message.info.role === 'user') {
    const { info, parts } = item.message;
    const { texts } = readPrompt(parts.filter(isVisibleInBubble), skills);
    return texts.map((each) => ({ messageId: info.id, ...each }));
  }
  if (item.kind !== 'assistantGroup') return [];
  const { steps, answer, answerPart } = readTurn(item.messages);
  const texts = groupPartsIntoBlocks(steps).flatMap((block): ShownText[] =>
    'text' in block ? [{ messageId: block.messageId, partId: block.id, text: withoutHiddenMarkup(block.text) }] : [],
  );
  if (!answerPart) return texts;
  return [...texts, { messageId: answerPart.messageID, partId: answerPart.id, text: withoutHiddenMarkup(answer) }];
}
