import { splitAtManagedBlock } from '@velmor/shared/managed-block';
import type { AgentDefinition, Skill } from '../../configuration/configuration-contract.ts';
import { wayInside } from '../../files/confinement.ts';
import { cutEnd, firstBytes } from '../cut-text.ts';
import type { RunScope } from '../run-scope.ts';

// What a folder adds to every request. A cloned one can hold megabytes of it, so each text is limited, and all together.
// What comes from the app and the user is never cut.

const MAX_TEXT_BYTES = 100 * 1024;
const MAX_INSTRUCTIONS_BYTES = 120 * 1024;
const MAX_LIST_BYTES = 48 * 1024;
const DESCRIPTION_CHARACTERS = [1000, 200, 50];
const MAX_NAMES_CHARACTERS = 2000;

export function agentPrompt({ prompt, ofFolder }: AgentDefinition): string {
  if (!ofFolder || Buffer.byteLength(prompt) <= MAX_TEXT_BYTES) return prompt;
  const note = '\n\n[The file of this agent is too long. The rest of it is left out.]';
  // The default agent's file holds the app's own instructions, with the folder's text around them.
  const parts = splitAtManagedBlock(prompt);
  const room = MAX_TEXT_BYTES - Buffer.byteLength(parts?.block ?? '');
  if (!parts?.block || room < 0) return firstBytes(prompt, MAX_TEXT_BYTES) + note;
  const before = firstBytes(parts.before, room);
  return before + parts.block + firstBytes(parts.after, room - Buffer.byteLength(before)) + note;
}

export function instructionSections({ configuration, folder }: RunScope): string[] {
  const sections = configuration.instructions.map(({ path, text }) => {
    const whole = text.trim();
    const ofFolder = wayInside(folder.workspace, path) !== undefined;
    const shown = ofFolder ? firstBytes(whole, MAX_TEXT_BYTES) : whole;
    const note = shown === whole ? '' : '\n\n[This file is too long. Read the rest of it when the task needs it.]';
    return { path, ofFolder, text: `# Instructions from ${path}\n\n${shown}${note}` };
  });
  const { kept, leftOut } = fitting(sections, MAX_INSTRUCTIONS_BYTES);
  if (leftOut.length === 0) return kept.map(({ text }) => text);
  const names = cutEnd(leftOut.map(({ path }) => path).join('\n'), MAX_NAMES_CHARACTERS);
  const note = `# Instructions that are left out\nThe folder has too many. Read these files when the task needs them:\n${names}`;
  return [...kept.map(({ text }) => text), note];
}

export function skillLines(skills: readonly Skill[]): string[] {
  return linesOf(
    skills.map((skill) => ({ ...skill, ofFolder: skill.scope === 'project' })),
    'skills',
  );
}

export function agentLines(agents: readonly AgentDefinition[]): string[] {
  return linesOf(agents, 'sub-agents');
}

interface Described {
  name: string;
  description: string;
  path?: string;
  ofFolder?: boolean;
}

/** In a long list the descriptions get shorter, so that as many names as possible are still there. */
function linesOf(entries: readonly Described[], kind: string): string[] {
  const lists = DESCRIPTION_CHARACTERS.map((length) => {
    const lines = entries.map(({ name, description, path, ofFolder }) => {
      const shown = ofFolder ? cutEnd(description, length) : description;
      return { ofFolder, text: `- ${name}: ${shown}${path === undefined ? '' : ` (${path})`}` };
    });
    return fitting(lines, MAX_LIST_BYTES);
  });
  const { kept = [], leftOut = [] } = lists.find((list) => list.leftOut.length === 0) ?? lists.at(-1) ?? {};
  const note = `(${leftOut.length} more ${kind} of this folder are left out here. They can be used by their names.)`;
  return [...kept.map(({ text }) => text), ...(leftOut.length > 0 ? [note] : [])];
}

/** In their order. A small text still counts after one that was too large, so the app's own are never left out. */
function fitting<Item extends { text: string; ofFolder?: boolean }>(
  items: readonly Item[],
  maxBytes: number,
): { kept: Item[]; leftOut: Item[] } {
  let room = maxBytes;
  const kept: Item[] = [];
  const leftOut: Item[] = [];
  for (const item of items) {
    const size = item.ofFolder ? Buffer.byteLength(item.text) : 0;
    if (size <= room) {
      room -= size;
      kept.push(item);
    } else leftOut.push(item);
  }
  return { kept, leftOut };
}
