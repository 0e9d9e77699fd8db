import { AnswerFailure, type ChatPart } from '@velmor/shared/actions/cloud-chat';
import { i18n } from '../../shell/base/translation.ts';

const FAILURES = Object.keys(AnswerFailure) as (keyof typeof AnswerFailure)[];

/** The text of an answer as the user reads it. The host ends a failed one with a Chinese sentence. */
export function answerTextOf({ content, params }: ChatPart): string {
  const text = content || params.content || '';
  const failure = FAILURES.find((name) => text.endsWith(AnswerFailure[name]));
  return failure ? text.slice(0, -AnswerFailure[failure].length) + i18n.t(`chat.answerFailure.${failure}`) : text;
}
