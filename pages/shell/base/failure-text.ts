import { NO_MORE_TABS } from '@velmor/shared/actions/browser-tab';
import { SHARING_STOP_NOT_STORED } from '@velmor/shared/actions/halden';
import { i18n } from './translation.ts';

/** What Node.js and SQLite say, often at the end of a longer message. */
const CAUSES = [
  [/ENOSPC: |EDQUOT: |database or disk is full/, 'common.diskFull'],
  [/database is locked/, 'common.dataInUse'],
  [/database disk image is malformed/, 'common.dataDamaged'],
] as const;

/** What the host says, in Chinese only, about a remote MCP server that the user adds. */
const MCP_FAULTS = [
  [/: MCP 名称不合法/, 'halden.mcp.faults.name'],
  [/: "url" 必须以/, 'halden.mcp.faults.url'],
  [/: 远程 MCP 必须使用 HTTPS/, 'halden.mcp.faults.https'],
  [/: MCP 请求头 (.+) 不能写入明文凭证/, 'halden.mcp.faults.credential'],
  [/: MCP (headers|environment) 必须/, 'halden.mcp.faults.texts'],
] as const;

/** The system names the file, except when it refuses to start a program. */
const NO_ACCESS = /(?:EACCES|EPERM): [^']*'([^']+)'/;

/** The text for a failure whose own message is the system's: English, and naming no way out. */
export function knownCause(message: string): string | undefined {
  if (message === NO_MORE_TABS) return i18n.t('halden.browser.tooManyTabs');
  if (message === SHARING_STOP_NOT_STORED) return i18n.t('halden.shareWorkspace.stopNotStored');
  const path = NO_ACCESS.exec(message)?.[1];
  if (path) return i18n.t('common.noAccess', { path });
  for (const [pattern, key] of MCP_FAULTS) {
    const found = pattern.exec(message);
    if (found) return i18n.t(key, { name: found[1] ?? '' });
  }
  const cause = CAUSES.find(([pattern]) => pattern.test(message));
  return cause && i18n.t(cause[1]);
}

/** The text of a failure for the user. */
export function failureText(message: string): string {
  return knownCause(message) ?? message;
}
