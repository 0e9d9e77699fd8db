import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { delimiter, join } from 'node:path';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { afterAll, afterEach, beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { RunningCloud } from '../../../../platform/cloud/testing/running-cloud.ts';
import { until } from '../../../../shared/testing/until.ts';
import { testFolder } from '../../core/testing/test-folder.ts';
import { GitMergeRequests } from './merge-request-git.ts';
import { RefusedError, UndeliverableError } from './merge-request-provider.ts';
import { repositoryWithOrigin } from './testing/repository-with-origin.ts';

const GH = join(import.meta.dirname, '../../../../platform/cloud/hosting/programs');
const TOKEN = 'glpat-secret-token';

let cloud: RunningCloud;
beforeAll(async () => {
  cloud = await RunningCloud.start();
  vi.stubEnv('PATH', `${GH}${delimiter}${process.env.PATH}`);
  vi.stubEnv('VELMOR_CLOUD_ORIGIN', cloud.origin);
});
afterEach(() => cloud.control('DELETE', 'fault'));
afterAll(() => cloud.stop());

function itemOf(worktreePath: string, more: Partial<WorkItem> = {}): WorkItem {
  return { worktreePath, branchName: 'velmor/a', targetBranch: 'main', mrUrl: null, detail: {}, ...more } as WorkItem;
}

/** A service that answers every request in this way, and its base address. */
async function serviceAnswering(answer: (response: ServerResponse, request: IncomingMessage) => void): Promise<string> {
  const server = createServer((request, response) => void request.resume().on('end', () => answer(response, request)));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

it.each([
  ['CNB', 'cnb.cool', 'https://cnb.cool/group/project/-/pulls/'],
  ['GitHub', 'github.com', '/merge-requests/'],
  ['GitLab', 'git.example.com', '/merge-requests/'],
])('pushes a branch and follows its merge request on %s', async (service, host, address) => {
  const { folder, bare, commit } = repositoryWithOrigin(host);
  const provider = new GitMergeRequests({
    VELMOR_CNB_API_URL: cloud.origin,
    VELMOR_GITLAB_API_URL: `${cloud.origin}/api/v4/`,
    VELMOR_GITLAB_TOKEN: TOKEN,
  });
  const item = itemOf(folder, { branchName: `velmor/${service}`, targetBranch: null });
  const sha = commit('a.txt', `velmor/${service}`);
  expect(await provider.findByWorkItem(item)).toBeNull();

  const created = await provider.create(item, `[BUG-001] ${service}`, '-- 描述\n- "one"');
  expect(execFileSync('git', ['-C', bare, 'rev-parse', `velmor/${service}`], { encoding: 'utf8' }).trim()).toBe(sha);
  expect(created).toMatchObject({ id: expect.stringMatching(/^\d+$/), status: 'open' });
  expect(created.url).toContain(address + created.id);
  await expect(provider.create(item, 'Again', '')).rejects.toThrow(/Another open merge request/);
  expect(await provider.findByWorkItem({ ...item, targetBranch: 'main' })).toEqual(created);
  expect(await provider.findByWorkItem({ ...item, targetBranch: 'release' })).toBeNull();

  const stored = { ...item, mrUrl: created.url };
  await cloud.control('POST', `merge-requests/${created.id}`, { conflict: true, pipeline: 'running' });
  const conflict = { ...created, status: 'conflict', pipelineStatus: 'running', reviewStatus: 'conflict' };
  expect(await provider.sync(stored)).toEqual(conflict);
  await cloud.control('POST', `merge-requests/${created.id}`, {
    state: 'merged',
    conflict: false,
    pipeline: 'success',
  });
  expect(await provider.sync(stored)).toEqual({ ...created, status: 'merged', pipelineStatus: 'passed' });
  // The host may have been killed before it could store the address.
  expect(await provider.findByWorkItem(item)).toMatchObject({ id: created.id, status: 'merged' });
  // A branch that was taken over from an earlier run begins with a request of its own.
  expect(await provider.findByWorkItem({ ...item, detail: { executionBranchMode: 'reuse' } })).toBeNull();
});

it.each(['cnb.cool', 'github.com', 'git.example.com'])(
  'follows a request on %s into another branch, which a reviewer has chosen',
  async (host) => {
    const { folder } = repositoryWithOrigin(host);
    const provider = new GitMergeRequests({
      VELMOR_CNB_API_URL: cloud.origin,
      VELMOR_GITLAB_API_URL: `${cloud.origin}/api/v4`,
      VELMOR_GITLAB_TOKEN: TOKEN,
    });
    const item = itemOf(folder, { branchName: 'main', targetBranch: `${host}/old` });
    const { id, url } = await provider.create(item, 'Title', '');
    await cloud.control('POST', `merge-requests/${id}`, { target: `${host}/new`, state: 'merged' });
    const followed = await provider.sync({ ...item, mrId: id, mrUrl: url });
    expect(followed).toMatchObject({ id, status: 'merged', targetBranch: `${host}/new` });
    // Another request of the same branch is none of this item's.
    const other = { ...item, mrId: '0', mrUrl: 'https://git.example.com/0' };
    expect(await provider.sync(other)).toMatchObject({ id: '0', status: 'open' });
  },
);

it.each([
  ['unchecked', 'open'],
  ['checking', 'open'],
  ['mergeable', 'open'],
  ['conflict', 'conflict'],
  ['cannot_be_merged', 'conflict'],
])('reads the state "%s" of a GitLab request as %s', async (state, status) => {
  const request = { iid: 1, web_url: 'https://git.example.com/1', state: 'opened', detailed_merge_status: state };
  const base = await serviceAnswering((response) => response.end(JSON.stringify([request])));
  const provider = new GitMergeRequests({ VELMOR_GITLAB_API_URL: base, VELMOR_GITLAB_TOKEN: TOKEN });
  const found = await provider.findByWorkItem(itemOf(repositoryWithOrigin('git.example.com').folder));
  expect(found).toMatchObject({ status, reviewStatus: status === 'conflict' ? 'conflict' : null });
});

it('follows the newest request of a branch, also when somebody comments on an earlier one', async () => {
  const { folder } = repositoryWithOrigin('cnb.cool');
  const provider = new GitMergeRequests({ VELMOR_CNB_API_URL: cloud.origin, VELMOR_CNB_TOKEN: TOKEN });
  const item = itemOf(folder, { branchName: 'main', targetBranch: 'release' });
  const earlier = await provider.create(item, 'First', '');
  await cloud.control('POST', `merge-requests/${earlier.id}`, { state: 'merged' });
  const current = await provider.create(item, 'Second', '');
  await cloud.control('POST', `merge-requests/${earlier.id}`, {});
  expect(await provider.sync({ ...item, mrUrl: current.url })).toEqual(current);
});

it.each([
  [401, /HTTP 401）.*VELMOR_(GITLAB|CNB)_TOKEN，或让 git 保存该服务的访问令牌$/],
  [403, /HTTP 403）.*VELMOR_(GITLAB|CNB)_TOKEN，或让 git 保存该服务的访问令牌$/],
  [404, /HTTP 404）.*有权访问该项目.*GitHub、GitLab 或 CNB/],
  [503, /^查询 MR 失败（HTTP 503）$/],
])('says what to do when a service answers a search with %i', async (status, advice) => {
  const base = await serviceAnswering((response) => response.writeHead(status).end());
  const env = { VELMOR_GITLAB_API_URL: base, VELMOR_CNB_API_URL: base, VELMOR_GITLAB_TOKEN: 'password' };
  for (const host of ['git.example.com', 'cnb.cool']) {
    const item = itemOf(repositoryWithOrigin(host).folder);
    await expect(new GitMergeRequests(env).findByWorkItem(item)).rejects.toThrow(advice);
  }
});

it('tells what is wrong with a service, without the token', async () => {
  const { folder } = repositoryWithOrigin('git.example.com');
  const cnb = repositoryWithOrigin('cnb.cool').folder;
  const nonsense = await serviceAnswering((response) => response.end('<html>'));
  const refusing = await serviceAnswering((response) => response.writeHead(403).end(`No access with ${TOKEN}.`));
  const withBase = (base: string, token = TOKEN) =>
    new GitMergeRequests({ VELMOR_GITLAB_API_URL: base, VELMOR_CNB_API_URL: base, VELMOR_GITLAB_TOKEN: token });
  const find = (base: string, token?: string) => withBase(base, token).findByWorkItem(itemOf(folder));

  await expect(find(nonsense)).rejects.toThrow('GitLab MR 列表不合法');
  await expect(withBase(nonsense).findByWorkItem(itemOf(cnb))).rejects.toThrow('CNB MR 查询结果不合法');
  const closing = await serviceAnswering((response) => response.destroy());
  await expect(find(closing)).rejects.toThrow(/^无法连接代码托管服务 127.0.0.1:\d+（UND_ERR_SOCKET）$/);
  await expect(find(nonsense, '')).rejects.toThrow('缺少代码托管查询授权');
  await expect(find(nonsense, `${TOKEN}\nx`)).rejects.toThrow(/^无法连接代码托管服务 [\d.:]+$/);
  const creating = withBase(refusing).create(itemOf(folder, { branchName: 'main' }), 'Title', '');
  await expect(creating).rejects.toThrow('创建 GitLab MR 失败 (HTTP 403): No access with ***.');

  const away = withBase(nonsense).findByWorkItem(itemOf(join(folder, 'away')));
  await expect(away).rejects.toThrow(/^无法读取任务 Git remote，停止 MR 查询：\n.*away/);
  execFileSync('git', ['-C', cnb, 'remote', 'remove', 'origin']);
  await expect(withBase(nonsense).findByWorkItem(itemOf(cnb))).rejects.toThrow(/请为项目添加 origin 远程仓库$/);

  const silent = await serviceAnswering(() => {});
  const atOnce = AbortSignal.timeout(50);
  vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(atOnce);
  await expect(find(silent)).rejects.toThrow(/在 30 秒内没有完成回应$/);
});

it('follows a service to another address, but takes the token to no other host', async () => {
  const { folder } = repositoryWithOrigin('git.example.com');
  const tokens: unknown[] = [];
  const target = await serviceAnswering((response, { headers }) => {
    tokens.push(headers['private-token']);
    response.end('[]');
  });
  const find = async (address: string) => {
    const moved = await serviceAnswering((response) => response.writeHead(302, { Location: address }).end());
    const provider = new GitMergeRequests({ VELMOR_GITLAB_API_URL: moved, VELMOR_GITLAB_TOKEN: TOKEN });
    return provider.findByWorkItem(itemOf(folder));
  };
  expect(await find(target)).toBeNull();
  const elsewhere = target.replace('127.0.0.1', 'localhost');
  await expect(find(elsewhere)).rejects.toThrow(`已转到 ${elsewhere}，请更新 origin 或 API 地址`);
  expect(tokens).toEqual([TOKEN]);
});

it('asks gh for the host of the origin, and says what to do when gh refuses', async () => {
  const { folder } = repositoryWithOrigin('github.test');
  const programs = testFolder();
  const find = () => new GitMergeRequests({ VELMOR_GITHUB_HOST: 'github.test' }).findByWorkItem(itemOf(folder));
  const path = process.env.PATH;
  vi.stubEnv('PATH', `${programs}${delimiter}${path}`);
  onTestFinished(() => void vi.stubEnv('PATH', path));
  writeFileSync(join(programs, 'gh'), '#!/bin/sh\necho "[{\\"url\\":\\"https://$GH_HOST/1\\"}]"', { mode: 0o755 });
  expect(await find()).toMatchObject({ url: 'https://github.test/1' });
  writeFileSync(join(programs, 'gh'), '#!/bin/sh\nexit 4');
  await expect(find()).rejects.toThrow('保留任务等待恢复。请确认已安装命令行程序 gh');
});

it.each([
  // As git's users name their second account.
  ['github-work', 'github.com', 'github.com'],
  ['work.github.com', 'github.com', 'github.com'],
  ['github-443', 'ssh.github.com', 'github.com'],
  // Ssh may have to go to another address than the requests.
  ['git.example.com', 'ssh.example.com', null],
])(
  'finds the service behind the name "%s" of the ssh configuration, which stands for %s',
  async (name, host, github) => {
    const { folder } = repositoryWithOrigin(name);
    const programs = testFolder();
    const path = process.env.PATH;
    vi.stubEnv('PATH', `${programs}${delimiter}${path}`);
    onTestFinished(() => void vi.stubEnv('PATH', path));
    const answer = `[ "$*" = '-G -- ${name}' ] && printf 'user git\\nhostname ${host}\\nport 22\\n'`;
    writeFileSync(join(programs, 'ssh'), `#!/bin/sh\n${answer}`, { mode: 0o755 });
    writeFileSync(join(programs, 'gh'), '#!/bin/sh\necho "[{\\"url\\":\\"https://$GH_HOST/$4\\"}]"', { mode: 0o755 });
    const found = new GitMergeRequests({ VELMOR_GITLAB_TOKEN: '' }).findByWorkItem(itemOf(folder));
    if (github) expect(await found).toMatchObject({ url: `https://${github}/group/project` });
    else await expect(found).rejects.toThrow('缺少代码托管查询授权');
  },
);

it.each([
  ['pull request create failed: GraphQL: Title is too long (maximum is 256 characters) (createPullRequest)', true],
  ['HTTP 403: Resource not accessible by personal access token (https://api.github.com/graphql)', true],
  ['HTTP 403: API rate limit exceeded for user ID 1', false],
  ['GraphQL: Something went wrong while executing your query.', false],
  ['HTTP 502: Bad Gateway (https://api.github.com/graphql)', false],
  ['error connecting to api.github.com', false],
])('tells by the words of gh whether GitHub has refused a request: %s', async (words, isRefused) => {
  const { folder } = repositoryWithOrigin('github.test');
  const programs = testFolder();
  const path = process.env.PATH;
  vi.stubEnv('PATH', `${programs}${delimiter}${path}`);
  onTestFinished(() => void vi.stubEnv('PATH', path));
  writeFileSync(join(programs, 'gh'), `#!/bin/sh\necho '${words}' >&2; exit 1`, { mode: 0o755 });
  const provider = new GitMergeRequests({ VELMOR_GITHUB_HOST: 'github.test' });
  const error = await provider.create(itemOf(folder, { branchName: 'main' }), 'Title', '').catch((failure) => failure);
  expect([error.message, error instanceof RefusedError]).toEqual([words, isRefused]);
});

it('lets a push run as long as the checks of the project need', async () => {
  const { folder, git, commit } = repositoryWithOrigin('git.example.com');
  const sha = commit('a.txt', 'velmor/a');
  const [begun, done] = ['begun', 'done'].map((name) => join(folder, '.git', name)) as [string, string];
  const checks = `#!/bin/sh\ntouch '${begun}'; until [ -e '${done}' ]; do sleep 0.1; done`;
  writeFileSync(join(folder, '.git/hooks/pre-push'), checks, { mode: 0o755 });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const pushing = new GitMergeRequests({}).push(itemOf(folder));
  await until('the checks', () => existsSync(begun));
  vi.advanceTimersByTime(500_000);
  writeFileSync(done, '');
  await pushing;
  expect(git('ls-remote', 'origin', 'velmor/a')).toContain(sha);
});

it('pushes no tags of the user, whatever git is set to', async () => {
  const { folder, git, commit } = repositoryWithOrigin('git.example.com');
  git('config', 'push.followTags', 'true');
  git('tag', '--annotate', '--message', 'Not yet', 'v2');
  const sha = commit('a.txt', 'velmor/a');
  await new GitMergeRequests({}).push(itemOf(folder));
  expect(git('ls-remote', 'origin')).toContain(`${sha}\trefs/heads/velmor/a`);
  expect(git('ls-remote', '--tags', 'origin')).toBe('');
});

it.each([
  ['the branch follows the target branch', ['push.default', 'upstream']],
  ['the remote sends the branch to the target branch', ['remote.origin.push', 'refs/heads/velmor/a:refs/heads/main']],
])('pushes to the branch of the task alone when %s', async (_case, setting) => {
  const { folder, git, commit } = repositoryWithOrigin('git.example.com');
  const main = git('rev-parse', 'main');
  const first = commit('a.txt', 'velmor/a');
  git('config', ...setting);
  git('branch', '--quiet', '--set-upstream-to=origin/main');
  const push = () => new GitMergeRequests({}).push(itemOf(folder));
  const hosted = () => git('ls-remote', '--heads', 'origin').split('\n');
  await push();
  expect(hosted()).toEqual([`${main}\trefs/heads/main`, `${first}\trefs/heads/velmor/a`]);

  git('branch', '--quiet', '--set-upstream-to=origin/main');
  git('commit', '--quiet', '--amend', '--message', 'Amended');
  await push();
  expect(hosted()).toEqual([`${main}\trefs/heads/main`, `${git('rev-parse', 'HEAD')}\trefs/heads/velmor/a`]);
});

it('never repeats the credentials of an origin', async () => {
  const { folder, git } = repositoryWithOrigin('git.example.com');
  const provider = new GitMergeRequests({ VELMOR_GITLAB_TOKEN: '' });
  const failure = (branchName = 'main') => provider.create(itemOf(folder, { branchName }), 'Title', '').catch(String);
  const origins = [`https://${TOKEN}@127.0.0.1:1/a.git`, `https://user:${TOKEN}@127.0.0.1:1/a.git`];
  for (const origin of origins) {
    git('remote', 'set-url', 'origin', origin);
    expect(await failure()).toMatch(/127\.0\.0\.1/);
    expect(await failure()).not.toContain(TOKEN);
  }
  // A server that wants a password makes git name the user, who is the token here.
  const asking = await serviceAnswering((response) => response.writeHead(401, { 'WWW-Authenticate': 'Basic' }).end());
  git('remote', 'set-url', 'origin', `${asking.replace('//', `//${TOKEN}@`)}/a.git`);
  expect(await failure()).toMatch(/Password/);
  expect(await failure()).not.toContain(TOKEN);

  // The push goes elsewhere, and the address of the fetch cannot be read.
  git('remote', 'set-url', 'origin', `ssh://user:${TOKEN}@git.example.com/a.git`);
  git('remote', 'set-url', '--push', 'origin', 'git@git.example.com:group/project.git');
  expect(await failure()).toBe('Error: 无法解析 Git remote: ssh://git.example.com/a.git');
});

it.each(['GIT_ASKPASS', 'SSH_ASKPASS', 'core.askPass'])(
  'opens the password dialog of %s once for a push, and never to read requests',
  async (setting) => {
    const { folder, git } = repositoryWithOrigin('git.example.com');
    const [dialog, opened] = [join(folder, '.git/dialog'), join(folder, '.git/opened')];
    writeFileSync(dialog, `#!/bin/sh\necho "$1" >> '${opened}'; exit 1`, { mode: 0o755 });
    if (setting === 'core.askPass') git('config', setting, dialog);
    else vi.stubEnv(setting, dialog);
    onTestFinished(() => void vi.stubEnv(setting, undefined));
    const asking = await serviceAnswering((response) => response.writeHead(401, { 'WWW-Authenticate': 'Basic' }).end());
    git('remote', 'set-url', 'origin', `${asking}/a.git`);
    const provider = new GitMergeRequests({});
    await expect(provider.findByWorkItem(itemOf(folder))).rejects.toThrow('缺少代码托管查询授权');
    expect(existsSync(opened)).toBe(false);
    const push = provider.push(itemOf(folder, { branchName: 'main' }));
    await expect(push).rejects.toThrow(/^代码托管服务的登录未完成.*could not read Username/s);
    await expect(push).rejects.toBeInstanceOf(UndeliverableError);
    expect(readFileSync(opened, 'utf8').trim().split('\n')).toHaveLength(1);
  },
);

it('reads the token from git when no variable is set', async () => {
  const { folder, git } = repositoryWithOrigin('git.example.com');
  const store = join(folder, '.git/passwords');
  writeFileSync(store, `https://user:${TOKEN}@git.example.com\n`);
  vi.stubEnv('GIT_CONFIG_COUNT', '1');
  vi.stubEnv('GIT_CONFIG_KEY_0', 'credential.helper');
  vi.stubEnv('GIT_CONFIG_VALUE_0', `store --file '${store}'`);
  const provider = new GitMergeRequests({ VELMOR_GITLAB_API_URL: `${cloud.origin}/api/v4` });
  expect(await provider.findByWorkItem(itemOf(folder))).toBeNull();
  git('remote', 'set-url', 'origin', 'git@unknown.example.com:group/project.git');
  await expect(provider.findByWorkItem(itemOf(folder))).rejects.toThrow('缺少代码托管查询授权');
});
