/*
 * Offers calls for the hub's skills, agents, groups, labels and native resources. A call builds
 * its path and parameters and passes them to `listPage` for lists or `record` for single objects,
 * while downloads check their bytes themselves. All requests meet in `ostrelRequest` and the one
 * transport behind it. `answering` wraps these steps and turns an exception into a failed result,
 * so callers look at the code and the message instead of catching.
 */
import type {
  AgentTeamVersion,
  HubAgentFilter,
  HubAgentItem,
  HubDictionaryItem,
  HubPaging,
  HubSkill,
  HubSkillFilter,
  HubSkillVersion,
  HubSource,
  OstrelResult,
  SkillVersionManifest,
} from '@velmor/shared/hub';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { route } from '../../agent-server/service/server-request.ts';
import { firstText, trimmedText } from '../../core/base/json-texts.ts';
import type { Installation } from '../../core/base/resource-folders.ts';
import { success } from '../../core/channel/action-results.ts';
import {
  checkNativeDownload,
  checkSkillDownload,
  expectedDownload,
  type HubDownload,
  NATIVE_LIMIT_BYTES,
  type NativeKind,
} from './hub-downloads.ts';
import { ostrelError } from './hub-errors.ts';
import { HubTransport, type OstrelRequest, type OstrelResponse } from './hub-transport.ts';

const SKILLS_PER_PAGE = 24;
const AGENTS_PER_PAGE = 50;
/**
 * For lists that are usually wanted whole: groups, labels and the versions of native resources.
 */
const LONG_PAGE = 100;
const MAX_LABELS = 5;
const DISPLAY_NAME_TIMEOUT_MS = 2000;

/**
 * Taken from the object itself, so a method added there is part of the type at once.
 */
export type AgentMarketClient = OstrelClient['agentMarketClient'];

/** The host's client of the hub. Only `ostrelRequest` throws; every other call answers an `OstrelResult`. */
export class OstrelClient {
  /** The calls that installing an agent team needs. */
  readonly agentMarketClient = {
    listAgents: this.listAgents.bind(this),
    agentDisplayName: this.agentDisplayName.bind(this),
    nativeVersions: this.nativeVersions.bind(this),
    nativeManifest: this.nativeManifest.bind(this),
    nativeDownload: this.nativeDownload.bind(this),
    skillManifest: this.getOstrelSkillManifest.bind(this),
    skillVersions: this.listOstrelSkillVersions.bind(this),
    skillDownload: this.downloadOstrelSkill.bind(this),
  };

  /**
   * Set in the constructor's body, after the binds above have run. They fix `this` without reading
   * this field, so the order does no harm.
   */
  private readonly transport: HubTransport;

  /**
   * @param wait The pause between two attempts.
   * @param silenceMs How long to wait for the next part of an answer.
   */
  constructor(
    installation: Installation,
    env = process.env,
    wait?: (ms: number) => Promise<unknown>,
    silenceMs?: number,
  ) {
    this.transport = new HubTransport(installation, env, wait, silenceMs);
  }

  /**
   * Returns body and headers of a 2xx answer. `ostrelError` turns an exception of this method into a message for the
   * user.
   */
  ostrelRequest(request: OstrelRequest & { responseType: 'bytes' }): Promise<OstrelResponse<Buffer>>;
  /**
   * Must stay below the overload for bytes. TypeScript takes the first one that fits, and this one
   * fits such a request too, but would give its data as unknown.
   */
  ostrelRequest(request: OstrelRequest): Promise<OstrelResponse<unknown>>;
  ostrelRequest(request: OstrelRequest): Promise<OstrelResponse<unknown>> {
    return this.transport.request(request);
  }

  /** One page of any list of the hub. Its items are passed on unchecked. */
  listPage<Item>(request: OstrelRequest): Promise<OstrelResult<Item[]>> {
    return answering(async () => {
      const { items, nextCursor } = fieldsOf((await this.ostrelRequest(request)).data);
      // An answer without a list becomes an empty page, not an error. Entries that are not objects
      // are dropped, so `[{ slug: 'a' }, null]` gives one item and a page can be shorter than its
      // limit.
      const records = Array.isArray(items) ? (items.filter(isRecord) as Item[]) : [];
      // An empty cursor becomes null, so callers have one sign for the last page.
      return { ...success(records), nextCursor: firstText(nextCursor) || null };
    });
  }

  async listOstrelSkills(filter: HubSkillFilter = {}): Promise<OstrelResult<HubSkill[]>> {
    const { q, keyword, group, labels, limit, page_size, cursor, source } = filter;
    // Repeated labels are removed before they are counted: x, y, x, x, x, x are two.
    const label = distinctLabels(labels ?? []);
    // Answered without a request to the hub.
    if (!label) return ostrelError(new Error(`最多选择 ${MAX_LABELS} 个技能标签`));
    // `keyword` and `page_size` count only where `q` and `limit` are missing. With `??`, an empty
    // `q` still goes before `keyword`.
    const params = { q: q ?? keyword, group, label, limit: limit ?? page_size ?? SKILLS_PER_PAGE, cursor };
    return this.listPage({ url: '/skills', params, source });
  }

  /**
   * An omitted source and one of null are passed on as they are, because they lead to different
   * queries.
   */
  getOstrelSkill(slug: string, { source }: HubSource = {}): Promise<OstrelResult<HubSkill>> {
    return this.record({ url: route`/skills/${slug}`, source });
  }

  listOstrelSkillVersions(slug: string, paging: HubPaging = {}): Promise<OstrelResult<HubSkillVersion[]>> {
    const { limit = SKILLS_PER_PAGE, cursor, source } = paging;
    return this.listPage({ url: route`/skills/${slug}/versions`, params: { limit, cursor }, source });
  }

  getOstrelSkillManifest(
    slug: string,
    version = 'latest',
    { source }: HubSource = {},
  ): Promise<OstrelResult<SkillVersionManifest>> {
    return this.record({ url: route`/skills/${slug}/versions/${version}`, source });
  }

  downloadOstrelSkill(slug: string, version: string, { source }: HubSource = {}): Promise<OstrelResult<HubDownload>> {
    return answering(async () => {
      const url = route`/skills/${slug}/download`;
      const response = await this.ostrelRequest({ url, params: { version }, source, responseType: 'bytes' });
      // The check runs before the result exists. If it throws, the caller gets a failed result and
      // no bytes.
      return success({ bytes: response.data, checksum: checkSkillDownload(response), version });
    });
  }

  listOstrelGroups({ source, ...params }: HubPaging = {}): Promise<OstrelResult<HubDictionaryItem[]>> {
    // The limit is set after the spread, so that one given as undefined does not override the
    // default. `source` is taken out first because it travels beside the parameters.
    return this.listPage({ url: '/groups', params: { ...params, limit: params.limit ?? LONG_PAGE }, source });
  }

  listOstrelLabels({ source, ...params }: HubPaging = {}): Promise<OstrelResult<HubDictionaryItem[]>> {
    return this.listPage({ url: '/labels', params: { ...params, limit: params.limit ?? LONG_PAGE }, source });
  }

  /**
   * Private, yet callers reach it through `agentMarketClient`, as they do the other private calls
   * for agents and native resources.
   */
  private listAgents(filter: HubAgentFilter = {}): Promise<OstrelResult<HubAgentItem[]>> {
    const { q, cursor, limit = AGENTS_PER_PAGE, source } = filter;
    return this.listPage({
      url: '/agents',
      params: { q, cursor, limit },
      source,
      maxContentLength: NATIVE_LIMIT_BYTES,
    });
  }

  /** A prompt waits for this name, so the hub gets one short try. */
  private async agentDisplayName(slug: string, source?: string | null): Promise<string | undefined> {
    const { data } = await this.record<HubAgentItem>({
      url: route`/agents/${slug}`,
      source,
      maxContentLength: NATIVE_LIMIT_BYTES,
      timeout: DISPLAY_NAME_TIMEOUT_MS,
      retry: false,
    });
    // The slug must match, so that an answer about another agent does not lend its name. A failed
    // request, a foreign slug and a blank name all end as undefined.
    return (data?.slug === slug && trimmedText(data.name)) || undefined;
  }

  private nativeVersions(
    kind: NativeKind,
    slug: string,
    { cursor, limit = LONG_PAGE, source }: HubPaging = {},
  ): Promise<OstrelResult<{ version: string }[]>> {
    // The plural is formed in the path: the kind "mcp" leads to "/mcps/a/versions".
    const url = route`/${kind}s/${slug}/versions`;
    return this.listPage({ url, params: { cursor, limit }, source, maxContentLength: NATIVE_LIMIT_BYTES });
  }

  private nativeManifest(
    kind: NativeKind,
    slug: string,
    version: string,
    { source }: HubSource = {},
  ): Promise<OstrelResult<AgentTeamVersion>> {
    const url = route`/${kind}s/${slug}/versions/${version}`;
    return this.record({ url, source, maxContentLength: NATIVE_LIMIT_BYTES });
  }

  private nativeDownload(
    kind: NativeKind,
    slug: string,
    record: AgentTeamVersion,
    { source }: HubSource = {},
  ): Promise<OstrelResult<HubDownload>> {
    return answering(async () => {
      // Comes before the request, which takes its accepted type and size limit from here. A record
      // that is refused at this point costs no download.
      const expected = expectedDownload(kind, record);
      const response = await this.ostrelRequest({
        url: route`/${kind}s/${slug}/download`,
        params: { version: record.version },
        source,
        responseType: 'bytes',
        accept: expected.accept,
        maxContentLength: expected.limitBytes,
      });
      checkNativeDownload(kind, response, expected);
      // The digest is the one expected from the version record, not one read from the answer's
      // headers.
      return success({ bytes: response.data, checksum: expected.sha256, version: record.version });
    });
  }

  /** The data is null when the answer holds no JSON object. Its fields are passed on unchecked. */
  private record<Data>(request: OstrelRequest): Promise<OstrelResult<Data>> {
    return answering(async () => {
      const { data } = await this.ostrelRequest(request);
      // An answer with a list or plain text still counts as success, so callers must check the
      // data for null as well as the code.
      return success(isRecord(data) ? (data as Data) : null);
    });
  }
}

function answering<Data>(call: () => Promise<OstrelResult<Data>>): Promise<OstrelResult<Data>> {
  // The calls passed in are async functions, so an exception from a check arrives here as a
  // rejection, like a failed request.
  return call().catch(ostrelError);
}

/** Null when the hub would refuse them. */
function distinctLabels(labels: unknown): string[] | null {
  // The labels are tested at run time despite their declared type. A single string instead of a
  // list gives null too, and so the message about too many labels.
  if (!Array.isArray(labels) || labels.some((label) => typeof label !== 'string')) return null;
  const distinct = [...new Set<string>(labels)];
  return distinct.length <= MAX_LABELS ? distinct : null;
}
