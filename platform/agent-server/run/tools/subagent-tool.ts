/*
 * Lets a main run give a piece of work to another agent and wait for its answer. The agents on
 * offer are those that are not primary and that the permission rules do not deny, and the same
 * selection decides both whether the tool appears and which names a call may use.
 */
import * as z from 'zod';
import type { AgentDefinition } from '../../configuration/configuration-contract.ts';
import { cutEnd } from '../cut-text.ts';
import { permit } from '../permissions/permits.ts';
import type { RunScope } from '../run-scope.ts';
import { defineTool } from './tool.ts';

const MAX_TITLE_CHARACTERS = 60;

export const subAgentTool = defineTool({
  name: 'task',
  permission: 'task',
  concurrent: true,
  // A run that has a parent is not offered the tool, so sub-agents do not hand work on to further
  // ones.
  isOffered: (scope) => !scope.parent && subAgentsOf(scope).length > 0,
  description:
    'Hands a task to a sub-agent, waits for it and returns its last message. Use it for a wide search or a piece of work ' +
    'that stands by itself. The sub-agent works in the same folder but sees nothing of this conversation. ' +
    'Several calls in one message run at the same time, so give them different files to change.',
  input: z.object({
    agent: z.string().describe('The name of the sub-agent'),
    prompt: z.string().min(1).describe('The whole task: all it needs to know, and what to report'),
    description: z.string().optional().describe('The task in a few words'),
    background: z.boolean().optional().describe('Makes no difference: the call always waits'),
  }),
  async run({ agent: name, prompt, description }, scope, call) {
    // An empty description falls back to the prompt as well, cut to 60 characters.
    const title = cutEnd(description || prompt, MAX_TITLE_CHARACTERS);
    call.showTitle(title);
    await permit(scope, 'task', name);
    const agents = subAgentsOf(scope);
    const agent = agents.find((one) => one.name === name);
    if (!agent) {
      const names = agents.flatMap((one) => (one.hidden ? [] : one.name)).join(', ');
      throw new Error(`There is no sub-agent "${name}". The sub-agents are: ${names}`);
    }
    // The wait for permission may have been long, and no sub-agent should start for a run that was
    // aborted meanwhile.
    scope.signal.throwIfAborted();
    const { sessionID, answer } = scope.delegate({ agent, title, prompt });
    return { output: await answer, metadata: { sessionID } };
  },
});

/** Includes hidden agents. They are not listed, but a model that knows their name may call them. */
export function subAgentsOf({ configuration, policy }: RunScope): AgentDefinition[] {
  // Only "deny" removes an agent. One that needs the user's consent stays, and the call asks for
  // it.
  return [...configuration.agents.values()].filter(
    ({ name, mode }) => mode !== 'primary' && policy.judge('task', [name]) !== 'deny',
  );
}
