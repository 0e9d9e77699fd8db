/*
 * English captions for tool calls: the parts of a call and the action each tool performs. The
 * actions are imperatives, so they claim neither that a call is running nor that it succeeded.
 */
import type { Translated } from '../translated.ts';
import type { toolCall as zh } from '../zh/tool-call.ts';

export const toolCall: Translated<typeof zh> = {
  error: 'Error',
  input: 'Input',
  output: 'Output',
  readFile: 'Read file',
  writeFile: 'Write file',
  editFile: 'Edit file',
  applyPatch: 'Apply patch',
  runCommand: 'Run command',
  searchCode: 'Search code',
  findFiles: 'Find files',
  listFiles: 'List files',
  fetchWeb: 'Read web page',
  loadSkill: 'Load skill',
  delegateTask: 'Delegate task',
  readTodo: 'Read todo list',
  updateTodo: 'Update todo list',
};
