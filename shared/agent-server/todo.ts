/**
 * An entry of the task list that a session snapshot carries to pages.
 */
export interface Todo {
  id: string;
  content: string;
  status: 'pending' | 'in_progress' | 'completed' | 'cancelled';
}
