/*
 * Supplies the English texts under `assistantThinking`, including short forms for durations.
 * `minSec` starts with a space that belongs to the text: with `m` = 2 and `s` = 5 it gives " 2m
 * 5s", whereas `seconds` gives "5s" without one.
 */
import type { Translated } from '../translated.ts';
import type { assistantThinking as zh } from '../zh/assistant-thinking.ts';

export const assistantThinking: Translated<typeof zh> = {
  done: 'Done thinking',
  thinking: 'Thinking',
  thought: 'Thought',
  reasoning: 'Reasoning',
  text: 'Text',
  tool: 'Tool',
  file: 'File',
  visualWidget: 'Visual',
  toolGroup: 'Called {{count}} tools',
  viewAllArtifacts: 'View all artifacts ({{count}})',
  deleteGroup: 'Delete group ({{count}} messages)',
  deleteGroupConfirmMessage: 'Delete these {{count}} messages?',
  seconds: '{{s}}s',
  minutes: '{{m}}m',
  minSec: ' {{m}}m {{s}}s',
};
