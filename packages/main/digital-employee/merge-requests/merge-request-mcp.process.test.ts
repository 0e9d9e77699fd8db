import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { EmployeeContextSnapshot } from '@velmor/shared/digital-employee/employee-context';
import type { ProjectEmployeeConfig } from '@velmor/shared/digital-employee/project-config';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { expect, it } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { AnsweringMcpServer } from '../testing/answering-mcp-server.ts';
import { validateMcpMergeRequest } from './merge-request-mcp.ts';
import { MergeRequestProviders } from './merge-request-providers.ts';
import { repositoryWithOrigin } from './testing/repository-with-origin.ts';

const ITEM = {
  id: 'item',
  currentExecutionId: null,
  sourceKey: 'BUG-001',
  branchName: 'velmor/a',
  targetBranch: 'main',
  mrUrl: null,
  detail: {},
} as WorkItem;
const ANSWER = { id: 7, url: 'https://x.test/7', status: 'open', sourceBranch: 'velmor/a', targetBranch: 'main' };
const REQUEST = { id: '7', url: 'https://x.test/7', status: 'open', pipelineStatus: null, reviewStatus: null };

function providerFor(config: Partial<ProjectEmployeeConfig>, item = ITEM) {
  const contexts = { workItemEmployeeContext: () => ({ config }) as EmployeeContextSnapshot };
  return new MergeRequestProviders({ contexts }).mergeRequestProviderFor(item);
}

it('pushes with git, and leaves the merge request to the project’s tools', async () => {
  const { folder, git, commit } = repositoryWithOrigin('git.example.com');
  const sha = commit('a.txt', 'velmor/a');
  const review = { comments: ['Rename it'] };
  const server = new AnsweringMcpServer({ find: [null], create: [ANSWER], context: [review] });
  const mergeRequest = {
    connection: server.connection,
    findTool: 'find',
    createTool: 'create',
    contextTool: 'context',
  };
  const provider = providerFor({ mrProvider: 'mcp', integrations: { mergeRequest } });
  const item = { ...ITEM, worktreePath: folder, latestCommitSha: sha };

  expect(await provider.findByWorkItem(item)).toBeNull();
  expect(await provider.create(item, 'Title', 'Text')).toEqual(REQUEST);
  expect(git('ls-remote', 'origin', 'velmor/a')).toContain(sha);
  const known = { workItemId: 'item', executionId: 'item', sourceBranch: 'velmor/a', commit: sha };
  const created = { ...known, title: 'Title', description: 'Text', idempotencyKey: 'mr:item:legacy' };
  expect(server.calls().at(-1)).toMatchObject({ tool: 'create', input: created, folder });

  const bound = { ...item, mrId: '7', mrUrl: ANSWER.url };
  await provider.create(bound, 'After the merge', '');
  expect(server.calls().at(-1)?.input).toMatchObject({ idempotencyKey: 'mr:item:legacy:7' });

  await expect(provider.sync(bound)).rejects.toThrow('MR MCP 未找到当前已绑定 MR');
  expect(await provider.readContext?.(bound)).toEqual(review);
  await expect(provider.sync(ITEM)).rejects.toThrow('MR MCP 缺少任务 Worktree 或分支');
});

it('leaves the closed request of an earlier run alone, and finds the item’s own', async () => {
  const closed = { ...ANSWER, status: 'closed' };
  const { connection } = new AnsweringMcpServer({ find: [closed] });
  const mergeRequest = { connection, findTool: 'find', createTool: 'create' };
  const provider = providerFor({ mrProvider: 'mcp', integrations: { mergeRequest } });
  const first = { ...ITEM, worktreePath: testFolder() };
  const reopened: WorkItem = { ...first, detail: { executionBranchMode: 'reuse' } };
  expect(await provider.findByWorkItem(reopened)).toBeNull();
  for (const item of [first, { ...reopened, mrId: '7', mrUrl: ANSWER.url }]) {
    expect(await provider.findByWorkItem(item)).toEqual({ ...REQUEST, status: 'closed' });
  }
});

it('refuses without a provider, and goes on once the project names one', async () => {
  expect(() => providerFor({ mrProvider: 'mcp' })).toThrow('缺少 MR MCP 配置');
  const none = providerFor({ mrProvider: 'unconfigured' });
  expect(await none.findByWorkItem(ITEM)).toBeNull();
  await expect(none.create(ITEM, '', '')).rejects.toThrow('未配置 MR Provider');

  const project = testFolder(['.velmor/digital-employee.json']);
  const write = (config: string) => writeFileSync(join(project, '.velmor/digital-employee.json'), config);
  const waiting = () => providerFor({ mrProvider: 'unconfigured' }, { ...ITEM, workspacePathSnapshot: project });
  for (const config of ['{', '{"version":1,"mrProvider":"unconfigured"}']) {
    write(config);
    await expect(waiting().push(ITEM)).rejects.toThrow('未配置 MR Provider');
  }
  write('{"version":1,"mrProvider":"git-cli"}');
  await expect(waiting().push(ITEM)).rejects.toThrow('WorkItem 缺少 Worktree 路径');
});

it.each<[string, unknown]>([
  ['MCP MR 结果必须为对象或 null', []],
  ['MCP MR 缺少有效 id 或 url', { ...ANSWER, id: ' ' }],
  ['MCP MR URL 不合法', { ...ANSWER, url: 'javascript:alert(1)' }],
  ['MCP MR URL 不合法', { ...ANSWER, url: 'https://user:secret@x.test/7' }],
  ['MCP MR 分支与当前任务不一致', { ...ANSWER, sourceBranch: 'velmor/b' }],
  ['MCP MR 分支与当前任务不一致', { ...ANSWER, targetBranch: undefined }],
  ['MCP MR 状态不合法', { ...ANSWER, status: 'OPEN' }],
  ['MCP CI 状态不合法', { ...ANSWER, pipelineStatus: 'odd' }],
  ['MCP 审核状态不合法', { ...ANSWER, reviewStatus: 'odd' }],
])('refuses an answer: %s', (message, answer) => {
  expect(() => validateMcpMergeRequest(answer, ITEM)).toThrow(message);
});

it('follows the item’s own request into another branch', () => {
  const answer = { ...ANSWER, targetBranch: 'release' };
  const own = { ...ITEM, mrId: '7', mrUrl: ANSWER.url };
  expect(validateMcpMergeRequest(answer, own)).toEqual({ ...REQUEST, targetBranch: 'release' });
  expect(() => validateMcpMergeRequest(answer, { ...own, mrId: '6' })).toThrow('MCP MR 分支与当前任务不一致');
});

it('reads the state of reviews and pipelines', () => {
  const answer = { ...ANSWER, pipelineStatus: { status: 'SUCCESS' }, reviewStatus: 'approved' };
  const expected = { ...REQUEST, pipelineStatus: 'passed', reviewStatus: 'approved' };
  expect(validateMcpMergeRequest(answer, ITEM)).toEqual(expected);
});
