/*
 * Plays a client of each imitated service against one running cloud: open a request, list it,
 * change its state, list again. The tests share one store but use different projects, so their
 * lists do not mix.
 */
import { execFile } from 'node:child_process';
import { delimiter, dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { jsonOf } from '../testing/cloud-user.ts';
import { RunningCloud } from '../testing/running-cloud.ts';

let cloud: RunningCloud;
beforeAll(async () => {
  cloud = await RunningCloud.start();
});
afterAll(() => cloud.stop());

/**
 * Ties an address to its usual headers. `open` returns the raw response, because the tests need
 * its status, and accepts other headers to try a wrong or missing token.
 */
function service(path: string, headers: Record<string, string>) {
  return {
    list: (query: string) => jsonOf(fetch(`${cloud.origin}${path}?${query}`, { headers })),
    open: (body: object, sent = headers) =>
      fetch(cloud.origin + path, { method: 'POST', headers: sent, body: JSON.stringify(body) }),
  };
}
/**
 * Plays the part of the people and pipelines that would merge, close or check a request.
 */
const change = (number: number, changes: object) => cloud.control('POST', `merge-requests/${number}`, changes);

it('opens, pages and merges requests as CNB', async () => {
  const { list, open } = service('/group%2Fcnb/-/pulls', { Authorization: 'Bearer token' });
  // `head_repo` is not part of the schema and has to be ignored rather than refused.
  const proposal = { head: 'velmor/a', base: 'main', title: 'A', body: '', head_repo: 'group/cnb' };
  expect((await open(proposal, {})).status).toBe(401);
  const opened = await open(proposal);
  const pull = await jsonOf(opened);
  // The elements are awaited from left to right, after the first opening: the same branches again
  // give 409, and an empty body 400.
  expect([opened.status, (await open(proposal)).status, (await open({})).status]).toEqual([201, 409, 400]);
  expect(pull).toMatchObject({
    head: { ref: 'refs/heads/velmor/a' },
    base: { ref: 'refs/heads/main' },
    state: 'open',
    mergeable: true,
  });

  const later = await jsonOf(open({ ...proposal, head: 'velmor/b' }));
  // The newest comes first, so page 1 of size 1 holds `later` and page 2 holds `pull`. Two
  // requests from the same millisecond still sort this way, by their number.
  expect(await list('page=2&page_size=1&state=open&order_by=-updated_at')).toEqual([pull]);
  await change(pull.number, { state: 'merged', pipeline: 'success' });
  expect(await list('state=open')).toEqual([later]);
  expect(await list('state=all')).toContainEqual({
    ...pull,
    state: 'merged',
    is_merged: true,
    pipeline_status: 'success',
  });
});

it('finds a request by its branches as GitLab, and shows its page', async () => {
  const { list, open } = service('/api/v4/projects/group%2Flab/merge_requests', { 'PRIVATE-TOKEN': 'token' });
  const proposal = { source_branch: 'velmor/a', target_branch: 'main', title: '<b>修复</b>', description: '## 问题' };
  // A bearer token is what the CNB address takes; this one looks only at `PRIVATE-TOKEN`.
  expect((await open(proposal, { Authorization: 'Bearer token' })).status).toBe(401);
  const request = await jsonOf(open(proposal));
  // Makes a newer request, so the next list with `per_page=1` finds the first one only if the
  // branch filter works before paging.
  await open({ ...proposal, source_branch: 'velmor/b' });
  expect(request).toMatchObject({
    state: 'opened',
    merged_at: null,
    detailed_merge_status: 'mergeable',
    head_pipeline: null,
  });
  expect(await list('state=opened&source_branch=velmor%2Fa&target_branch=main&per_page=1')).toEqual([request]);
  expect(await list('state=all&source_branch=velmor%2Fa&target_branch=release')).toEqual([]);
  // The title contains tags and must reach the page escaped.
  expect(await (await fetch(request.web_url)).text()).toContain('<h1>&lt;b&gt;修复&lt;/b&gt;</h1>');

  await change(request.iid, { conflict: true, pipeline: 'failed' });
  // No state is sent, so requests in any state would match. The conflict changes the merge status
  // but not the state.
  expect(await list('source_branch=velmor%2Fa')).toMatchObject([
    { detailed_merge_status: 'conflict', head_pipeline: { status: 'failed' } },
  ]);
});

it('answers through its gh as GitHub', async () => {
  // The folder of the small `gh` stands first, so it wins over a real one. The folder of the
  // running Node.js is the only other place searched.
  const PATH = [join(import.meta.dirname, 'programs'), dirname(process.execPath)].join(delimiter);
  async function gh(command: string, ...more: string[]): Promise<string> {
    const words = ['pr', command, '--repo', 'group/hub', '--head', 'velmor/a', '--base', 'main', ...more];
    // `env` replaces the whole environment, so the child gets just these two variables. A nonzero
    // exit code rejects the promise.
    return (await promisify(execFile)('gh', words, { env: { PATH, VELMOR_CLOUD_ORIGIN: cloud.origin } })).stdout.trim();
  }
  const list = async (state: string) =>
    JSON.parse(await gh('list', '--state', state, '--json', 'number,url', '--limit', '1'));

  const url = await gh('create', '--title', 'A', '--body', '- one');
  // The branches already have an open request, so the cloud answers 409 and the program must exit
  // with code 1.
  await expect(gh('create', '--title', 'A', '--body', '')).rejects.toMatchObject({ code: 1 });
  const [pull] = await list('open');
  // `--json` asks for two fields, yet the whole record is expected. `headRefOid` is empty because
  // no commit was named.
  expect(pull).toEqual({
    number: expect.any(Number),
    url,
    state: 'OPEN',
    baseRefName: 'main',
    headRefOid: '',
    mergeStateStatus: 'CLEAN',
    statusCheckRollup: [],
  });
  await change(pull.number, { state: 'closed', pipeline: 'running' });
  expect([await list('open'), await list('all')]).toMatchObject([
    [],
    [{ state: 'CLOSED', statusCheckRollup: [{ state: 'PENDING' }] }],
  ]);
});
