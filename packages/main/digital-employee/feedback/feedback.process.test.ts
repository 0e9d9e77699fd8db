import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { NEEDS_CONSENT } from '@velmor/shared/digital-employee/project-config';
import type { WorkItemDetail } from '@velmor/shared/digital-employee/work-item';
import { expect, it, onTestFinished, vi } from 'vitest';
import { hostLogger } from '../../core/base/host-logger.ts';
import { testFolder } from '../../core/testing/test-folder.ts';
import { AllowedConnections } from '../project/allowed-connections.ts';
import { AnsweringMcpServer } from '../testing/answering-mcp-server.ts';
import { emptyStore } from '../testing/empty-store.ts';
import { FeedbackLogs } from './feedback-logs.ts';
import { FeedbackSync } from './feedback-sync.ts';
import { downloadLog } from './log-download.ts';

function projectWith(feedback: object): string {
  const project = testFolder(['.velmor/digital-employee.json']);
  configure(project, feedback);
  return project;
}

function configure(project: string, feedback: object): void {
  const config = { version: 1, integrations: { feedback } };
  writeFileSync(join(project, '.velmor/digital-employee.json'), JSON.stringify(config));
}

function feedbackSync() {
  const { store } = emptyStore();
  const allowedConnections = new AllowedConnections({
    file: join(testFolder(), 'allowed.json'),
    log: hostLogger,
    hasFullAccess: () => false,
  });
  return { store, sync: new FeedbackSync({ getWorkItemStore: () => store, allowedConnections, log: hostLogger }) };
}

type Answer = (response: ServerResponse, request: IncomingMessage) => void;

/** A server for logs, whose answer the test may change, and its address. */
async function logServer(answer: Answer) {
  const server = createServer((request, response) => {
    logs.requests.push(request.url ?? '');
    logs.answer(response, request);
  });
  const logs = { url: '', requests: [] as string[], answer };
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  logs.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return logs;
}

const named =
  (name: string, content = name): Answer =>
  (response) =>
    response.writeHead(200, { 'Content-Disposition': `attachment; filename="${name}"` }).end(content);

it('turns each entry of the source into one bug, also when two requests run at once', async () => {
  const first = {
    items: [
      { id: 4, content: '启动上报' },
      { id: 5, content: '闪退' },
    ],
    nextAfterId: 5,
    hasMore: true,
  };
  const server = new AnsweringMcpServer({ list: [first] });
  const project = projectWith({ connection: server.connection, listTool: 'list' });
  const { store, sync } = feedbackSync();
  const { reason: allowed } = await sync.syncFeedbackItems('ws', project).catch((refusal) => refusal);

  const both = await Promise.all([
    sync.syncFeedbackItems('ws', project, allowed),
    sync.syncFeedbackItems('ws', project, allowed),
  ]);
  const shared = { workspaceId: 'ws', fetchedCount: 2, nextAfterId: 5, hasMore: true };
  expect(both.toSorted((a, b) => b.createdCount - a.createdCount)).toEqual([
    { ...shared, createdCount: 1, updatedCount: 0 },
    { ...shared, createdCount: 0, updatedCount: 1 },
  ]);
  const input = { afterId: 0, limit: 20, feedbackType: 1, latest: true };
  expect(server.calls()[0]).toEqual({ tool: 'list', input, folder: project });
  const [bug] = store.list('ws');
  expect(bug).toMatchObject({ sourceKey: 'FEEDBACK-5', title: '闪退', type: 'bug', sourceType: 'feedback' });

  server.answer({ list: [{ items: [{ id: 5 }], nextAfterId: 6, hasMore: false }] });
  await expect(sync.syncFeedbackItems('ws', project)).rejects.toThrow('MCP 反馈编号或游标不合法');
  expect(store.feedbackSync.getFeedbackSyncConfig('ws')).toMatchObject({ afterId: 5, hasMore: true });
  expect(server.calls()[0]?.input).toMatchObject({ afterId: 5, latest: false });

  const other = projectWith({ connection: server.connection, listTool: 'other' });
  await expect(sync.syncFeedbackItems('ws', other)).rejects.toThrow('当前工作区已绑定其他反馈来源');
  await expect(sync.syncFeedbackItems('ws', testFolder())).rejects.toThrow('当前项目未配置反馈同步插件');
});

it('runs the program of a project only after the user has seen it, and again after a change', async () => {
  const server = new AnsweringMcpServer({ list: [{ items: [], nextAfterId: 0, hasMore: false }] });
  const configured = (TOKEN: string) => ({
    sourceId: 'app',
    connection: { ...server.connection, environment: { TOKEN } },
    listTool: 'list',
  });
  const project = projectWith(configured('{env:HOME}'));
  const { sync } = feedbackSync();
  const asked = (token: string) => ({
    code: NEEDS_CONSENT,
    message: expect.stringMatching(new RegExp(`answering-mcp-server.*\\n\\(TOKEN=${token}\\)$`)),
  });
  const refusal = await sync.syncFeedbackItems('ws', project).catch((error) => error);
  expect(refusal).toMatchObject(asked('{env:HOME}'));
  await expect(
    sync.syncFeedbackItems('ws', project, { key: 'projectPrograms', values: { programs: 'another' } }),
  ).rejects.toMatchObject(asked('{env:HOME}'));
  expect(server.calls()).toEqual([]);

  await sync.syncFeedbackItems('ws', project, refusal.reason);
  await sync.syncFeedbackItems('ws', project);
  expect(server.calls()).toHaveLength(2);
  configure(project, configured('{env:HOME} --force'));
  await expect(sync.syncFeedbackItems('ws', project, refusal.reason)).rejects.toMatchObject(
    asked('{env:HOME} --force'),
  );
  expect(server.calls()).toHaveLength(2);
});

it('downloads a log once, and keeps it for other items and for the next start', async () => {
  const server = await logServer(named('app.log'));
  vi.stubEnv('FEEDBACK_LOG_BASE_URL', `${server.url}/logs`);
  const { store } = emptyStore();
  const cacheRoot = testFolder();
  const openLogs = () => new FeedbackLogs({ getWorkItemStore: () => store, cacheRoot });
  const create = (sourceKey: string, detail: WorkItemDetail) =>
    store.create({
      workspaceId: 'ws',
      workspacePathSnapshot: testFolder(),
      type: 'bug',
      sourceKey,
      title: 'T',
      detail,
    });
  const eventsOf = (id: string) => store.listEvents(id).map(({ eventType }) => eventType);
  const item = create('1', { fileKey: ' a/b ' });

  const logs = openLogs();
  expect(await logs.fetchFeedbackLog(create('0', {}))).toBeNull();
  const both = await Promise.all([logs.fetchFeedbackLog(item), logs.fetchFeedbackLog(create('2', item.detail))]);
  // Either of them may be the one that downloads.
  const [log, joined] = both.toSorted((a, b) => Number(a?.cacheHit) - Number(b?.cacheHit));
  expect([log?.cacheHit, joined?.cacheHit, server.requests]).toEqual([false, true, ['/logs/a%2Fb']]);
  expect(readFileSync(log?.entry.filePath ?? '', 'utf8')).toBe('app.log');
  expect(store.findById(item.id)?.detail).toMatchObject({
    feedbackLogFileKey: 'a/b',
    feedbackLogPath: log?.entry.filePath,
    feedbackLogSize: 7,
  });

  expect(await openLogs().fetchFeedbackLog(item)).toMatchObject({ cacheHit: true });
  expect(server.requests).toHaveLength(1);
  expect(eventsOf(log?.item.id ?? '')).toEqual(['work_item.created', 'feedback_log.downloaded']);
  expect(eventsOf(joined?.item.id ?? '')).toContain('feedback_log.cache_attached');

  // A record that names a file elsewhere does not count.
  const record = join(dirname(log?.entry.filePath ?? ''), 'cache.json');
  writeFileSync(record, JSON.stringify({ ...log?.entry, filePath: '/etc/passwd' }));
  server.answer = (response) => response.writeHead(404).end();
  await expect(logs.fetchFeedbackLog(item)).rejects.toThrow('反馈日志下载失败：下载接口返回 HTTP 404');
  expect(eventsOf(item.id).at(-1)).toBe('feedback_log.download_failed');
});

it('asks the project’s log tool for the address, and accepts only safe ones', async () => {
  const files = await logServer(named('..'));
  const answers = ['', 'http://example.com/a', 'https://user:secret@example.com/a', 'file:///etc/passwd', files.url];
  const server = new AnsweringMcpServer({ log: [{}, ...answers.map((url) => ({ url }))] });
  const project = projectWith({ connection: server.connection, listTool: 'list', logTool: 'log' });
  const { store } = emptyStore();
  const cacheRoot = testFolder();
  const logs = new FeedbackLogs({ getWorkItemStore: () => store, cacheRoot });
  const bug = { type: 'bug', sourceKey: 'FEEDBACK-1', title: 'T', detail: { fileKey: 'key' } };
  const item = store.create({ workspaceId: 'ws', workspacePathSnapshot: project, ...bug });

  await expect(logs.fetchFeedbackLog(item)).rejects.toThrow('反馈日志下载失败：日志 MCP 必须返回 url');
  for (const _ of answers.slice(1)) {
    const failure = await logs.fetchFeedbackLog(item).catch(String);
    expect(failure).toBe('Error: 反馈日志下载失败：日志 MCP 返回的下载地址不合法');
  }
  const log = await logs.fetchFeedbackLog(item);
  expect(log?.entry.filePath).toMatch(/[0-9a-f]{64}\/[0-9a-f]{64}\/feedback-log\.zip$/);
  expect(log?.entry.filePath.startsWith(cacheRoot)).toBe(true);
  expect(server.calls().at(-1)).toEqual({
    tool: 'log',
    input: { fileKey: 'key', sourceKey: 'FEEDBACK-1' },
    folder: project,
  });
});

it.each<[string, Answer, string, limitMs?: number]>([
  [
    'ends too early',
    (response) => response.writeHead(200, { 'Content-Length': 9 }).write('a', () => response.destroy()),
    '无法连接日志下载服务',
  ],
  [
    'declares too much',
    (response) => response.writeHead(200, { 'Content-Length': 600e6 }).write('a'),
    '日志文件超过 500 MB 限制',
  ],
  [
    'never ends',
    (response) => void setInterval(() => response.write('a'.repeat(60)), 5).unref(),
    '日志文件超过 500 MB 限制',
  ],
  ['says nothing', () => {}, '日志下载服务 在 120 秒内没有完成回应', 100],
])('leaves the earlier file alone when a download %s', async (_, answer, failure, limitMs = 100_000) => {
  const server = await logServer(named('feedback-log.bin', 'whole'));
  const folder = testFolder();
  const { filePath } = await downloadLog(server.url, folder);
  server.answer = answer;
  const limit = AbortSignal.timeout(limitMs);
  vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(limit);
  await expect(downloadLog(server.url, folder, 100)).rejects.toThrow(failure);
  expect(readFileSync(filePath, 'utf8')).toBe('whole');
  expect(readdirSync(folder)).toEqual(['feedback-log.bin']);
});
