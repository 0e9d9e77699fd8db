/*
 * Connects the hub's MCP packages to the global configuration. An install checks the slug and
 * version, downloads the package against its version record, reduces it to one vetted entry and
 * only then writes it, so a failure at any stage leaves the configuration as it was. The stages
 * report problems by throwing, and mcpResult turns the message into the reply. The older-style
 * marketplace list is fetched straight from its origin, not through the hub client, and builds its
 * own reply.
 */
import type { StoredMcpEntry } from '@velmor/shared/actions/mcp';
import type { HubMcpItem } from '@velmor/shared/hub';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { INSTALLABLE_MCP_PROFILE, isFeishuCliEntry } from '@velmor/shared/mcp-entry';
import { route } from '../../../agent-server/service/server-request.ts';
import { messageOf } from '../../../core/base/error-message.ts';
import type { Logger } from '../../../core/base/host-logger.ts';
import type { ActionDispatcher } from '../../../core/channel/action-dispatcher.ts';
import { isWholeNumber, sha256 } from '../../hub/digest.ts';
import type { OstrelClient } from '../../hub/hub-client.ts';
import { NATIVE_LIMIT_BYTES } from '../../hub/hub-downloads.ts';
import { HubConnectionError, HubStatusError } from '../../hub/hub-errors.ts';
import { readMcpSection, upsertMcpEntry } from '../agent-config-file.ts';
import { validateMcpConfig } from '../mcp-entry-check.ts';
import { supportsMcpOAuth } from '../mcp-oauth-store.ts';
import { mcpResult, ok } from './mcp-results.ts';

interface MarketNeeds {
  configDir: string;
  hub: OstrelClient;
  marketplaceOrigin: string;
  log: Logger;
}

const PAGE_SIZE = 50;
/**
 * Two to 64 characters, beginning with a lower-case letter. Dots and slashes are excluded, so a
 * slug such as "../skills" never reaches a URL or the configuration.
 */
const SLUG = /^[a-z][a-z0-9-]{1,63}$/;
/**
 * The lookahead limits the whole text to 128 characters before the parts are matched.
 * "1.2.3-beta.1+5" passes, "1.2" does not.
 */
const VERSION = /^(?=.{1,128}$)\d+\.\d+\.\d+(-[0-9A-Za-z.-]+)?(\+[0-9A-Za-z.-]+)?$/;
const ENTRY_KEYS = ['type', 'url', 'command', 'enabled', 'oauth', 'headers', 'environment', 'timeout'];
const OAUTH_KEYS = ['clientId', 'scope'];
const NOT_AN_OBJECT = 'MCP 配置必须为 JSON 对象';

/** Lists the hub's MCP packages and installs one into the global configuration. */
export function registerMcpMarketActions(actions: ActionDispatcher, needs: MarketNeeds): void {
  const { configDir, hub, marketplaceOrigin, log } = needs;

  async function install(slug: string, version: string) {
    if (typeof slug !== 'string' || !SLUG.test(slug) || !VERSION.test(version)) {
      throw new Error('市场 MCP 标识或版本无效');
    }
    const entry = entryOfPackage(slug, await download(hub, slug, version).catch(throwInUsersWords));
    const cli = isFeishuCliEntry(slug, entry);
    // upsertMcpEntry would replace an entry of the same name, so this check protects what the user
    // has. No await lies between it and the write, so two installs of one slug within this process
    // cannot both get past it.
    if (Object.hasOwn(readMcpSection(configDir).mcp, slug)) {
      throw new Error('已存在同名 MCP，请先在已安装列表检查其配置');
    }
    // A Feishu CLI entry is stored switched off, whatever the package says about enabled.
    upsertMcpEntry(configDir, slug, cli ? { ...entry, enabled: false } : entry);
    return { oauth: supportsMcpOAuth(entry), cli };
  }

  actions.on('mcp:listMarket', ({ cursor }) =>
    hub.listPage<HubMcpItem>({
      url: '/mcps',
      params: { cursor, limit: PAGE_SIZE },
      maxContentLength: NATIVE_LIMIT_BYTES,
    }),
  );
  actions.on('mcp:installMarket', ({ slug, version }) =>
    mcpResult(log, 'mcp:installMarket', () => install(slug, version)),
  );

  actions.on('fetchMcpMarketplace', async () => {
    try {
      const response = await fetch(`${marketplaceOrigin}/v1/mcp/marketplace`);
      if (!response.ok) throw new Error(`HTTP ${response.status}`);
      const answer: unknown = await response.json();
      // The list may be the answer itself or its data field, and the first array wins: { data: [a,
      // b] } gives [a, b], while an answer with no array in either place gives an empty list.
      return ok([answer, fieldsOf(answer).data].find(Array.isArray) ?? [], '');
    } catch (error) {
      return { code: -1, data: [], msg: messageOf(error) };
    }
  });
}

/** The package's one file, checked against its version record. */
async function download(hub: OstrelClient, slug: string, version: string): Promise<Buffer> {
  const limit = { maxContentLength: NATIVE_LIMIT_BYTES };
  // The record is fetched before the file because it supplies the size and digest that the
  // download is compared with.
  const record = fieldsOf((await hub.ostrelRequest({ url: route`/mcps/${slug}/versions/${version}`, ...limit })).data);
  const { files, dependencies } = record;
  const compatible =
    record.version === version && record.profile === INSTALLABLE_MCP_PROFILE && record.format === 'json';
  // Exactly one file is accepted, since only files[0] is checked later. A record that lists no
  // dependencies passes, one that names any is refused.
  if (
    !compatible ||
    !Array.isArray(files) ||
    files.length !== 1 ||
    (Array.isArray(dependencies) && dependencies.length > 0)
  ) {
    throw new Error('此 MCP 版本与当前Velmor兼容的单文件 Zarn V1 格式不符');
  }

  const { data, headers } = await hub.ostrelRequest({
    url: route`/mcps/${slug}/download`,
    params: { version },
    responseType: 'bytes',
    accept: 'application/json',
    ...limit,
  });
  const file = fieldsOf(files[0]);
  const digest = sha256(data);
  const isJson = headers['content-type']?.toLowerCase().startsWith('application/json');
  // The digest of the received bytes must equal both the record's and the response header's, so a
  // disagreement between those two also fails. A missing content type is refused, while
  // "application/json; charset=utf-8" passes.
  if (!isJson || data.length !== file.size || digest !== file.sha256 || digest !== headers['x-checksum-sha256']) {
    throw new Error('MCP 下载内容与版本清单不一致');
  }
  return data;
}

function throwInUsersWords(cause: unknown): never {
  // Only hub failures get the general text, with the original kept as cause. Errors that download
  // raises itself already carry a message for the user and pass through unchanged.
  const requestFailed = cause instanceof HubStatusError || cause instanceof HubConnectionError;
  throw requestFailed ? new Error('无法下载 Ostrel MCP，请检查网络或版本是否仍已发布', { cause }) : cause;
}

/** A package is held to narrower rules than what users write themselves. */
function entryOfPackage(slug: string, bytes: Buffer): StoredMcpEntry {
  const { mcp } = fieldsOf(JSON.parse(bytes.toString()));
  if (!isRecord(mcp)) throw new Error(NOT_AN_OBJECT);
  // The package must hold one entry, named like the slug, because the entry is stored under the
  // slug.
  if (Object.keys(mcp).length !== 1 || !Object.hasOwn(mcp, slug)) throw new Error('MCP 配置标识与市场条目不一致');
  const entry = mcp[slug];
  if (!isRecord(entry)) throw new Error(NOT_AN_OBJECT);
  const fault = packageFault(entry);
  if (fault) throw new Error(fault);
  // The general check follows the package rules and catches what they leave open, such as a header
  // value written in clear.
  const check = validateMcpConfig(slug, entry);
  if (!check.valid) throw new Error(check.error);
  return entry;
}

function packageFault(entry: StoredMcpEntry): string | undefined {
  // The defaults stand in for absent fields during the checks and are not added to the entry. They
  // do not replace null, so "enabled": null is refused as not being a boolean.
  const { type, url, command, oauth = false, enabled = true, timeout = 1, headers = {} } = entry;
  if (type !== 'remote' && type !== 'local') return '市场 MCP 配置类型不兼容';
  if (type === 'remote' && !(isText(url) && url.startsWith('https://'))) return '远程市场 MCP 必须使用 HTTPS';
  if (type === 'local' && !(Array.isArray(command) && command.length > 0 && command.every(isText))) {
    return '本地 CLI MCP 必须提供命令数组';
  }
  if (Object.keys(entry).some((key) => !ENTRY_KEYS.includes(key))) return '市场 MCP 配置包含当前不支持的选项';
  if (type === 'remote' && oauth !== false && !isPublicOAuthClient(oauth)) return '市场 MCP 的 OAuth 配置不兼容';
  if (typeof enabled !== 'boolean' || !isWholeNumber(timeout, 1)) return '市场 MCP 的启用状态或超时配置无效';
  return isRecord(headers) ? undefined : '市场 MCP 的请求头配置无效';
}

/**
 * An empty object passes, as it has no key to object to. { clientId: "a" } passes too, but adding
 * clientSecret fails because that key is not in OAUTH_KEYS.
 */
function isPublicOAuthClient(oauth: unknown): boolean {
  return isRecord(oauth) && Object.entries(oauth).every(([key, value]) => OAUTH_KEYS.includes(key) && isText(value));
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}
