import type { TokenUsage } from '@velmor/shared/agent-server/message';
import type { MessagePart, SessionMessage, TextPart } from '../../session/model/runtime/message-model.ts';
import { classifySessionError, errorOfMessage } from '../../session/model/runtime/run/session-errors.ts';
import { stripThinkBlocks } from '../model/think-blocks.ts';
import { proposalFromToolPart } from '../proposals/automation-proposal.ts';
import { isPartVisible } from './part-blocks.ts';

/** Separates a turn's final answer from the work that led to it, and from what is shown below it. */
export function readTurn(messages: readonly SessionMessage[]) {
  const allParts = messages.flatMap(({ parts }) => parts);
  const visibleParts = allParts.filter(isPartVisible);
  const answerPart = allParts.findLast((part): part is TextPart => answerTextOf(part) !== '');
  const answer = answerPart ? answerTextOf(answerPart) : '';
  const shownAsAnswer = answerPart && visibleParts.findLast((part) => answerTextOf(part) === answer);
  const errorParts = visibleParts.filter(isErrorPart);
  return {
    visibleParts,
    answer,
    answerPart,
    /** The agent already does something else, so nothing is added to the answer's text. */
    answerIsWhole:
      allParts.findLast(({ type }) => type === 'text' || type === 'reasoning' || type === 'tool') !== answerPart,
    /** Without an answer the timeline cannot be folded, since nothing would be left to see. */
    hasAnswer: answer !== '' && messages.some(carriesAnswer),
    steps: visibleParts.filter((part) => part !== shownAsAnswer && !isShownBelowAnswer(part)),
    widgetParts: visibleParts.filter(({ type }) => type === 'visual_widget'),
    proposalParts: visibleParts.filter(proposalFromToolPart),
    /** A session that was opened during the run also has the changes up to then, on an earlier message. */
    diffPart: allParts.findLast(({ type }) => type === 'session-diff'),
    errorParts,
    failure: failureOf(messages.at(-1), errorParts.length > 0),
  };
}

export function totalUsage(messages: readonly SessionMessage[]): { tokens: TokenUsage; cost: number } {
  const tokens = { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } };
  let cost = 0;
  for (const { info } of messages) {
    if (!info.tokens) continue;
    const used: Partial<TokenUsage> = info.tokens;
    tokens.input += used.input ?? 0;
    tokens.output += used.output ?? 0;
    tokens.reasoning += used.reasoning ?? 0;
    tokens.cache.read += used.cache?.read ?? 0;
    tokens.cache.write += used.cache?.write ?? 0;
    cost += info.cost ?? 0;
  }
  return { tokens, cost };
}

/** Why the turn failed or was stopped. The card that says more about it goes away with the next prompt. */
function failureOf(last: SessionMessage | undefined, hasCard: boolean) {
  const error = last && errorOfMessage(last.info);
  if (!error) return null;
  const { friendlyText, kind } = classifySessionError(error);
  if (error.message) return { text: error.message, kind };
  return hasCard ? null : { text: friendlyText, kind };
}

function answerTextOf(part: MessagePart): string {
  return part.type === 'text' && !part._error ? stripThinkBlocks(part.text) : '';
}

function isShownBelowAnswer(part: MessagePart): boolean {
  return isErrorPart(part) || part.type === 'visual_widget' || proposalFromToolPart(part) !== null;
}

function isErrorPart(part: MessagePart): boolean {
  return part.type === 'text' && Boolean(part._error);
}

function carriesAnswer({ info, parts }: SessionMessage): boolean {
  if (info.error) return false;
  return parts.some((part) => {
    if (part.messageID !== info.id || part.sessionID !== info.sessionID) return false;
    if (part.type === 'visual_widget') return Boolean(part.content?.trim()) && part.status !== 'error';
    return answerTextOf(part) !== '';
  });
}
