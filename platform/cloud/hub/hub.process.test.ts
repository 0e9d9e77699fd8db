import { execFileSync } from 'node:child_process';
import { buffer } from 'node:stream/consumers';
import { promisify } from 'node:util';
import { afterAll, afterEach, beforeAll, describe, expect, it } from 'vitest';
import yauzl from 'yauzl';
import { type Json, jsonOf } from '../testing/cloud-user.ts';
import { INVALID_PACKAGES, publication, SAMPLE, SOUND_PACKAGES } from '../testing/invalid-packages.ts';
import { fetchChecked } from '../testing/package-rules.ts';
import { RunningCloud } from '../testing/running-cloud.ts';

let cloud: RunningCloud;
let apiKey: string;
beforeAll(async () => {
  cloud = await RunningCloud.start();
  ({ apiKey } = await cloud.control<Json>('GET', 'hub-key'));
});
afterEach(() => cloud.control('DELETE', 'hub'));
afterAll(() => cloud.stop());

const ask = (path: string, key = apiKey) =>
  fetch(`${cloud.origin}/api/velmor/v1${path}`, { headers: { 'X-API-Key': key } });
const itemsOf = async (path: string): Promise<Json[]> => (await jsonOf(ask(path))).items;
const slugsOf = async (path: string) => (await itemsOf(path)).map(({ slug }) => slug).join();

describe('the catalogue', () => {
  it('holds the five skills that a digital employee needs', async () => {
    const items = await itemsOf('/skills?group=digital-employee&source=velmor&limit=100');
    expect(
      items.map(({ slug, name, latestVersion, group }) => [slug, name, latestVersion, group.key].join(' ')),
    ).toEqual([
      'bug-analysis 问题分析 1.1.0 digital-employee',
      'test-strategy 测试策略 1.1.0 digital-employee',
      'code-delivery 代码交付 1.1.0 digital-employee',
      'mr-description 合并请求说明 1.2.0 digital-employee',
      'software-task 研发任务处理 1.0.0 digital-employee',
    ]);
  });

  it.each([
    ['/skills?group=ungrouped', 'meeting-notes'],
    ['/skills?q=周报', 'weekly-report'],
    ['/skills?q=BUG&label=development', 'bug-analysis'],
    ['/skills?label=report&label=development', ''],
    ['/skills?source=other', ''],
    ['/mcps?limit=50', 'clock,feishu-lark-cli'],
    ['/agents?q=小组', 'writing-team,report-team'],
  ])('%s finds "%s"', async (path, slugs) => {
    expect(await slugsOf(path)).toBe(slugs);
  });

  it('describes each kind as its page reads it', async () => {
    expect(await jsonOf(ask('/skills/weekly-report'))).toEqual({
      slug: 'weekly-report',
      name: '周报',
      description: expect.stringContaining('提交记录'),
      group: { key: 'writing', name: '写作' },
      labels: [{ key: 'report', name: '汇报' }],
      latestVersion: '1.1.0',
      updatedAt: '2026-02-02T08:00:00Z',
    });
    expect((await itemsOf('/skills/weekly-report/versions')).map(({ version }) => version)).toEqual(['1.1.0', '1.0.0']);
    expect((await jsonOf(ask('/skills/weekly-report/versions/latest'))).version).toBe('1.1.0');
    expect((await itemsOf('/mcps'))[0]).toMatchObject({ profile: 'zarn-v1', quickPrompts: expect.any(Array) });
    expect((await itemsOf('/agents')).map(({ agentMode }) => agentMode)).toEqual(['single', 'team', 'team']);
    expect(await itemsOf('/labels')).toContainEqual({ key: 'report', name: '汇报', sortOrder: 2 });
    expect((await jsonOf(fetch(`${cloud.origin}/v1/mcp/marketplace`))).data).toEqual(await itemsOf('/mcps'));
  });

  it.each(['/skills', '/groups'])('returns all pages of %s', async (path) => {
    const walked: Json[] = [];
    for (let cursor = ''; cursor !== null; ) {
      const page = await jsonOf(ask(`${path}?limit=2&cursor=${cursor}`));
      expect(page.items.length).toBeLessThanOrEqual(2);
      walked.push(...page.items);
      cursor = page.nextCursor;
    }
    expect(walked).toEqual(await itemsOf(path));
  });

  it('refuses a wrong key, and explains what is missing in a message for the user', async () => {
    for (const key of ['', 'wrong']) {
      const refused = await ask('/skills', key);
      expect([refused.status, await refused.json()]).toEqual([401, { error: { code: 'unauthorized' } }]);
    }
    for (const path of ['/skills/clock', '/mcps/clock/versions/9.0.0', '/skills/..%2F..%2Fsite/download']) {
      const missing = await ask(path);
      expect([missing.status, await missing.json()]).toEqual([404, { error: { code: '市场中没有这一项或这个版本' } }]);
    }
  });
});

describe('the packages', () => {
  it.each(['skill', 'mcp', 'agent'])('every version of every published %s passes', async (kind) => {
    expect.hasAssertions();
    for (const { slug, name, description } of await itemsOf(`/${kind}s`)) {
      expect(name + description).toMatch(/\p{Script=Han}/u);
      for (const { version } of await itemsOf(`/${kind}s/${slug}/versions`))
        await fetchChecked(ask, kind, slug, version);
    }
  });

  it('a common zip library reads the same files', async () => {
    const archive = Buffer.from(await (await ask('/skills/weekly-report/download?version=1.1.0')).arrayBuffer());
    const zip = await promisify<Buffer, yauzl.ZipFile>(yauzl.fromBuffer)(archive);
    const entries: yauzl.Entry[] = [];
    await new Promise((resolve) => zip.on('entry', (entry) => entries.push(entry)).on('end', resolve));
    const files = new Map<string, Buffer>();
    for (const entry of entries)
      files.set(entry.fileName, await buffer(await promisify(zip.openReadStream).call(zip, entry)));
    expect(files).toEqual(await fetchChecked(ask, 'skill', 'weekly-report', '1.1.0'));
  });

  it.each(SOUND_PACKAGES)('a sound %s of a test passes', async (kind, download) => {
    await cloud.control('POST', 'hub', publication(kind, download));
    expect((await fetchChecked(ask, kind, SAMPLE.slug, SAMPLE.version)).size).toBeGreaterThan(0);
  });

  it.each(INVALID_PACKAGES)('$kind with $fault fails for that reason', async ({ kind, download, reason }) => {
    expect(await slugsOf(`/${kind}s`)).not.toContain(SAMPLE.slug);
    await cloud.control('POST', 'hub', publication(kind, download));
    await expect(fetchChecked(ask, kind, SAMPLE.slug, SAMPLE.version)).rejects.toThrow(new Error(reason));
  });
});

describe('the MCP servers', () => {
  const request = (id: number, method: string, params?: object) => ({ jsonrpc: '2.0', id, method, params });
  const OPENING = request(1, 'initialize', { protocolVersion: '2025-06-18' });
  const OPENED = { id: 1, result: { protocolVersion: '2025-06-18', capabilities: { tools: {} } } };
  const NOTICE = { jsonrpc: '2.0', method: 'notifications/initialized' };

  function talkTo(nodeArguments: string[], call: object): Json[] {
    const messages = [OPENING, NOTICE, request(2, 'tools/list'), request(3, 'tools/call', call)];
    const input = messages.map((message) => `${JSON.stringify(message)}\n`).join('');
    const output = execFileSync(process.execPath, nodeArguments, { input, encoding: 'utf8', timeout: 100_000 });
    return output
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line));
  }
  const answers = (name: string, text: unknown) => [
    OPENED,
    { result: { tools: [{ name }] } },
    { result: { content: [{ text }] } },
  ];

  it('the clock tells the time', async () => {
    const { command } = (await jsonOf(ask('/mcps/clock/download'))).mcp.clock;
    expect(talkTo(command.slice(1), { name: 'now' })).toMatchObject(answers('now', expect.stringMatching(/\d\d:\d\d/)));
  });

  it('the one that a team carries counts words', async () => {
    const files = await fetchChecked(ask, 'agent', 'report-team', '1.0.0');
    const [, script] = JSON.parse(String(files.get('mcps/word-count.json'))).mcp['word-count'].command;
    const source = String(files.get(script.replace('{agentDir}/', '')));
    const call = { name: 'count_words', arguments: { text: '共有two words。' } };
    expect(talkTo(['--input-type=module', '-e', source], call)).toMatchObject(answers('count_words', '4'));
  });

  it('"pellum" opens and has no tools', async () => {
    const post = (message: object) =>
      fetch(`${cloud.origin}/api/v1/mcp`, { method: 'POST', body: JSON.stringify(message) });
    expect(await jsonOf(post(OPENING))).toMatchObject(OPENED);
    expect((await post(NOTICE)).status).toBe(202);
    expect(await jsonOf(post(request(0, 'tools/list')))).toEqual({ jsonrpc: '2.0', id: 0, result: { tools: [] } });
    expect((await jsonOf(post(request(3, 'prompts/list')))).error.code).toBe(-32601);
    expect((await fetch(`${cloud.origin}/api/v1/mcp`)).status).toBe(405);
  });
});
