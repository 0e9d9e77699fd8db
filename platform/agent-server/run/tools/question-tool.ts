/*
 * Puts questions to the user in the middle of a run and gives the model the answers as text. The
 * call stays open until the user answers or dismisses them, and a dismissal is thrown as an error.
 * The raw answers also go into the metadata.
 */
import * as z from 'zod';
import { permit } from '../permissions/permits.ts';
import { defineTool } from './tool.ts';

const Question = z.object({
  question: z.string().min(1),
  header: z.string().optional().describe('The subject in two or three words'),
  options: z.array(z.object({ label: z.string().min(1), description: z.string().optional() })),
  multiple: z.boolean().optional().describe('Several options may be chosen'),
  custom: z.boolean().optional().describe('The user may write an answer of their own'),
});

export const questionTool = defineTool({
  name: 'question',
  permission: 'question',
  // In a scheduled run there is no user who could answer.
  isOffered: ({ store, sessionID, parent }) => store.session(parent?.sessionID ?? sessionID)?.source !== 'cron',
  description:
    'Asks the user and waits for the answers. Use it when you cannot go on without a decision that is theirs, ' +
    'not for what you can find out yourself. Put the option that you recommend first.',
  input: z.object({ questions: z.array(Question).min(1) }),
  async run({ questions }, scope, call) {
    await permit(scope, 'question', '*');
    const tool = { messageID: call.messageID, callID: call.id };
    const answers = await scope.requests.askQuestions(scope, { questions, tool });
    // Only a missing result counts as dismissed. An empty list of answers passes and shows each
    // question with "(none)".
    if (!answers) throw new Error('The user dismissed the questions without an answer.');
    // Answers belong to questions by position, and each is a list: "A" and "B" chosen together
    // read "Answer: A, B", while nothing chosen reads "Answer: (none)".
    const pairs = questions.map(
      ({ question }, index) => `${question}\nAnswer: ${answers[index]?.join(', ') || '(none)'}`,
    );
    return { output: pairs.join('\n\n'), metadata: { answers } };
  },
});
