import { join, resolve } from 'node:path';
import type { DeliveryScheme } from '@velmor/shared/digital-employee/packaging';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { requireWorkspaceFolder } from '../../agent-config/workspaces/workspace-folder.ts';
import { messageOf } from '../../core/base/error-message.ts';
import { textsOf, trimmedText } from '../../core/base/json-texts.ts';
import { pathInside } from '../../core/base/path-inside.ts';
import { readRegularText } from '../../core/local-files/regular-file.ts';
import { rewriteFile } from '../../core/storage/atomic-write.ts';
import { isMissing } from '../../core/storage/json-document.ts';
import { validateMcpJobBinding } from '../project/project-config.ts';
import { literalPrefix } from './artifact-pattern.ts';

export const DELIVERY_FILE = 'velmor.delivery.json';

/** All fields of a scheme. */
const SCHEME_FIELDS: Record<keyof DeliveryScheme, true> = {
  id: true,
  name: true,
  command: true,
  mcp: true,
  workingDirectory: true,
  artifactPatterns: true,
  confirmation: true,
};

/** The schemes of a workspace; null when it has no file. Throws when the file is invalid. */
export function readDeliveryConfig(root: string): DeliveryScheme[] | null {
  let text: string;
  try {
    text = readRegularText(join(root, DELIVERY_FILE));
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
  return checkSchemes(root, schemesIn(text));
}

/** Returns the schemes as they were saved. The file also keeps the fields that other programs have added. */
export function saveDeliverySchemes(root: string, schemes: unknown[]): DeliveryScheme[] {
  const checked = checkSchemes(root, schemes);
  const path = join(root, DELIVERY_FILE);
  requireWorkspaceFolder(root);
  const stored = storedFields(path);
  const storedSchemes = Array.isArray(stored.schemes) ? stored.schemes.map(fieldsOf) : [];
  const written = checked.map((scheme) => {
    const before = storedSchemes.find(({ id }) => trimmedText(id) === scheme.id) ?? {};
    const kept = Object.entries(before).filter(([field]) => field in scheme || !Object.hasOwn(SCHEME_FIELDS, field));
    return { ...Object.fromEntries(kept), ...scheme };
  });
  const text = JSON.stringify({ ...stored, schemes: written }, null, 2);
  rewriteFile(path, `${text}\n`, 0o644, `${path}.tmp-${process.pid}`);
  return checked;
}

/** Empty for a missing or invalid file, which is replaced. */
function storedFields(path: string): Record<string, unknown> {
  try {
    return fieldsOf(JSON.parse(readRegularText(path)));
  } catch {
    return {};
  }
}

export function requireDeliveryScheme(root: string, id: string): DeliveryScheme {
  const schemes = readDeliveryConfig(root);
  if (!schemes) throw new Error(`当前工作区未配置 ${DELIVERY_FILE}`);
  const scheme = schemes.find((each) => each.id === id);
  if (!scheme) throw new Error(`打包方案不存在：${id}`);
  return scheme;
}

/** Links are not followed: a scheme runs commands anyway, and this only guards against mistakes. */
export function resolveInsideWorkspace(root: string, path: string, label: '工作目录' | '产物规则'): string {
  if (pathInside(root, path) === null) throw new Error(`${label}不能超出工作区`);
  return resolve(root, path);
}

function normalizeDeliveryScheme(raw: unknown, index: number): DeliveryScheme {
  const place = `schemes[${index}]`;
  if (!isRecord(raw)) throw new Error(`${place} 必须是对象`);
  const mcp = raw.mcp == null ? undefined : validateMcpJobBinding(raw.mcp);
  const command = mcp ? `MCP:${mcp.name}` : trimmedText(raw.command);
  const id = trimmedText(raw.id);
  const name = trimmedText(raw.name);
  const patterns = Array.isArray(raw.artifactPatterns) ? raw.artifactPatterns : [];
  const artifactPatterns = textsOf(patterns)
    .map((pattern) => pattern.trim())
    .filter(Boolean);
  if (!/^[a-z0-9._-]+$/i.test(id)) throw new Error(`${place}.id 只能包含字母、数字、点、下划线和短横线`);
  if (!name) throw new Error(`${place}.name 不能为空`);
  if (!command) throw new Error(`${place}.command 不能为空`);
  if (patterns.length === 0 || artifactPatterns.length !== patterns.length) {
    throw new Error(`${place}.artifactPatterns 必须是非空字符串数组`);
  }
  const workingDirectory = trimmedText(raw.workingDirectory);
  const confirmation = trimmedText(raw.confirmation);
  return {
    id,
    name,
    command,
    ...(mcp && { mcp }),
    ...(workingDirectory && { workingDirectory }),
    artifactPatterns,
    ...(confirmation && { confirmation }),
  };
}

function schemesIn(text: string): unknown[] {
  let config: unknown;
  try {
    config = JSON.parse(text);
  } catch (error) {
    throw new Error(`${DELIVERY_FILE} 解析失败：${messageOf(error)}`);
  }
  if (!isRecord(config) || !Array.isArray(config.schemes)) throw new Error(`${DELIVERY_FILE} 必须包含 schemes 数组`);
  return config.schemes;
}

function checkSchemes(root: string, raw: unknown[]): DeliveryScheme[] {
  const schemes = raw.map(normalizeDeliveryScheme);
  const ids = new Set<string>();
  for (const { id, workingDirectory = '.', artifactPatterns } of schemes) {
    if (ids.has(id)) throw new Error(`打包方案 id 重复：${id}`);
    ids.add(id);
    resolveInsideWorkspace(root, workingDirectory, '工作目录');
    for (const pattern of artifactPatterns) resolveInsideWorkspace(root, literalPrefix(pattern), '产物规则');
  }
  return schemes;
}
