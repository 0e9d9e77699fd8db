import type { PendingQuestion } from '@velmor/shared/actions/activity';
import { fieldsOf } from '@velmor/shared/is-record';
import type { SessionMessage } from '../../session/model/runtime/message-model.ts';

/** The key is the item's identity: a turn keeps it while messages are appended. */
export type MessageListItem = { key: string } & (
  | { kind: 'assistantGroup'; messages: SessionMessage[] }
  | { kind: 'single'; message: SessionMessage }
  | { kind: 'inlineQuestion'; question: PendingQuestion }
);

/**
 * Joins consecutive assistant messages to the same prompt into turns, and puts the question after the turn that asked it.
 * Answers to different prompts are neighbours when the prompt between was deleted. Each can still be deleted alone.
 */
export function groupMessageItems(
  messages: readonly SessionMessage[],
  question?: PendingQuestion | null,
): MessageListItem[] {
  const items: MessageListItem[] = [];
  const turnKeys = new Set<string>();
  const askingMessageId = fieldsOf(question?.tool).messageID;
  let questionIndex: number | undefined;
  for (const message of messages) {
    const { id, role, parentID } = message.info;
    if (role !== 'assistant') {
      items.push({ kind: 'single', key: id, message });
      continue;
    }
    const last = items.at(-1);
    // The page's own notices, such as that the run was stopped, name no prompt.
    const continues = last?.kind === 'assistantGroup' && (!parentID || last.messages[0]?.info.parentID === parentID);
    if (continues) last.messages.push(message);
    else {
      // The beginning of a long turn is loaded after its end and must not change the key, so that names the prompt.
      const key = parentID && !turnKeys.has(`a:${parentID}`) ? `a:${parentID}` : `a:${id}`;
      turnKeys.add(key);
      items.push({ kind: 'assistantGroup', key, messages: [message] });
    }
    if (id === askingMessageId) questionIndex = items.length;
  }
  if (question) {
    items.splice(questionIndex ?? items.length, 0, { kind: 'inlineQuestion', key: `q:${question.id}`, question });
  }
  return items;
}

/** Items are made anew whenever the list is arranged, but a message keeps its identity until it changes. */
export function isSameItem(a: MessageListItem, b: MessageListItem): boolean {
  switch (a.kind) {
    case 'single':
      return b.kind === a.kind && a.message === b.message;
    case 'inlineQuestion':
      return b.kind === a.kind && a.question === b.question;
    case 'assistantGroup':
      return (
        b.kind === a.kind &&
        a.messages.length === b.messages.length &&
        a.messages.every((message, index) => message === b.messages[index])
      );
  }
}
