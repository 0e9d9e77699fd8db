import { execFileSync, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';
import { RunningCloud } from '../../../../platform/cloud/testing/running-cloud.ts';

const OPEN = '/group%2Fproject/-/pulls?state=open&page_size=100';
const IDENTITY = {
  GIT_AUTHOR_NAME: 'R',
  GIT_AUTHOR_EMAIL: 'r@test',
  GIT_COMMITTER_NAME: 'R',
  GIT_COMMITTER_EMAIL: 'r@test',
};

interface HostedRequest {
  number: number;
  head: { ref: string };
}

/**
 * How the service behaves: "refusing" lists requests and opens none, "unanswered" carries a request out, but breaks the
 * connection before the answer, and "forgetful" does so only when it opens one.
 */
export type HostingState = 'normal' | 'down' | 'refusing' | 'unanswered' | 'forgetful';

/** The merge requests of a repository as its reviewers see them, on the local code-hosting service. */
export async function hostedRequests(bare: string) {
  const cloud = await RunningCloud.start();
  const base = `${cloud.origin}/api/v4`;
  const service = { state: 'normal' as HostingState, created: [] as { branch: string; commit: string }[] };
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', bare, ...args], { encoding: 'utf8', env: { ...process.env, ...IDENTITY } }).trim();

  // Only the client closes idle connections: a busy test would close one that is just used again.
  const proxy = createServer({ keepAliveTimeout: 0 }, async (request, response) => {
    if (service.state === 'down') return void response.writeHead(503).end();
    const body = request.method === 'POST' ? await text(request) : undefined;
    if (body && service.state === 'refusing') return void response.writeHead(403).end('Not allowed');
    const headers = { 'PRIVATE-TOKEN': 'token', 'Content-Type': 'application/json' };
    const answer = await fetch(base + request.url, { method: request.method, headers, body });
    if (body && answer.ok) {
      const { source_branch: branch } = JSON.parse(body);
      service.created.push({ branch, commit: git('rev-parse', `refs/heads/${branch}`) });
    }
    if (service.state === 'unanswered' || (body && service.state === 'forgetful')) return void response.destroy();
    response.writeHead(answer.status, { 'Content-Type': 'application/json' }).end(await answer.text());
  }).listen(0, '127.0.0.1');
  await once(proxy, 'listening');
  onTestFinished(async () => {
    proxy.close();
    proxy.closeAllConnections();
    await cloud.stop();
  });

  return {
    service,
    // A server on a port always has an address of this form.
    env: {
      VELMOR_GITLAB_API_URL: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`,
      VELMOR_GITLAB_TOKEN: 'token',
    },
    git,
    open: async () => {
      const answer = await fetch(cloud.origin + OPEN, { headers: { Authorization: 'Bearer token' } });
      return (await answer.json()) as HostedRequest[];
    },
    async merge({ number, head: { ref } }: HostedRequest): Promise<void> {
      const [main, head] = [git('rev-parse', 'refs/heads/main'), git('rev-parse', ref)];
      const tree = git('merge-tree', '--write-tree', main, head);
      const merge = git('commit-tree', tree, '-p', main, '-p', head, '-m', `Merge ${ref}`);
      git('update-ref', 'refs/heads/main', merge, main);
      await cloud.control('POST', `merge-requests/${number}`, { state: 'merged', pipeline: 'success' });
    },
    /** Merges a branch as one new commit and deletes it. The service names the merged commit only if it is given. */
    async squash({ number, head: { ref } }: HostedRequest, commit: string | null): Promise<void> {
      const [main, tree] = [git('rev-parse', 'refs/heads/main'), git('merge-tree', '--write-tree', 'main', ref)];
      git('update-ref', 'refs/heads/main', git('commit-tree', tree, '-p', main, '-m', `Squash ${ref}`), main);
      git('update-ref', '-d', ref);
      await cloud.control('POST', `merge-requests/${number}`, { state: 'merged', commit });
    },
    close: ({ number }: HostedRequest) => cloud.control('POST', `merge-requests/${number}`, { state: 'closed' }),
    /** Whether the target branch has it. */
    isMerged(commit: string): boolean {
      const { status } = spawnSync('git', ['-C', bare, 'merge-base', '--is-ancestor', commit, 'main']);
      return status === 0;
    },
  };
}
