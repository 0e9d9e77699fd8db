/*
 * Refuses slugs, versions, records and payloads that do not fit a single-file agent or MCP
 * configuration. The record's check covers the profile, the format, the one file entry and the
 * dependencies, while the digest and payload checks need the downloaded bytes. The checks share no
 * state and report a mismatch by throwing.
 */
import type { AgentTeamVersion } from '@velmor/shared/hub';
import { fieldsOf } from '@velmor/shared/is-record';
import { isSha256, isWholeNumber, sha256 } from '../hub/digest.ts';
import { NATIVE_LIMIT_BYTES, type NativeKind } from '../hub/hub-downloads.ts';
import { validateMcpConfig } from '../mcp/mcp-entry-check.ts';
import { isResourceVersion, isSlug, PROFILE } from './package-rules.ts';

// Checks of the resources that the hub publishes as single files: agents and MCP configurations.

export const MAX_RESOURCES = 64;

export function checkSlug(slug: string): void {
  if (!isSlug(slug)) throw new Error(`专家资源标识不合法：${slug}`);
}

export function checkVersion(version: string): void {
  if (!isResourceVersion(version)) throw new Error(`专家资源版本不合法：${version}`);
}

export function checkNativeRecord(kind: NativeKind, { profile, format, files, dependencies }: AgentTeamVersion): void {
  const label = kind === 'agent' ? 'Agent' : 'MCP';
  if (profile !== PROFILE || !Array.isArray(files) || files.length !== 1 || !Array.isArray(dependencies)) {
    throw new Error(`${label} 版本清单不兼容`);
  }
  // Markdown is for agents alone; an MCP record passes with "json" and nothing else.
  if (format !== 'json' && !(kind === 'agent' && format === 'markdown')) throw new Error(`${label} 载荷格式不兼容`);
  const { path, size, sha256: digest } = fieldsOf(files[0]);
  if (typeof path !== 'string' || !isSha256(digest) || !isWholeNumber(size, 1, NATIVE_LIMIT_BYTES)) {
    throw new Error('原生资源文件清单无效');
  }
  // The limit itself is allowed: 64 dependencies pass and 65 do not.
  if (dependencies.length > MAX_RESOURCES || !dependencies.every(isDependency)) throw new Error('资源依赖清单无效');
}

/** Returns the digest. @param file The record's entry of the payload, where it has one. */
export function checkDigest(bytes: Buffer, checksum: string, file?: { size: number; sha256: string }): string {
  // The given digests are put in lower case first, so their spelling does not matter. The checksum
  // and the file entry, where there is one, must both fit the same bytes.
  const digest = sha256(bytes);
  if (
    digest !== checksum.toLowerCase() ||
    (file && (digest !== file.sha256.toLowerCase() || bytes.length !== file.size))
  ) {
    throw new Error('资源下载摘要或大小校验失败');
  }
  return digest;
}

/**
 * For the slug "notes", a payload with "notes" as the one key under "mcp" goes on to the general
 * entry check. A second key, another name or any dependency in the record is refused.
 */
export function checkMcpPayload(bytes: Buffer, { dependencies }: AgentTeamVersion, slug: string): void {
  const entries = fieldsOf(fieldsOf(JSON.parse(bytes.toString())).mcp);
  const names = Object.keys(entries);
  if (names.length !== 1 || names[0] !== slug || dependencies.length > 0)
    throw new Error('MCP 单文件配置与依赖清单不兼容');
  const validation = validateMcpConfig(slug, entries[slug]);
  if (!validation.valid) throw new Error(validation.error);
}

/**
 * A dependency without "required" is refused and not taken as optional.
 */
function isDependency(value: unknown): boolean {
  const { kind, required } = fieldsOf(value);
  return (kind === 'agent' || kind === 'skill' || kind === 'mcp') && typeof required === 'boolean';
}
