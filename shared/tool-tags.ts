import type { ChatPart } from './actions/cloud-chat.ts';

const TOOLS = [
  'execute_command',
  'read_file',
  'write_to_file',
  'replace_in_file',
  'search_files',
  'list_files',
  'list_code_definition_names',
  'browser_action',
  'use_mcp_tool',
  'access_mcp_resource',
  'ask_followup_question',
  'plan_mode_respond',
  'attempt_completion',
  'search_result',
  'thinking',
  'think',
  'answer',
];

const PARAMETERS = [
  'command',
  'requires_approval',
  'path',
  'content',
  'diff',
  'regex',
  'file_pattern',
  'recursive',
  'action',
  'url',
  'coordinate',
  'text',
  'server_name',
  'tool_name',
  'arguments',
  'uri',
  'question',
  'options',
  'response',
  'result',
];

/** The whole inner text of these is their `content`. */
const CONTENT_TOOLS = new Set(['search_result', 'thinking', 'think', 'answer']);
/** These show their text even before their closing tag has come. */
const OPEN_CONTENT_TOOLS = new Set(['search_result', 'thinking', 'think']);

/**
 * A tool's opening tag, or code, in which a tag is only an example. A block of code ends with as many backticks as it
 * begins with: a longer fence encloses a document that has blocks of its own.
 */
const CODE_OR_TOOL = new RegExp(
  `(?<fence>\`{3,})[\\s\\S]*?(?:\\k<fence>|$)|\`[^\`\\n]+\`|<(?<tool>${TOOLS.join('|')})>`,
  'g',
);

const TOOL_RESULT = new RegExp(`^\\s*\\[(?:${TOOLS.join('|')})\\b[\\s\\S]*?\\] Result:`);

/** The end of a growing text that may become a tag. */
const UNFINISHED_TAG = /<\/?([a-z_]*)$/;

/**
 * Splits a text of the cloud chat into plain text and the tool calls that are written in it as tags. Before each call
 * stands a text part, even an empty one. The last part is partial: more text may follow. Of a tag at its end, nothing is
 * shown until the tag is complete.
 */
export function parseToolTags(text: string): ChatPart[] {
  const [unfinished = '', name = ''] = UNFINISHED_TAG.exec(text) ?? [];
  const isTag = [...TOOLS, ...PARAMETERS].some((known) => known.startsWith(name));
  return split(isTag ? text.slice(0, text.length - unfinished.length) : text).parts;
}

/** The same for a text that is complete: a call without its end is a text that mentions the tag. */
export function partsOfWholeText(text: string): ChatPart[] {
  const { parts, unclosedFrom } = split(text);
  return unclosedFrom < 0 ? parts : [...parts.slice(0, -2), textPart(text.slice(unclosedFrom), true)];
}

/** Whether a question is the result of a tool, such as "[execute_command for 'ls'] Result:" with the output. */
export function isToolResult(question: string): boolean {
  return TOOL_RESULT.test(question);
}

/** `unclosedFrom` is where the text before a call without an end begins; -1 when there is none. */
function split(text: string): { parts: ChatPart[]; unclosedFrom: number } {
  const parts: ChatPart[] = [];
  let position = 0;
  while (position < text.length) {
    const start = findTool(text, position);
    parts.push(textPart(text.slice(position, start?.index), !start));
    if (!start) break;
    const call = readToolCall(text, start.name, start.end);
    parts.push(call.part);
    if (call.part.partial) return { parts, unclosedFrom: position };
    position = call.end;
  }
  return { parts, unclosedFrom: -1 };
}

function textPart(content: string, partial: boolean): ChatPart {
  return { type: 'text', name: '', params: {}, content: content.trim(), partial };
}

function findTool(text: string, from: number): { name: string; index: number; end: number } | null {
  CODE_OR_TOOL.lastIndex = from;
  for (let match = CODE_OR_TOOL.exec(text); match; match = CODE_OR_TOOL.exec(text)) {
    const name = match.groups?.tool;
    const end = CODE_OR_TOOL.lastIndex;
    if (name && !isMentioned(text, name, end)) return { name, index: match.index, end };
  }
  return null;
}

/** In a call, the opening tag is followed by the tag of a parameter. Without this check, a growing text would end there. */
function isMentioned(text: string, name: string, end: number): boolean {
  return !CONTENT_TOOLS.has(name) && /^\s*[^\s<]/.test(text.slice(end, end + 100)) && !text.includes(`</${name}>`, end);
}

/** @param start Where the tool's opening tag ends. */
function readToolCall(text: string, name: string, start: number): { part: ChatPart; end: number } {
  const params: Record<string, string> = {};
  const part: ChatPart = { type: 'tool_use', name, params, partial: true };
  const closingTag = `</${name}>`;
  const writesFile = name === 'write_to_file';
  const nextTag = new RegExp(`<(${PARAMETERS.join('|')})>|${writesFile ? '</content>|' : ''}${closingTag}`, 'g');
  nextTag.lastIndex = start;

  for (let tag = nextTag.exec(text); tag; tag = nextTag.exec(text)) {
    const [written, parameter] = tag;
    if (written === closingTag) {
      if (CONTENT_TOOLS.has(name)) params.content = text.slice(start, text.indexOf(closingTag, start));
      return { part: { ...part, partial: false }, end: nextTag.lastIndex };
    }
    if (parameter) {
      const valueStart = nextTag.lastIndex;
      const valueEnd = text.indexOf(`</${parameter}>`, valueStart);
      params[parameter] = text.slice(valueStart, valueEnd < 0 ? undefined : valueEnd).trim();
      if (valueEnd < 0) break;
      nextTag.lastIndex = valueEnd + parameter.length + '</>'.length;
    } else {
      // The file itself holds such a closing tag. Its text runs to the last one.
      const contentStart = text.indexOf('<content>', start) + '<content>'.length;
      if (contentStart <= tag.index) params.content = text.slice(contentStart, tag.index).trim();
    }
  }
  if (OPEN_CONTENT_TOOLS.has(name)) params.content = text.slice(start);
  return { part, end: text.length };
}
