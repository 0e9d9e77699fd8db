import type { Todo } from '@velmor/shared/agent-server/todo';
import { isRecord } from '@velmor/shared/is-record';
import { rendererLogger as log } from '../../../../shell/host/page-logger.ts';
import { isOpenTodo } from '../message-model.ts';
import type { RunStatus } from '../run/run-status.ts';
import type { SessionStore } from '../session-store.ts';
import type { EventProperties } from './session-event.ts';

/** Drops an open todo that arrives after the end of the run, because it would look like work in progress. */
export function handleTodoEvent(store: SessionStore, run: RunStatus, properties: EventProperties): void {
  const list = properties.todos ?? properties.items;
  if (Array.isArray(list)) {
    if (run.isOver && list.some(isOpenTodo)) {
      log.warn('[useSessionRuntime] drop late todo.updated (session idle, has open items)', { count: list.length });
      return;
    }
    store.change((content) => {
      content.todos = list;
    });
  } else if (isRecord(properties.todo)) {
    // The agent server's record, taken as it comes.
    const todo = properties.todo as unknown as Todo;
    if (run.isOver && isOpenTodo(todo)) {
      const { id, status } = todo;
      log.warn('[useSessionRuntime] drop late todo.updated (single, session idle, open status)', { id, status });
      return;
    }
    store.change((content) => {
      content.todos = withTodo(content.todos, todo);
    });
  }
}

/**
 * Returns a new array and leaves the old one as it was. Fields that the new record lacks are kept,
 * and an unknown id goes to the end.
 */
function withTodo(todos: readonly Todo[], todo: Todo): Todo[] {
  const place = todos.findIndex(({ id }) => id === todo.id);
  return place < 0 ? [...todos, todo] : todos.with(place, { ...todos[place], ...todo });
}
