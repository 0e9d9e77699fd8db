import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync, mkdirSync, readdirSync, realpathSync, rmSync } from 'node:fs';
import { basename, isAbsolute, join } from 'node:path';
import type { StoredMcpEntry } from '@velmor/shared/actions/mcp';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { AGENT_FOLDER } from '../../agent-config/files/agent-folder.ts';
import {
  type AgentConfigFile,
  CONFIG_NAME,
  jsonWithLineBreak,
  readConfigFile,
} from '../../agent-config/files/config-file.ts';
import { configSchemaUrl } from '../../core/base/service-origins.ts';
import { replaceFile, rewriteFile } from '../../core/storage/atomic-write.ts';

interface McpSection {
  file: string;
  exists: boolean;
  document: AgentConfigFile;
  mcp: Record<string, unknown>;
}

const TEMPORARY_NAME = /^(.+)\.[0-9a-f-]{36}\.tmp$/;
const NO_SUCH_ENTRY = 'MCP 配置不存在';
const BROKEN_DOCUMENT = '现有 Zarn 配置无效，请先修复配置';

/** The workspace's agent folder, which need not exist. A link in its place is refused. */
export function workspaceAgentDir(workspacePath: unknown): string {
  if (typeof workspacePath !== 'string' || !isAbsolute(workspacePath)) throw new Error('工作区路径无效');
  const dir = join(realpathSync(workspacePath), AGENT_FOLDER);
  if (isLink(dir)) throw new Error('工作区 .zarn 目录不能指向其他位置');
  return dir;
}

/**
 * The folder of the configuration that contains an entry: the workspace's for the scope "workspace", else the global
 * one.
 */
export function mcpSourceDir(configDir: string, workspacePath: string, scope: unknown): string {
  return scope === 'workspace' ? workspaceAgentDir(workspacePath) : configDir;
}

export function listMcpEntryNames(dir: string): string[] {
  return Object.keys(readMcpSection(dir).mcp);
}

/** An existing name keeps its place, a new one goes last. */
export function upsertMcpEntry(dir: string, name: string, entry: object): void {
  const { file, document, mcp } = readMcpSection(dir);
  const $schema = document.$schema || configSchemaUrl();
  writeAgentConfigAtomic(dir, file, { ...document, $schema, mcp: { ...mcp, [name]: entry } });
}

/** Returns whether the entry existed. Otherwise nothing is written. */
export function removeMcpEntry(dir: string, name: string): boolean {
  const { file, document, mcp } = readMcpSection(dir);
  if (!Object.hasOwn(mcp, name)) return false;
  delete mcp[name];
  writeAgentConfigAtomic(dir, file, { ...document, mcp });
  return true;
}

export function readMcpEntry(dir: string, name: string): StoredMcpEntry | undefined {
  const mcp = fieldsOf(readDocument(join(dir, CONFIG_NAME))?.mcp);
  const entry = Object.hasOwn(mcp, name) ? mcp[name] : undefined;
  return isRecord(entry) ? entry : undefined;
}

export function readGlobalMcpEntry(configDir: string, name: string): StoredMcpEntry {
  const entry = readMcpEntry(configDir, name);
  if (!entry) throw new Error(NO_SUCH_ENTRY);
  return entry;
}

/** Changes an entry only if it still exists, so that an entry that the user has removed meanwhile is not restored. */
export function replaceGlobalMcpEntry(configDir: string, name: string, entry: object): void {
  const { file, document, mcp } = readMcpSection(configDir);
  if (!Object.hasOwn(mcp, name)) throw new Error(NO_SUCH_ENTRY);
  writeAgentConfigAtomic(configDir, file, { ...document, mcp: { ...mcp, [name]: entry } });
}

/** A folder's configuration and its `mcp` map. A missing file counts as an empty one. */
export function readMcpSection(dir: string): McpSection {
  const file = join(dir, CONFIG_NAME);
  const stored = readDocument(file);
  const mcp = stored?.mcp ?? {};
  if (!isRecord(mcp)) throw new Error('现有 MCP 配置无效，请先修复配置');
  return { file, exists: stored !== null, document: stored ?? {}, mcp };
}

/**
 * Replaces a JSON file in `dir`, readable by its owner alone because entries may hold keys. A file that a project has
 * already keeps its owner, its group and its mode, because others may work there too. Comments are not kept.
 * Folders above `dir` may be links, as a home folder often is; `dir` and the file may not.
 */
export function writeAgentConfigAtomic(dir: string, file: string, document: object): void {
  const link = [dir, file].find(isLink);
  if (link) throw new Error(`配置路径不能是符号链接：${link}`);
  if (!existsSync(dir)) mkdirSync(dir, { recursive: true, mode: 0o700 });
  const write = basename(dir) === AGENT_FOLDER ? rewriteFile : replaceFile;
  write(file, jsonWithLineBreak(document), 0o600, `${file}.${randomUUID()}.tmp`);
  removeInterruptedWrites(dir, basename(file));
}

/** The copy that a killed host has left would keep an entry's keys long after the entry is gone. */
function removeInterruptedWrites(dir: string, fileName: string): void {
  for (const entry of readdirSync(dir, { withFileTypes: true })) {
    const isLeftOver = entry.isFile() && TEMPORARY_NAME.exec(entry.name)?.[1] === fileName;
    if (isLeftOver) rmSync(join(dir, entry.name), { force: true });
  }
}

/** The parser's own message is not passed on: it quotes the file, and failures are logged. */
function readDocument(file: string): AgentConfigFile | null {
  const document = readConfigFile(file);
  if (document === 'broken') throw new Error(BROKEN_DOCUMENT);
  return document;
}

export function isLink(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false;
}
