/*
 * Compares a downloaded file with what is known about it before the caller gets the bytes. A skill
 * ZIP is held against the checksum header that came with it. For an agent or an MCP server,
 * expectedDownload first turns the version record into a type, a size, a digest and a limit, and
 * checkNativeDownload then holds the answer against them. A mismatch throws.
 */
import type { AgentTeamVersion } from '@velmor/shared/hub';
import { fieldsOf } from '@velmor/shared/is-record';
import { isSha256, isWholeNumber, sha256 } from './digest.ts';
import type { OstrelResponse } from './hub-transport.ts';

export const NATIVE_LIMIT_BYTES = 1024 * 1024;
export const TEAM_ZIP_LIMIT_BYTES = 512 * 1024;

export type NativeKind = 'agent' | 'mcp';

export interface HubDownload {
  bytes: Buffer;
  checksum: string;
  version: string;
}

/** What the download of an agent or an MCP server must be, according to its version record. */
interface ExpectedDownload {
  accept: string;
  limitBytes: number;
  size: number;
  sha256: string;
}

/** Returns the checksum as the hub wrote it. */
export function checkSkillDownload(response: OstrelResponse<Buffer>): string {
  const checksum = response.headers['x-checksum-sha256'];
  if (!hasType(response, 'application/zip')) throw new Error('技能下载响应不是 ZIP 文件');
  // A missing header gives undefined, which equals no digest, so it fails in the same way as a
  // wrong one.
  if (checksum?.toLowerCase() !== sha256(response.data)) throw new Error('技能 ZIP 摘要缺失或校验失败');
  if (!hasAnnouncedLength(response)) throw new Error('技能 ZIP 长度校验失败');
  return checksum;
}

export function expectedDownload(kind: NativeKind, record: AgentTeamVersion): ExpectedDownload {
  const { version, format, files, archive } = record;
  const isZip = kind === 'agent' && format === 'zip';
  if (!version || (!isZip && (!Array.isArray(files) || files.length !== 1))) {
    throw new Error('原生资源清单必须且只能包含一个文件');
  }
  // Reached by an MCP record that has exactly one file but calls itself a ZIP.
  if (format === 'zip' && !isZip) throw new Error('只有 Agent 资源支持 ZIP');
  const { size, sha256: digest } = fieldsOf(isZip ? archive : files[0]);
  // The ZIP limit applies to the recorded size already, so a record that is too large fails
  // without a download.
  if (!isWholeNumber(size, 1, isZip ? TEAM_ZIP_LIMIT_BYTES : undefined) || !isSha256(digest)) {
    throw new Error('资源下载清单无效');
  }
  const file = { size, sha256: digest.toLowerCase() };
  if (isZip) return { ...file, accept: 'application/zip', limitBytes: TEAM_ZIP_LIMIT_BYTES };
  return {
    ...file,
    accept: format === 'markdown' ? 'text/markdown' : 'application/json',
    limitBytes: NATIVE_LIMIT_BYTES,
  };
}

export function checkNativeDownload(
  kind: NativeKind,
  response: OstrelResponse<Buffer>,
  expected: ExpectedDownload,
): void {
  const matches =
    hasType(response, expected.accept) &&
    response.data.length === expected.size &&
    sha256(response.data) === expected.sha256 &&
    response.headers['x-checksum-sha256']?.toLowerCase() === expected.sha256;
  if (!matches) throw new Error(`${kind === 'agent' ? 'Agent' : 'MCP'} 下载内容与版本清单不一致`);
  if (!hasAnnouncedLength(response)) throw new Error('资源下载长度不一致');
}

function hasType({ headers }: OstrelResponse<Buffer>, type: string): boolean {
  // The prefix is enough, so "application/json; charset=utf-8" passes for "application/json".
  return headers['content-type']?.toLowerCase().startsWith(type) ?? false;
}

function hasAnnouncedLength({ headers, data }: OstrelResponse<Buffer>): boolean {
  const announced = headers['content-length'];
  // The header may be absent, but when it is there it must equal the number of bytes received.
  return announced === undefined || Number(announced) === data.length;
}
