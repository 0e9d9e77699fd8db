/*
 * Turns the raw name, title, input and output of a tool call into what the page shows: a label, an
 * icon and readable text. Names pass through an alias table and then a table of translated labels,
 * while skills and MCP tools get a label built from their name or input. The same lists that
 * choose icons also help decide which outputs must not be read as Markdown.
 */
import { isRecord } from '@velmor/shared/is-record';
import { FileCog, Globe, type LucideIcon, Plug, Search, Sparkles, Terminal, Wrench } from 'lucide-react';
import type { ToolPart } from '../../session/model/runtime/message-model.ts';
import type { MessageKey, Translate } from '../../shell/base/translation.ts';

/**
 * As a Map it has no inherited keys, so a tool named "constructor" finds nothing and keeps its
 * name.
 */
const toolNameAliases = new Map([
  ['halden_context', 'velmor_context'],
  ['halden_query', 'velmor_query'],
  ['halden_execute', 'velmor_execute'],
  ['halden_drive_upload', 'velmor_drive_upload'],
  ['halden_gmail_draft', 'velmor_gmail_draft'],
  ['halden_outlook_draft', 'velmor_outlook_draft'],
]);

const toolCallLabels = new Map<string, Extract<MessageKey, `toolCall.${string}`>>([
  ['todowrite', 'toolCall.updateTodo'],
  ['todoread', 'toolCall.readTodo'],
  ['task', 'toolCall.delegateTask'],
  ['read', 'toolCall.readFile'],
  ['write', 'toolCall.writeFile'],
  ['edit', 'toolCall.editFile'],
  ['apply_patch', 'toolCall.applyPatch'],
  ['bash', 'toolCall.runCommand'],
  ['grep', 'toolCall.searchCode'],
  ['glob', 'toolCall.findFiles'],
  ['list', 'toolCall.listFiles'],
  ['webfetch', 'toolCall.fetchWeb'],
  ['skill', 'toolCall.loadSkill'],
]);

/**
 * These lists do two jobs: a name added here gets the icon and also has its output shown as plain
 * text by isPlainOutput.
 */
const LOCAL_TOOL_ICONS: [LucideIcon, string[]][] = [
  [Terminal, ['bash', 'shell', 'run']],
  [FileCog, ['read', 'write', 'edit', 'apply_patch']],
  [Search, ['grep', 'glob', 'list']],
];
/**
 * The added row affects only the icon, so web and search results may still be drawn as Markdown.
 */
const TOOL_ICONS: typeof LOCAL_TOOL_ICONS = [...LOCAL_TOOL_ICONS, [Globe, ['webfetch', 'browser', 'search']]];

interface ToolLook {
  label: string;
  Icon: LucideIcon;
}

function aliasToolName(name: string): string {
  return toolNameAliases.get(name) ?? name;
}

export function toolCallLabel(name: string, translate: Translate): string {
  const shownName = aliasToolName(name);
  const key = toolCallLabels.get(shownName);
  return key ? translate(key) : shownName;
}

export function describeToolCall({ tool, state }: ToolPart, translate: Translate): ToolLook & { title: string } {
  // A title can itself be a bare tool name, so it goes through the same aliases.
  const title = state?.title ? aliasToolName(state.title) : toolCallLabel(tool, translate);
  return { title, ...toolIconAndLabel(tool, title, state?.input) };
}

/**
 * Skills are tested first, then MCP names, and only then the icon table. The given label is what
 * remains when a name yields nothing.
 */
export function toolIconAndLabel(name: string, label: string, input: unknown): ToolLook {
  const lowerName = name.toLowerCase();
  // Matches "skill", "skill:pdf" and "skill__pdf", but not "skills" or "skill_pdf".
  if (/^skill(?:$|:|__)/.test(lowerName)) {
    // A name in the input wins; without one, "skill__pdf" gives "pdf".
    return { label: skillNameOf(input) || name.replace(/^skill[:_]+/i, '') || label, Icon: Sparkles };
  }
  if (lowerName.startsWith('mcp') || lowerName.includes('mcp__')) {
    // For example, "mcp__files__info" becomes "files / info".
    return { label: name.replace(/^mcp__?/i, '').replaceAll('__', ' / ') || label, Icon: Plug };
  }
  return { label, Icon: TOOL_ICONS.find(([, names]) => names.includes(lowerName))?.[0] ?? Wrench };
}

export function formatToolValue(value: unknown): string {
  if (value === undefined || value === null) return '';
  if (typeof value === 'string') return value;
  try {
    // stringify returns undefined for a function or symbol, and throws on a circular object or a
    // BigInt; both cases end in String().
    return JSON.stringify(value, null, 2) ?? String(value);
  } catch {
    return String(value);
  }
}

/**
 * Whether the output is shown as it was printed. The output of commands and the text of files, such as a diff or YAML, only
 * look like Markdown, and so does JSON.
 */
export function isPlainOutput(tool: string, output: string): boolean {
  return LOCAL_TOOL_ICONS.some(([, names]) => names.includes(tool.toLowerCase())) || isJson(output);
}

/** The code of an "execute" call names other tools, and shows them under the same names as their own calls. */
export function formatToolInput(tool: string, input: unknown): string {
  if (tool !== 'execute' || !isRecord(input) || typeof input.code !== 'string') return formatToolValue(input);
  // Only names right after "tools." are replaced, so the same word elsewhere in the code stays.
  // The closing word boundary leaves longer names such as "halden_query_all" alone.
  const code = input.code.replace(/(?<=\btools\.)halden_(?:context|query|execute)\b/g, aliasToolName);
  // The spread makes a copy, which leaves the input held by the message part unchanged.
  return formatToolValue({ ...input, code });
}

function isJson(text: string): boolean {
  // Only objects and arrays count as JSON here: "42" would parse but is refused. The test also
  // spares ordinary prose a failing parse.
  if (!/^\s*[[{]/.test(text)) return false;
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}

function skillNameOf(input: unknown): string {
  // The skill field is read only when name is null or missing. A value that is no string gives an
  // empty result, and the caller falls back to the tool name.
  const name = isRecord(input) ? (input.name ?? input.skill) : undefined;
  return typeof name === 'string' ? name.trim() : '';
}
