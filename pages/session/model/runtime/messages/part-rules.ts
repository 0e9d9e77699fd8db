import type { PromptPart } from '@velmor/shared/agent-server/prompt';
import type { MessageInfo, MessagePart, ReasoningPart, TextPart } from '../message-model.ts';

const WAITING_TOOL_STATES = ['pending', 'running', 'input-streaming', 'input-available'];

export function isTextual(part: MessagePart | undefined): part is TextPart | ReasoningPart {
  return part?.type === 'text' || part?.type === 'reasoning';
}

/** Whether the part is an error card or a stop card. */
export function isCard(part: MessagePart): boolean {
  return part.type === 'text' && part._error !== undefined;
}

export function hasVisibleText(text: string | undefined): boolean {
  return /\S/.test(text ?? '');
}

/** Half of a multi-byte character arrives as U+FFFD, and must not show. */
export function stripReplacementChars(text: string): string {
  return text.replaceAll('\uFFFD', '');
}

/** Whether the part is output of the agent that the user gets to see. */
export function isRenderablePart(part: MessagePart, sessionId: string, info?: MessageInfo): boolean {
  if (part.sessionID !== sessionId || (info && info.role !== 'assistant')) return false;
  if (isTextual(part)) return hasVisibleText(part.text);
  if (part.type === 'visual_widget') return hasVisibleText(part.content) || Boolean(part.error);
  return part.type === 'tool';
}

export function isPendingQuestionTool(part: MessagePart): boolean {
  if (part.type !== 'tool' || part.tool !== 'question' || !part.state) return false;
  const { status, input, output, error } = part.state;
  return status ? WAITING_TOOL_STATES.includes(status) : Boolean(input) && !output && !error;
}

/** The parts that show a prompt until the agent server has echoed it. */
export function optimisticParts(parts: readonly PromptPart[], messageID: string, sessionID: string): MessagePart[] {
  return parts.flatMap((part, index) =>
    part.type === 'agent'
      ? []
      : { ...part, id: `${messageID}:optimistic:${index}`, messageID, sessionID, _optimistic: true },
  );
}
