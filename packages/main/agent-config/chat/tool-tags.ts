import type { ChatPart } from '@velmor/shared/actions/cloud-chat';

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

const TOOL_START = new RegExp(`<(${TOOLS.join('|')})>`, 'g');

/**
 * Splits a text of the cloud chat into plain text and the tool calls that are written in it as tags. Before each call
 * stands a text part, even an empty one. The last part is partial: more text may follow.
 */
export function parseToolTags(text: string): ChatPart[] {
  const parts: ChatPart[] = [];
  let position = 0;
  while (position < text.length) {
    TOOL_START.lastIndex = position;
    const start = TOOL_START.exec(text);
    const before = text.slice(position, start?.index).trim();
    parts.push({ type: 'text', name: '', params: {}, content: before, partial: !start });
    if (!start) break;
    const call = readToolCall(text, start[1] as string, TOOL_START.lastIndex);
    parts.push(call.part);
    position = call.end;
  }
  return parts;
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
