/*
 * Keeps the model's list of steps for a session. Writing replaces the whole list through an event,
 * and reading returns what the store holds for the session.
 */
import * as z from 'zod';
import { permit } from '../permissions/permits.ts';
import { defineTool } from './tool.ts';

export const todoWriteTool = defineTool({
  name: 'todowrite',
  permission: 'todowrite',
  description:
    'Replaces your list of steps, which the user watches. Use it for work of three steps or more. ' +
    'Send the whole list each time, keep one step in progress, and mark each as completed as soon as it is.',
  input: z.object({
    todos: z.array(
      z.object({
        id: z.string().optional().describe('Stays the same from call to call'),
        content: z.string().min(1),
        status: z.enum(['pending', 'in_progress', 'completed', 'cancelled']),
      }),
    ),
  }),
  async run(input, scope, call) {
    await permit(scope, 'todowrite', '*');
    // A step without an id gets its position, counted from 1, so the second becomes "2". Such an
    // id changes when the step moves.
    const todos = input.todos.map((todo, index) => ({ ...todo, id: todo.id ?? String(index + 1) }));
    // Only queued here: the event goes out together with the call's result, right after it.
    call.publishAfterwards('todo.updated', { todos });
    const open = todos.filter(({ status }) => status === 'pending' || status === 'in_progress');
    return { output: `The list is saved; ${open.length} of ${todos.length} steps are open.` };
  },
});

export const todoReadTool = defineTool({
  name: 'todoread',
  permission: 'todowrite',
  concurrent: true,
  description: 'Returns your list of steps.',
  input: z.object({}),
  async run(_, scope) {
    await permit(scope, 'todowrite', '*');
    return { output: JSON.stringify(scope.store.todos(scope.sessionID)) };
  },
});
