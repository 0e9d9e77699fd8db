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

/** The model's reasoning, which comes before its answer. Anywhere else, these tags are a part of the text. */
const REASONING = new Set(['thinking', 'think']);
/** The whole inner text of these is their `content`. */
const CONTENT_TOOLS = new Set(['search_result', ...REASONING]);
/** The pages have no view for these. */
const HIDDEN_TOOLS = new Set([
  'read_file',
  'search_files',
  'list_files',
  'list_code_definition_names',
  'access_mcp_resource',
  ...REASONING,
]);

/** Tildes begin a block of code only at the start of a line. Elsewhere they end a friendly sentence. */
const TILDE_FENCE = '~{3,}(?<=(?:^|\\n)[ \\t>]*~+)';
/**
 * A tool's opening tag, or code, in which a tag is only an example. A block of code ends with as many backticks as it
 * begins with: a longer fence encloses a document that has blocks of its own.
 */
const CODE_OR_TOOL = new RegExp(
  `(?<fence>\`{3,}|${TILDE_FENCE})[\\s\\S]*?(?:\\k<fence>|$)|\`[^\`\\n]+\`|<(?<tool>${TOOLS.join('|')})>`,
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

/**
 * The same for a text that is complete: a call without its end is a text that mentions the tag. A text of which nothing
 * would be shown is one part.
 */
export function partsOfWholeText(text: string): ChatPart[] {
  const { parts, unclosedFrom } = split(text);
  const whole = unclosedFrom < 0 ? parts : [...parts.slice(0, -2), textPart(text.slice(unclosedFrom), true)];
  return text.trim() !== '' && whole.every(showsNothing) ? [textPart(text, true)] : whole;
}

/** Whether a question is the result of a tool, such as "[execute_command for 'ls'] Result:" with the output. */
export function isToolResult(question: string): boolean {
  return TOOL_RESULT.test(question);
}

function showsNothing({ type, name, params, content }: ChatPart): boolean {
  return type === 'text' ? !content : HIDDEN_TOOLS.has(name) || Object.keys(params).length === 0;
}

/** `unclosedFrom` is where the text before a call without an end begins; -1 when there is none. */
function split(text: string): { parts: ChatPart[]; unclosedFrom: number } {
  const parts: ChatPart[] = [];
  let position = 0;
  while (position < text.length) {
    const start = findTool(text, position, parts.every(isBeforeAnswer));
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

const isBeforeAnswer = ({ name, content }: ChatPart) => REASONING.has(name) || content === '';

/** @param beforeAnswer Whether there is no text before `from`, so that the model's reasoning may follow. */
function findTool(
  text: string,
  from: number,
  beforeAnswer: boolean,
): { name: string; index: number; end: number } | null {
  CODE_OR_TOOL.lastIndex = from;
  for (let match = CODE_OR_TOOL.exec(text); match; match = CODE_OR_TOOL.exec(text)) {
    const name = match.groups?.tool;
    const end = CODE_OR_TOOL.lastIndex;
    if (!name || isMentioned(text, name, end)) continue;
    if (REASONING.has(name) && !(beforeAnswer && text.slice(from, match.index).trim() === '')) continue;
    return { name, index: match.index, end };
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
  if (CONTENT_TOOLS.has(name)) {
    const end = text.indexOf(closingTag, start);
    params.content = text.slice(start, end < 0 ? undefined : end);
    return end < 0 ? { part, end: text.length } : { part: { ...part, partial: false }, end: end + closingTag.length };
  }
  const writesFile = name === 'write_to_file';
  const nextTag = new RegExp(`<(${PARAMETERS.join('|')})>|${writesFile ? '</content>|' : ''}${closingTag}`, 'g');
  nextTag.lastIndex = start;

  for (let tag = nextTag.exec(text); tag; tag = nextTag.exec(text)) {
    const [written, parameter] = tag;
    if (written === closingTag) return { part: { ...part, partial: false }, end: nextTag.lastIndex };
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
  return { part, end: text.length };
}
