/*
 * Checks the MCP entry that a team package carries, and turns a checked entry into one that can be
 * run. The check works on the text alone and demands a single server under the expected name,
 * without later fields or built-in credentials. Resolving fills in the folders and the script
 * runtime and looks for scripts on disk, so the package must be unpacked by then.
 */
import { existsSync, realpathSync } from 'node:fs';
import { join, sep } from 'node:path';
import type { StoredMcpEntry } from '@velmor/shared/actions/mcp';
import { fieldsOf } from '@velmor/shared/is-record';
import { envReferencesIn } from '@velmor/shared/mcp-variables';
import { SCRIPT_RUNTIME } from '../../agent-config/writer/builtin-mcp-servers.ts';
import { messageOf } from '../../core/base/error-message.ts';
import { textsOf } from '../../core/base/json-texts.ts';
import { isWholeNumber } from '../hub/digest.ts';
import { validateMcpConfig } from '../mcp/mcp-entry-check.ts';
import { demand, exactFields, invalidPackage } from './package-rules.ts';

const LATER_KEYS = ['disabled', 'codemode', 'protocol', 'transport', 'args', 'env'];
/**
 * Matches anywhere in a field's name and in any letter case, so "GITHUB_TOKEN" and "X-Api-Key"
 * both count.
 */
const SECRET_KEY = /token|secret|password|api[-_]?key|authorization/i;
export const RUNTIME = '{node}';
export const AGENT_DIR = '{agentDir}';
const WORKSPACE_DIR = '{workspaceDir}';

/** The MCP configuration entry in a team package. */
export function checkPackageMcpConfig(text: string, slug: string): StoredMcpEntry {
  const { mcp } = exactFields(parseConfig(text), ['mcp']);
  const given = exactFields(mcp, [slug])[slug];
  const entry = fieldsOf(given);
  demand(entry.enabled === undefined || typeof entry.enabled === 'boolean', 'MCP enabled 无效');
  demand(entry.timeout === undefined || isWholeNumber(entry.timeout, 1), 'MCP timeout 无效');
  const validation = validateMcpConfig(slug, given);
  if (!validation.valid) throw invalidPackage(validation.error);
  // The mere presence of such a key is refused, even with the value false or null.
  for (const key of LATER_KEYS) demand(!Object.hasOwn(entry, key), `MCP 含非 V1 字段 ${key}`);
  demand(!holdsCredential(entry), 'MCP 不能内置凭据');
  return entry;
}

/**
 * Replaces the placeholders of a checked entry.
 * @param runtime The program that runs our scripts.
 */
export function resolvePackageMcpCommand(
  entry: StoredMcpEntry,
  agentDir: string,
  workspaceDir: string,
  runtime: string,
): StoredMcpEntry {
  if (entry.type !== 'local') return entry;
  // In one pass and by a function: a folder's name may hold a placeholder, or "$&".
  const fill = (text: string) =>
    text.replace(/\{agentDir\}|\{workspaceDir\}/g, (name) => (name === WORKSPACE_DIR ? workspaceDir : agentDir));
  const given = textsOf(entry.command);
  const command = given.map((element, index) => {
    // "{node}" must be the whole first element. "{node}/bin" in that place, or "{node}" further
    // on, throws below.
    if (index === 0 && element === RUNTIME) return runtime;
    if (element.includes(RUNTIME)) throw new Error('包内 MCP 的 {node} 只能作为可执行文件');
    if (element.includes(AGENT_DIR)) checkScript(element, fill(element), agentDir);
    return fill(element);
  });
  const variables = Object.entries(fieldsOf(entry.environment)).map(([name, value]) => [name, fill(String(value))]);
  // The runtime's variables are spread last, so they win over variables of the same name in the
  // entry. Without "{node}" the spread value is false and adds nothing.
  const environment = { ...Object.fromEntries(variables), ...(given[0] === RUNTIME && SCRIPT_RUNTIME) };
  return { ...entry, command, ...(Object.keys(environment).length > 0 && { environment }) };
}

function parseConfig(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    throw invalidPackage(messageOf(error));
  }
}

/**
 * Walks through nested values and judges each text by the name of its nearest key. Under such a
 * key, an empty text or one that refers to a variable passes.
 */
function holdsCredential(value: unknown, key = ''): boolean {
  if (typeof value === 'string') return value !== '' && SECRET_KEY.test(key) && envReferencesIn(value).length === 0;
  if (typeof value !== 'object' || value === null) return false;
  return Object.entries(value).some(([name, item]) => holdsCredential(item, name));
}

function checkScript(element: string, script: string, agentDir: string): void {
  if (!element.startsWith(`${AGENT_DIR}/`)) throw new Error('包内脚本必须使用 {agentDir}/ 下的完整路径');
  // The extra one is for the slash. With the folder "/c/p", the script "/c/p/skills/a/run.js"
  // gives "skills", "a" and "run.js". Splitting at both slashes finds ".." in either spelling.
  const [first, ...rest] = script.slice(agentDir.length + 1).split(/[/\\]/);
  if (first !== 'skills' || rest.length === 0 || rest.includes('..') || !existsSync(script)) {
    throw new Error('包内 MCP 脚本必须位于已校验的 skills 目录');
  }
  // Links are resolved first, because one below "skills" could lead elsewhere. The separator at
  // the end keeps "/c/package2" from counting as part of "/c/package".
  if (!realpathSync(script).startsWith(join(realpathSync(agentDir), sep)))
    throw new Error('包内 MCP 脚本不能越过专家目录');
}
