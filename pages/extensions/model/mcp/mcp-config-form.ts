import type { StoredMcpEntry } from '@velmor/shared/actions/mcp';
import { isRecord } from '@velmor/shared/is-record';
import { i18n } from '../../../shell/base/translation.ts';

/** The texts of the form that adds or edits a server. */
export interface McpForm {
  name: string;
  type: 'local' | 'remote';
  command: string;
  url: string;
  /** JSON with all keys that have no field in the form. */
  extra: string;
}

export const EMPTY_MCP_FORM: McpForm = { name: '', type: 'local', command: '', url: '', extra: '' };

const mcpExtraConfigOmitKeys = ['type', 'url', 'command'];

/** A word of a command line: quoted and unquoted pieces that touch. Only `\"` inside double quotes is an escape. */
const PIECE = /"((?:\\"|\\(?!")|[^"\\])*)"|'([^']*)'|([^\s"']+)|(\s+)|["']/g;

export function formOfEntry(name: string, config: StoredMcpEntry): McpForm {
  const extra = Object.entries(config).filter(([key]) => !mcpExtraConfigOmitKeys.includes(key));
  return {
    name,
    type: config.type === 'remote' ? 'remote' : 'local',
    command: commandTextOf(config.command),
    url: typeof config.url === 'string' ? config.url : '',
    extra: extra.length > 0 ? JSON.stringify(Object.fromEntries(extra), null, 2) : '',
  };
}

/** A command line in place of a list is a usual reason for a pending entry, and the field takes it as it stands. */
function commandTextOf(command: unknown): string {
  if (typeof command === 'string') return command;
  return Array.isArray(command) ? JSON.stringify(command) : '';
}

/** Throws with a message for the user. The host checks whether the extra keys are valid. */
export function buildMcpConfig(type: McpForm['type'], command: string, url: string, extra: string): StoredMcpEntry {
  const parsed = extra.trim() ? parseJson(extra, i18n.t('halden.mcp.form.badJson')) : {};
  if (!isRecord(parsed)) throw new Error(i18n.t('halden.mcp.form.notAnObject'));
  const { type: _type, command: _command, url: _url, ...others } = parsed;
  if (type === 'local') return { type, command: splitLaunchCommand(command), ...others };
  if (!url.trim()) throw new Error(i18n.t('halden.mcp.form.noUrl'));
  return { type, url: url.trim(), ...others };
}

/** A JSON array, or words that are split as in a shell. The backslashes of a Windows path need not be doubled. */
export function splitLaunchCommand(text: string): string[] {
  const line = text.trim();
  if (line.startsWith('[')) return commandOfJson(line);
  const words = [''];
  for (const [, doubleQuoted, singleQuoted, plain, blank] of line.matchAll(PIECE)) {
    const piece = doubleQuoted?.replaceAll('\\"', '"') ?? singleQuoted ?? plain;
    if (blank) words.push('');
    else if (piece === undefined) throw new Error(i18n.t('halden.mcp.form.openQuote'));
    else words[words.length - 1] += piece;
  }
  if (!words[0]) throw new Error(i18n.t('halden.mcp.form.noCommand'));
  return words;
}

function commandOfJson(line: string): string[] {
  const list = parseJson(line, i18n.t('halden.mcp.form.badCommandJson'));
  if (Array.isArray(list) && list.every((word) => typeof word === 'string') && list[0]?.trim()) return list;
  throw new Error(i18n.t('halden.mcp.form.badCommandList'));
}

function parseJson(text: string, complaint: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new Error(complaint);
  }
}
