/*
 * Takes digital employee items from creation to delivery through the engine's actions, with a
 * scripted model, an agent server that a test can kill and start again, and real git repositories.
 * A test queues the model's replies before the action that makes the model run, calls the action,
 * and polls the item until it has a given status. Runs end through session events or through a
 * tick, which the tests trigger by hand to control when the engine looks at sessions and merge
 * requests. The expectations then compare the item with what git, the merge request service and
 * the model's recorded prompts show. Folder, engine and stubbed environment belong to one test and
 * are undone when it finishes.
 */
import { execSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PermissionMode } from '@velmor/shared/actions/workspace';
import type { DeliveryMode } from '@velmor/shared/digital-employee/delivery';
import { NEEDS_CONSENT } from '@velmor/shared/digital-employee/project-config';
import type { WorkItem, WorkItemDetail } from '@velmor/shared/digital-employee/work-item';
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import { until } from '@velmor/shared/testing/until';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Script } from '../../../../platform/agent-server/testing/scripted-provider.ts';
import { testFolder } from '../../core/testing/test-folder.ts';
import { repositoryWithOrigin } from '../merge-requests/testing/repository-with-origin.ts';
import { AnsweringMcpServer } from '../testing/answering-mcp-server.ts';
import { employeeEnvironment } from '../testing/employee-environment.ts';
import { hostedRequests } from '../testing/hosted-requests.ts';
import { startTestEngine } from '../testing/test-engine.ts';

/**
 * The delivery is parsed by these labels: the text after 解决方案 becomes the solution "c", and the
 * text after the bracketed kind in 可复用能力 becomes the reusable capability "先看日志". With all five
 * labels present, the delivery has no missing sections.
 */
const SUMMARY = '问题：a\n根因：b\n解决方案：c\n验证结果：d\n可复用能力：[工具] 先看日志';
/**
 * Makes the model call itself fail, so that a run ends with an error and not with a text.
 */
const REFUSAL: Script = { status: 400, body: { error: { message: 'The model refuses' } } };

/**
 * A reply that calls a tool makes the agent ask the model again with the result. A run therefore
 * needs one more reply than it has tool calls: commit and SUMMARY serve two model calls.
 */
const bash = (command: string): Script => [{ call: 'bash', input: { command } }];
/**
 * The file's name is also the commit's message, so tests can recognise a commit in the log or in a
 * diff. Because it adds everything, it also commits files that an earlier run left behind. Used
 * twice with one name on a branch, it would find nothing to commit and fail.
 */
const commit = (file: string) => bash(`echo > ${file} && git add --all && git commit --quiet -m ${file}`);

/**
 * Starts an engine on the folder and returns the actions bound to its workspace. Call it inside a
 * running test, because it registers its own cleanup. The permission mode decides whether the
 * engine asks before it starts a project's programs.
 */
async function employeeAtWork(folder: string, permissionMode?: PermissionMode) {
  const { model, server, workspaceId, engineOptions } = await employeeEnvironment(folder);
  const { ask, tick, sessions, listenAgain, stop } = startTestEngine({ ...engineOptions, permissionMode });
  // Registered at once, so that the engine also stops when a later expectation fails.
  onTestFinished(stop);
  // Reads through the same action as the user interface, and throws when the item is missing, so
  // callers need not handle undefined.
  const item = async (id: string): Promise<WorkItem> => {
    const { data } = await ask('digitalEmployee:getWorkItem', { id });
    if (!data?.item) throw new Error('The item is gone');
    return data.item;
  };
  return {
    model,
    server,
    workspaceId,
    ask,
    tick,
    sessions,
    listenAgain,
    item,
    // A new item does not run by itself; it stays NEW until a test starts it. A failed creation
    // throws the action's own message, which tells more than a missing id would later.
    async create(deliveryMode?: DeliveryMode, detail?: WorkItemDetail): Promise<string> {
      const input = { workspaceId, type: 'bug', title: 'It breaks', deliveryMode, detail };
      const { data, msg } = await ask('digitalEmployee:createWorkItem', { input });
      if (!data) throw new Error(msg);
      return data.item.id;
    },
    // Pass as allowed the reason that an earlier refused start returned. It answers that one
    // question and no other.
    start: (id: string, allowed?: RefusalReason) => ask('digitalEmployee:startWorkItem', { workspaceId, id, allowed }),
    continue: (id: string) => ask('digitalEmployee:continueWorkItem', { workspaceId, id }),
    // Resolves with the item itself, since the condition yields the item once the status fits and
    // false before. It also resolves at once if the status is already there, so the action before
    // it must have moved the item on. Tests name two statuses when they want a wrong outcome to
    // show up in the next expectation and not as a timeout.
    reaches: (id: string, ...statuses: WorkItem['status'][]) =>
      until(statuses.join(' or '), async () => {
        const found = await item(id);
        return statuses.includes(found.status) && found;
      }),
    /** A tick leaves a running item alone for its first minute. */
    async laterTick(): Promise<void> {
      // Two minutes ahead is well past that first minute. The new spy still calls through while
      // its return value is computed, so the sum starts from the real time. The clock is restored
      // after the tick, so that a second call does not add up.
      const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 120_000);
      await tick();
      clock.mockRestore();
    },
  };
}

/**
 * A repository whose origin is a bare repository on disk, with a merge request service that works
 * on that same bare repository. The service is reached through environment variables.
 */
async function hostedProject() {
  const repository = repositoryWithOrigin('gitlab.test');
  const requests = await hostedRequests(repository.bare);
  for (const [name, value] of Object.entries(requests.env)) vi.stubEnv(name, value);
  // This also undoes variables that a test stubs later on its own. The void keeps the hook from
  // returning the vi object.
  onTestFinished(() => void vi.unstubAllEnvs());
  return { repository, requests };
}

// Without git there is no worktree and nothing to merge: the item works in the project folder and
// its result is a report.
test('a run outside git ends as a report, and a failed one is blocked until it is continued', async () => {
  const { model, create, start, continue: goOn, reaches, item, ask, workspaceId } = await employeeAtWork(testFolder());
  const id = await create();
  model.reply(REFUSAL);
  // The start succeeds although the model refuses, because the action does not wait for the run to
  // end. The refusal shows up later, in the item.
  expect(await start(id)).toMatchObject({ code: 0, data: { item: { executionWorkspaceId: expect.any(String) } } });
  expect(await reaches(id, 'BLOCKED')).toMatchObject({ error: expect.stringContaining('The model refuses') });
  // The idle event that ends the failed run has come too.
  await until('the end of the run', async () => {
    const events = await ask('digitalEmployee:listEvents', { workItemId: id });
    return events.data?.items.some(({ eventType }) => eventType === 'session.idle');
  });
  // The idle event must not be taken for a regular end, which would deliver a run that has failed.
  expect((await item(id)).status).toBe('BLOCKED');

  model.reply(SUMMARY);
  const { rootSessionId } = await item(id);
  // Continuing uses the session of the failed run again, so the employee keeps its history.
  expect(await goOn(id)).toMatchObject({ code: 0, data: { session: { id: rootSessionId } } });
  expect(await reaches(id, 'COMPLETED')).toMatchObject({
    error: null,
    detail: {
      resultType: 'report',
      solution: 'c',
      reusableCapability: '先看日志',
      delivery: { status: 'COMPLETED', acceptance: { missingSections: [] } },
    },
  });
  // The last prompt of the last call is the one that was built for this continuation.
  expect(model.calls.at(-1)?.prompts.at(-1)).toMatch(/这是一次继续执行。/);

  // A prompt into its session takes the delivery back, and the next end delivers again.
  const sessionId = rootSessionId ?? '';
  const followUp = await ask('digitalEmployee:prepareSessionFollowUp', { workspaceId, sessionId });
  expect(followUp.data).toMatchObject({ item: { status: 'RUNNING' }, agent: 'velmor-employee-software-bug-fixer' });
  // Nothing was sent into the session here. This action tells the engine so, and it blocks the
  // item with the message instead of leaving it RUNNING without a run. Later tests use the same
  // pair of actions to bring an item to BLOCKED.
  await ask('digitalEmployee:failSessionFollowUp', { id, sessionId, message: 'offline' });
  expect(await item(id)).toMatchObject({ status: 'BLOCKED', error: 'offline' });

  const deleted = await create();
  await ask('digitalEmployee:deleteWorkItem', { id: deleted, workspaceId });
  // A deleted item gives the same message as one that changed since the user's click. Code 500
  // marks a failure, unlike NEEDS_CONSENT, which marks a question.
  expect(await start(deleted)).toMatchObject({ code: 500, msg: '任务状态已变化，请刷新后重试' });
});

// A follow-up ends a run again, and so delivers again. This must neither restore a text that the
// user has corrected nor drop what was learned.
test('a question about a delivery keeps its experience, also what the user has corrected', async () => {
  const { repository, requests } = await hostedProject();
  const { model, create, start, reaches, tick, sessions, ask, workspaceId } = await employeeAtWork(repository.folder);
  // Asks something that changes no file and gets an answer without the summary's labels. The
  // status is read first, because the item has to return to exactly that one.
  async function question(id: string) {
    const { status, rootSessionId, worktreePath } = await reaches(id, 'COMPLETED', 'REVIEW_REQUIRED');
    const sessionId = rootSessionId ?? '';
    const { data } = await ask('digitalEmployee:prepareSessionFollowUp', { workspaceId, sessionId });
    model.reply('不影响。');
    const place = { directory: worktreePath ?? '', agent: data?.agent };
    await sessions.sendPrompt(workspaceId, sessionId, '这个改动影响性能吗？', place);
    // The preparation has set the item to RUNNING, so finding the old status again means that the
    // answer has been handled.
    await reaches(id, status);
  }
  const learnings = async () => (await ask('digitalEmployee:listCapabilityLearnings', { workspaceId })).data?.items;

  const report = await create();
  model.reply(SUMMARY);
  await start(report);
  await reaches(report, 'COMPLETED');
  await ask('digitalEmployee:acceptDelivery', { workspaceId, id: report });
  const learned = (await learnings())?.[0]?.id ?? '';
  // The learning exists once the report is accepted. The revision replaces 先看日志 with a text that
  // no reply of the model contains, so a restored original would be noticed.
  await ask('digitalEmployee:reviseCapabilityLearning', { workspaceId, id: learned, content: '先看时间' });
  await question(report);
  const corrected = { content: '先看时间', status: 'approved' };
  // The match also fixes the length of the list: the question has added no second learning.
  expect(await learnings()).toMatchObject([corrected]);

  const fix = await create();
  // The changed word gives this task a capability of its own, which can be told apart from the
  // corrected one.
  model.reply(commit('one.txt'), SUMMARY.replace('日志', '数据'));
  await start(fix);
  await question(fix);
  // The merge happens at the service, and the engine learns of it with the next tick. For a task
  // with code, the merge takes the place of accepting the delivery.
  for (const request of await requests.open()) await requests.merge(request);
  await tick();
  expect(await learnings()).toMatchObject([{ content: '先看数据', status: 'approved' }, corrected]);
});

// Where an item runs is settled by its first run. If a continuation looked at the folder afresh,
// it would find a repository and move to a worktree, away from the files and the session of the
// first run.
test('a plain folder that the employee makes a repository stays the place of its run', async () => {
  const folder = testFolder();
  const { model, create, start, continue: goOn, reaches } = await employeeAtWork(folder);
  const id = await create();
  // Passes a name and an address, because a repository that was just initialised may have no
  // identity to commit with.
  const commitAll = 'git add -A && git -c user.name=A -c user.email=a@test commit -qm one';
  model.reply(bash(`git init -q && echo > one.txt && ${commitAll}`), REFUSAL);
  await start(id);
  const { rootSessionId } = await reaches(id, 'BLOCKED');
  // Makes sure that the case is really there: the folder is a repository before the item is
  // continued.
  expect(existsSync(join(folder, '.git'))).toBe(true);
  model.reply(SUMMARY);
  expect(await goOn(id)).toMatchObject({ code: 0, data: { session: { id: rootSessionId } } });
  expect(await reaches(id, 'COMPLETED')).toMatchObject({ executionWorkspaceId: folder, worktreePath: null });
});

// One item goes through three interruptions, each after or during work in the same worktree. The
// replies with silence keep a model call open, so the run stays alive until something else ends
// it.
test('a commit becomes a merge request, and a stopped run, a deleted session and a killed server lose none', async () => {
  const { repository, requests } = await hostedProject();
  const at = await employeeAtWork(repository.folder);
  const { model, server, reaches, laterTick } = at;
  const id = await at.create();

  // The user stops the run after its first commit.
  model.reply(commit('one.txt'), ['silence']);
  await at.start(id);
  // The second call carries the result of the first, so the commit exists once it has arrived.
  const { rootSessionId, worktreePath, branchName } = await until('the second call', async () => {
    return model.calls.length === 2 && at.item(id);
  });
  await server.ok('POST', `/w/${at.workspaceId}/zarn/session/${rootSessionId}/abort`);
  await reaches(id, 'BLOCKED');

  // The server is killed in the middle of the next run.
  model.reply(commit('two.txt'), ['silence']);
  await at.continue(id);
  // Calls are counted over the whole test: two from the first run, then the commit and the silent
  // one of this run.
  await until('the fourth call', () => model.calls.length === 4);
  await server.stop('SIGKILL');
  // A tick that cannot reach the server knows nothing about the session, so it has to leave the
  // item RUNNING and not report a failure.
  await laterTick();
  expect((await at.item(id)).status).toBe('RUNNING');
  await server.start();
  // Now the server answers, but the run died with its process. The tick finds a session that no
  // longer works and blocks the item.
  await laterTick();
  expect(await reaches(id, 'BLOCKED')).toMatchObject({ error: '关联 Session 执行已中断' });

  // The session is deleted while nobody listens.
  model.reply(['silence']);
  await at.continue(id);
  await until('the fifth call', () => model.calls.length === 5);
  await server.stop('SIGKILL');
  await server.start();
  // The session is gone before the engine listens again, so no event tells it. The tick has to
  // find out by asking for the session, and gives a different error than for an interrupted run.
  await server.ok('DELETE', `/workspace/${at.workspaceId}/sessions/${rootSessionId}`);
  await laterTick();
  expect(await reaches(id, 'BLOCKED')).toMatchObject({ error: '关联 Session 已删除，任务执行已中断' });

  await at.listenAgain();
  model.reply(commit('three.txt'), SUMMARY);
  // The old session cannot be used any more, yet the item goes on with the worktree and the branch
  // of its first run.
  await at.continue(id);
  const delivered = await reaches(id, 'REVIEW_REQUIRED');
  expect(delivered).toMatchObject({ worktreePath, branchName, mrStatus: 'open', error: null });
  // Git lists the newest commit first. All three runs are there, although two of the commits were
  // made in runs that never ended regularly.
  expect(repository.git('-C', worktreePath ?? '', 'log', '--format=%s', 'main..HEAD')).toBe(
    'three.txt\ntwo.txt\none.txt',
  );
  // What the item records as delivered is what has arrived on its branch at origin.
  expect(requests.git('rev-parse', `refs/heads/${branchName}`)).toBe(delivered.latestCommitSha);

  // The reviewer merges while a follow-up makes another commit: that one gets a request of its own.
  model.reply(commit('four.txt'), [{ wait: mergeAll }, { text: SUMMARY }]);
  // Runs in the middle of a model call, after the fourth commit was made and before the run ends
  // and publishes it. The merged request therefore lacks that commit. As a declaration, the
  // function can be named above in the script.
  async function mergeAll() {
    for (const request of await requests.open()) await requests.merge(request);
  }
  const sessionId = delivered.rootSessionId ?? '';
  const { data } = await at.ask('digitalEmployee:prepareSessionFollowUp', { workspaceId: at.workspaceId, sessionId });
  const directory = worktreePath ?? '';
  await at.sessions.sendPrompt(at.workspaceId, sessionId, 'More', { directory, agent: data?.agent });
  const second = await reaches(id, 'REVIEW_REQUIRED');
  // A merged request can take no more commits, so a different address proves that a second request
  // was opened.
  expect(second.mrUrl).not.toBe(delivered.mrUrl);
  await mergeAll();
  await at.tick();
  expect(await at.item(id)).toMatchObject({ status: 'MERGED', mrStatus: 'merged' });
  expect(requests.isMerged(second.latestCommitSha ?? '')).toBe(true);
  // The user's own checkout has stayed as it was through all of this.
  expect(repository.git('status', '--porcelain')).toBe('');
});

// Once the work is committed, publishing it depends on neither the session nor a tidy worktree.
// Retrying must work from the stored item and the branch alone.
test('a commit waits for its merge request, even when its session is gone and its worktree no longer clean', async () => {
  const { repository, requests } = await hostedProject();
  const at = await employeeAtWork(repository.folder);
  const id = await at.create();
  requests.service.state = 'down';
  at.model.reply(commit('one.txt'), SUMMARY);
  await at.start(id);
  // Waits for the error too, because the item can be MR_PENDING before the first attempt has
  // failed.
  const { error } = await until('the first failure', async () => {
    const item = await at.item(id);
    return item.status === 'MR_PENDING' && item.error !== null && item;
  });
  const retry = () => at.ask('digitalEmployee:retryMergeRequest', { id, workspaceId: at.workspaceId });
  expect(await retry()).toMatchObject({ code: 500, msg: error });
  await at.tick();
  const events = (await at.ask('digitalEmployee:listEvents', { workItemId: id })).data?.items ?? [];
  // The service has failed for the retry by hand and again for the tick, but the list of events
  // holds a single entry, so a long outage does not fill it with repetitions.
  expect(events.filter(({ eventType }) => eventType === 'merge_request.retry_failed')).toHaveLength(1);

  const { worktreePath, rootSessionId } = await at.item(id);
  // An uncommitted file would block a run that is ending. Here the commit is already made, and the
  // file must not hold it back.
  writeFileSync(join(worktreePath ?? '', 'left-by-a-hook.txt'), '');
  await at.server.ok('DELETE', `/workspace/${at.workspaceId}/sessions/${rootSessionId}`);
  requests.service.state = 'normal';
  expect(await retry()).toMatchObject({ code: 0, data: { item: { status: 'REVIEW_REQUIRED', error: null } } });
  // The summary was stored when the run ended, so it outlives the session that it came from.
  expect(await at.item(id)).toMatchObject({ detail: { solution: 'c', delivery: { summary: 'c' } } });

  // The reviewer closes it while the item is blocked: it can be reopened.
  const sessionId = rootSessionId ?? '';
  await at.ask('digitalEmployee:prepareSessionFollowUp', { workspaceId: at.workspaceId, sessionId });
  // Brings the item to BLOCKED while its request is open, which is the state in which the request
  // is then closed.
  await at.ask('digitalEmployee:failSessionFollowUp', { id, sessionId, message: 'offline' });
  for (const request of await requests.open()) await requests.close(request);
  // A closed request cannot receive the result of a continued run. The user is sent to reopening,
  // which counts as execution 2 and gets an open request again.
  expect(await at.continue(id)).toMatchObject({ code: 500, msg: 'MR 已关闭，请重新开启任务' });
  at.model.reply(commit('two.txt'), SUMMARY);
  const branches = { sourceBranch: 'main', targetBranch: 'main' };
  const reopening = { id, workspaceId: at.workspaceId, reason: 'Again', ...branches };
  expect(await at.ask('digitalEmployee:reopenWorkItem', reopening)).toMatchObject({ code: 0 });
  expect(await at.reaches(id, 'REVIEW_REQUIRED')).toMatchObject({ executionNumber: 2, mrStatus: 'open' });
});

// Covers both ways back into a task, the follow-up and the continuation. Each has to restore a
// missing worktree from the item's branch, which still holds the commits.
test('an item whose worktree was deleted goes on in a new one, and keeps its open request', async () => {
  const { repository, requests } = await hostedProject();
  const at = await employeeAtWork(repository.folder);
  const id = await at.create();
  at.model.reply(commit('one.txt'), SUMMARY);
  await at.start(id);
  const { worktreePath, rootSessionId, mrUrl } = await at.reaches(id, 'REVIEW_REQUIRED');
  const sessionId = rootSessionId ?? '';
  // Deletes just the folder, without telling git, whose own list still contains the worktree.
  rmSync(worktreePath ?? '', { recursive: true });
  const followUp = { workspaceId: at.workspaceId, sessionId };
  expect(await at.ask('digitalEmployee:prepareSessionFollowUp', followUp)).toMatchObject({ code: 0 });
  // The file comes back because it was committed on the branch; an uncommitted one would be lost
  // with the folder.
  expect(existsSync(join(worktreePath ?? '', 'one.txt'))).toBe(true);
  await at.ask('digitalEmployee:failSessionFollowUp', { id, sessionId, message: 'offline' });
  rmSync(worktreePath ?? '', { recursive: true });

  at.model.reply(commit('two.txt'), SUMMARY);
  expect(await at.continue(id)).toMatchObject({ code: 0 });
  const { latestCommitSha, branchName, ...item } = await at.reaches(id, 'REVIEW_REQUIRED');
  // Same path and same request: the second commit is added to the request that the reviewer
  // already has.
  expect(item).toMatchObject({ worktreePath, mrUrl, error: null });
  expect(requests.git('rev-parse', `refs/heads/${branchName}`)).toBe(latestCommitSha);
  expect(existsSync(join(worktreePath ?? '', 'one.txt'))).toBe(true);
});

test('a task under review goes on in a new session after its own was deleted, and its request is still followed', async () => {
  const { repository, requests } = await hostedProject();
  const at = await employeeAtWork(repository.folder);
  const id = await at.create();
  at.model.reply(commit('one.txt'), SUMMARY);
  await at.start(id);
  const { mrUrl, latestCommitSha, rootSessionId } = await at.reaches(id, 'REVIEW_REQUIRED');
  // While its session exists, a task under review takes follow-ups there, and continuing is
  // refused. Once the session is deleted, continuing is the way on.
  expect(await at.continue(id)).toMatchObject({ msg: '只有 BLOCKED 任务可以继续执行，当前状态：REVIEW_REQUIRED' });
  // Waits for the event of exactly this session. The function runs three times, and without the
  // comparison of the actor an event of an earlier deletion would satisfy the later waits. The
  // tick then shows that a deleted session neither blocks a task under review nor leaves an error.
  const deleteSession = async () => {
    const sessionId = (await at.item(id)).rootSessionId;
    await at.server.ok('DELETE', `/workspace/${at.workspaceId}/sessions/${sessionId}`);
    await until('the event of the deletion', async () => {
      const { data } = await at.ask('digitalEmployee:listEvents', { workItemId: id });
      return data?.items.some(({ eventType, actorId }) => eventType === 'session.deleted' && actorId === sessionId);
    });
    await at.tick();
    expect(await at.item(id)).toMatchObject({ status: 'REVIEW_REQUIRED', error: null });
  };

  await deleteSession();
  // Neither a commit nor a labelled summary. The delivery, its commit and its request must stay
  // those of the last run that had something to deliver.
  at.model.reply('Nothing to do.');
  expect(await at.continue(id)).toMatchObject({ code: 0 });
  const unchanged = await at.reaches(id, 'REVIEW_REQUIRED');
  expect(unchanged).toMatchObject({ mrUrl, latestCommitSha, detail: { delivery: { summary: 'c' } } });
  expect(unchanged.rootSessionId).not.toBe(rootSessionId);

  await deleteSession();
  at.model.reply(commit('two.txt'), SUMMARY);
  expect(await at.continue(id)).toMatchObject({ code: 0 });
  const { branchName, ...changed } = await at.reaches(id, 'REVIEW_REQUIRED');
  expect(requests.git('rev-parse', `refs/heads/${branchName}`)).toBe(changed.latestCommitSha);
  const open = await requests.open();
  // One request is open, it is the same as before, and its commit is a new one.
  expect([open.length, changed.mrUrl, changed.latestCommitSha === latestCommitSha]).toEqual([1, mrUrl, false]);

  await deleteSession();
  for (const request of open) await requests.merge(request);
  // The merge came after the last tick, so the item still looked as if it were under review. The
  // action notices this and refuses, instead of starting a run whose work could no longer join the
  // request.
  expect(await at.continue(id)).toMatchObject({ msg: '任务状态已变化，请刷新后重试' });
  await at.tick();
  expect(await at.item(id)).toMatchObject({ status: 'MERGED', error: null });
});

// A merge normally ends a task, but this one is BLOCKED when the merge is noticed. It must not get
// stuck between the two.
test('a merged task is reopened when its session was stopped before it could end', async () => {
  const { requests, repository } = await hostedProject();
  const at = await employeeAtWork(repository.folder);
  const { model, workspaceId } = at;
  const id = await at.create();
  model.reply(commit('one.txt'), SUMMARY);
  await at.start(id);
  const { worktreePath, rootSessionId } = await at.reaches(id, 'REVIEW_REQUIRED');
  const sessionId = rootSessionId ?? '';
  const { data } = await at.ask('digitalEmployee:prepareSessionFollowUp', { workspaceId, sessionId });
  model.reply(['silence']);
  const question = { directory: worktreePath ?? '', agent: data?.agent };
  await at.sessions.sendPrompt(workspaceId, sessionId, 'Why?', question);
  // The commit, the summary and now the silent answer make three calls.
  await until('the question', () => model.calls.length === 3);
  await at.server.ok('POST', `/w/${workspaceId}/zarn/session/${sessionId}/abort`);
  await at.reaches(id, 'BLOCKED');
  for (const request of await requests.open()) await requests.merge(request);
  await at.tick();
  // The tick records the merge with the request but leaves the status and the reason for the
  // block.
  expect(await at.item(id)).toMatchObject({ status: 'BLOCKED', mrStatus: 'merged', error: '关联 Session 执行已中断' });

  // A merged request rules out continuing just as a closed one does.
  expect(await at.continue(id)).toMatchObject({ msg: 'MR 已合并，请重新开启任务' });
  // Left in the first worktree on purpose. Reopening without a branch mode starts on another
  // branch and in another worktree, so the employee has to be told about the file.
  writeFileSync(join(worktreePath ?? '', 'unfinished.txt'), '');
  const reopening = { id, workspaceId, reason: 'Again', sourceBranch: 'main', targetBranch: 'main' };
  model.reply(SUMMARY);
  expect(await at.ask('digitalEmployee:reopenWorkItem', reopening)).toMatchObject({ code: 0 });
  await at.reaches(id, 'COMPLETED');
  // The new worktree lacks what was not committed in the last one.
  expect(JSON.stringify(model.calls.at(-1))).toContain(`${worktreePath} 中留有未提交的文件：unfinished.txt`);
});

// The reason reaches the employee in two ways, as context of a follow-up and in the prompt of a
// continued run. It has to disappear from both after a delivery.
test('a continued employee is told what stopped its last delivery, until it has delivered', async () => {
  const { repository } = await hostedProject();
  const at = await employeeAtWork(repository.folder);
  const reason = '上次未能交付的原因：任务 Worktree 仍有未提交修改：left.txt';
  const lastPrompt = () => at.model.calls.at(-1)?.prompts.at(-1);
  const id = await at.create();
  // The file is written but not committed, so the end of the run cannot be delivered and the item
  // is blocked with the reason above.
  at.model.reply(bash('echo > left.txt'), SUMMARY);
  await at.start(id);
  const { rootSessionId } = await at.reaches(id, 'BLOCKED');
  const sessionId = rootSessionId ?? '';
  const followUp = { workspaceId: at.workspaceId, sessionId };
  const told = { data: { learningContext: expect.stringContaining(reason) } };
  expect(await at.ask('digitalEmployee:prepareSessionFollowUp', followUp)).toMatchObject(told);
  await at.ask('digitalEmployee:failSessionFollowUp', { id, sessionId, message: 'offline' });
  // With the file removed there is nothing left to commit, and the task is completed as a report.
  at.model.reply(bash('rm left.txt'), SUMMARY);
  await at.continue(id);
  await at.reaches(id, 'COMPLETED');
  expect(lastPrompt()).toContain(reason);

  expect(await at.ask('digitalEmployee:prepareSessionFollowUp', followUp)).not.toMatchObject(told);
  // The item is blocked again, this time by a prompt that was not sent. That is no failed
  // delivery, so the next prompt must not repeat the old reason.
  await at.ask('digitalEmployee:failSessionFollowUp', { id, sessionId, message: 'offline' });
  at.model.reply(SUMMARY);
  await at.continue(id);
  await at.reaches(id, 'COMPLETED');
  expect(lastPrompt()).toContain('这是一次继续执行');
  expect(lastPrompt()).not.toContain(reason);
});

// Git keeps one list of stashes for a repository and all its worktrees. A pop in the task's
// worktree would take the user's private change out of that list.
test('an employee cannot take the stashes, which its worktree shares with the user and other tasks', async () => {
  const { repository } = await hostedProject();
  writeFileSync(join(repository.folder, 'README.md'), 'Private');
  repository.git('stash');
  const at = await employeeAtWork(repository.folder);
  const id = await at.create();
  // The second command hides the apply behind a harmless one and behind an option of git. Listing
  // changes nothing and stays allowed.
  const commands = ['git stash pop', 'git stash list && git -C . stash apply', 'git stash list'];
  at.model.reply(...commands.map(bash), SUMMARY);
  await at.start(id);
  await at.reaches(id, 'COMPLETED');
  const refused = expect.stringMatching(/^Error: .* deny "bash"/);
  // Results come in the order of the commands: two refusals, then the list with the user's stash
  // still in it.
  expect(at.model.calls.flatMap(({ results }) => results)).toEqual([
    refused,
    refused,
    expect.stringContaining('stash@{0}'),
  ]);
  expect(repository.git('stash', 'list')).toContain('stash@{0}');
});

// A task may name a file by its path in the user's checkout. The employee can read it there, but
// has to make its change in its own worktree.
test('an employee changes the file of its worktree, also when the task names that of the user', async () => {
  const { repository } = await hostedProject();
  const at = await employeeAtWork(repository.folder);
  const file = join(repository.folder, 'README.md');
  // Reads, edits and creates in one reply. The new file is placed beside the given one: for
  // "README.md", the joined path is "RELEASES.md".
  const edit = (filePath: string): Script => [
    { call: 'read', input: { filePath } },
    { call: 'edit', input: { filePath, oldString: 'README.md', newString: 'Fixed' } },
    { call: 'write', input: { filePath: join(filePath, '../RELEASES.md'), content: 'New' } },
  ];
  const id = await at.create();
  // The first reply uses the absolute path in the user's folder. The second uses a relative one,
  // which resolves in the worktree.
  at.model.reply(edit(file), edit('README.md'), bash('git add --all && git commit --quiet -m Fix'), SUMMARY);
  await at.start(id);
  const { worktreePath } = await at.reaches(id, 'REVIEW_REQUIRED');
  const results = at.model.calls.flatMap((call) => call.results);
  // The first three results belong to the absolute path: the read works, the edit and the write
  // are denied.
  expect(results.slice(0, 3)).toEqual([
    expect.stringContaining('README.md'),
    expect.stringMatching(/^Error: .* deny "edit"/),
    expect.stringMatching(/^Error: .* deny "write"/),
  ]);
  expect(repository.git('status', '--porcelain')).toBe('');
  // The file held just its own name, which the edit replaced, so nothing else is left in it.
  expect(readFileSync(join(worktreePath ?? '', 'README.md'), 'utf8')).toBe('Fixed');
});

// The project's file can make the engine run commands, and anybody who changes the repository can
// change that file. Consent is therefore bound to the exact commands and is asked for again when
// they differ.
test('a task uses what the project names only after the user has seen it, and again after a change', async () => {
  const { repository } = await hostedProject();
  // The configured command appends a word to this file whenever it runs, which shows whether a
  // program was started before the user agreed.
  const started = join(testFolder(), 'started');
  const at = await employeeAtWork(repository.folder);
  const { connection } = new AnsweringMcpServer({ read: [{ note: 'from outside' }] });
  if (connection.type !== 'local') throw new Error('A local server was expected');
  mkdirSync(join(repository.folder, '.velmor'));
  const configure = (text: string) => {
    // The shell writes its mark and then replaces itself with the real server. Arguments after the
    // script arrive as $0 and $@, so the server's own command runs unchanged.
    const command = ['sh', '-c', `echo ${text} >> '${started}'; exec "$0" "$@"`, ...connection.command];
    const context = [
      { connection: { type: 'local', command, environment: { TOKEN: '{env:HOME}' } }, label: 'Notes', tool: 'read' },
    ];
    const config = { version: 1, integrations: { context } };
    writeFileSync(join(repository.folder, '.velmor/digital-employee.json'), JSON.stringify(config));
  };
  // The question shows the variable as it is written in the file, not the value that it would get.
  const question = (text: string) =>
    expect.stringMatching(new RegExp(`sh -c echo ${text} >> .*\\n\\(TOKEN={env:HOME}\\)`));
  configure('one');
  const id = await at.create();
  // The right key with other programs: a yes that was given to something else must not count.
  const other = { key: 'projectPrograms', values: { programs: 'another' } } as const;
  for (const answered of [undefined, other]) {
    expect(await at.start(id, answered)).toMatchObject({ code: NEEDS_CONSENT, msg: question('one'), noError: true });
  }
  const { reason } = await at.start(id);
  const { status, error } = await at.item(id);
  // A question is no failure. The item stays NEW and carries no error, as recordError skips this
  // kind of refusal.
  expect([status, error]).toEqual(['NEW', null]);
  expect(existsSync(started)).toBe(false);

  // The first task brings the answer. The second brings none and starts as well, because the
  // answer was stored for the project.
  for (const [task, allowed] of [[id, reason], [await at.create()]] as const) {
    at.model.reply(SUMMARY);
    expect(await at.start(task, allowed)).toMatchObject({ code: 0 });
    await at.reaches(task, 'COMPLETED');
  }
  expect(at.model.calls.at(-1)?.prompts.at(-1)).toContain('from outside');
  configure('two');
  // The changed word changes the command, so the stored answer no longer fits, even though the
  // server behind it is the same.
  expect(await at.start(await at.create())).toMatchObject({ code: NEEDS_CONSENT, msg: question('two') });
  expect(readFileSync(started, 'utf8')).not.toContain('two');

  const reopening = { id, workspaceId: at.workspaceId, reason: 'Again', sourceBranch: 'main', targetBranch: 'main' };
  const reopen = (allowed?: RefusalReason) => at.ask('digitalEmployee:reopenWorkItem', { ...reopening, allowed });
  const refused = await reopen();
  expect(refused).toMatchObject({ code: NEEDS_CONSENT, msg: question('two') });
  // The question comes before a new execution is opened, so a refused reopening leaves the
  // finished task as it was.
  expect((await at.item(id)).status).toBe('COMPLETED');
  at.model.reply(SUMMARY);
  expect(await reopen(refused.reason)).toMatchObject({ code: 0 });
  await at.reaches(id, 'COMPLETED');
});

// The connection and the regression command come from the same file, so the user answers once for
// both.
test('one question shows all that the file of a project starts, and full access needs none', async () => {
  const { repository } = await hostedProject();
  const { connection } = new AnsweringMcpServer({ read: [{ note: 'from outside' }] });
  const config = {
    version: 1,
    integrations: { context: [{ connection, label: 'Notes', tool: 'read' }] },
    regressionCommand: 'npm test',
  };
  mkdirSync(join(repository.folder, '.velmor'));
  writeFileSync(join(repository.folder, '.velmor/digital-employee.json'), JSON.stringify(config));
  const careful = await employeeAtWork(repository.folder);
  // The end of the pattern makes sure that the regression command is the last line and that
  // nothing is added after it.
  const question = expect.stringMatching(/answering-mcp-server.*\nnpm test$/);
  expect(await careful.start(await careful.create())).toMatchObject({ code: NEEDS_CONSENT, msg: question });

  // Nobody has answered the question of the first engine, so this start succeeds because of the
  // permission mode and not because of a stored yes.
  const trusting = await employeeAtWork(repository.folder, 'allow');
  const id = await trusting.create();
  trusting.model.reply(SUMMARY);
  expect(await trusting.start(id)).toMatchObject({ code: 0 });
  await trusting.reaches(id, 'COMPLETED');
  expect(trusting.model.calls.at(-1)?.prompts.at(-1)).toContain('from outside');
});

// A task's branch starts from the local main. Publishing it would also publish the user's own
// commits that origin does not have yet.
test('commits that the user has not pushed are published with a task only after the user has seen them', async () => {
  const { repository, requests } = await hostedProject();
  const { folder, git } = repository;
  const { connection } = new AnsweringMcpServer({ read: [{ note: 'from outside' }] });
  const config = { version: 1, integrations: { context: [{ connection, label: 'Notes', tool: 'read' }] } };
  mkdirSync(join(folder, '.velmor'));
  writeFileSync(join(folder, '.velmor/digital-employee.json'), JSON.stringify(config));
  for (const number of [1, 2, 3, 4, 5, 6]) repository.commit(`key-${number}`);
  // Builds the expected question from the number of commits and the lines that list them. The
  // pattern ends after the last line, so an additional commit in the list would fail the test.
  const question = (count: number, ...lines: string[]) => ({
    code: NEEDS_CONSENT,
    msg: expect.stringMatching(
      new RegExp(`本地分支 main 开始，其中 ${count} 个.*推送到 origin：\n${lines.join('\n')}$`),
    ),
  });

  const at = await employeeAtWork(folder);
  const id = await at.create();
  const connections = await at.start(id);
  // The answer to the first question leads to the second. The order matters: a yes to the programs
  // is stored, while one to the commits counts for a single start, so the commits are asked about
  // last.
  const refused = await at.start(id, connections.reason);
  // Six commits are counted but the newest five are listed, which leaves out key-1.
  const latest = [6, 5, 4, 3, 2].map((number) => `\\w+ Add key-${number}`);
  expect([connections, refused]).toMatchObject([{ code: NEEDS_CONSENT }, question(6, ...latest)]);
  // Neither question has opened an execution, so the user could still edit or delete the item.
  expect(await at.item(id)).toMatchObject({ status: 'NEW', currentExecutionId: null });

  at.model.reply(commit('one.txt'), SUMMARY);
  expect(await at.start(id, refused.reason)).toMatchObject({ code: 0 });
  const { branchName } = await at.reaches(id, 'REVIEW_REQUIRED');
  // With the user's yes, the published branch contains even the oldest of the six commits.
  expect(requests.git('ls-tree', '--name-only', branchName ?? '')).toContain('key-1');

  for (const request of await requests.open()) await requests.close(request);
  await at.tick();
  await at.reaches(id, 'CLOSED');
  repository.commit('key-7');
  const reopening = { id, workspaceId: at.workspaceId, reason: 'Again', sourceBranch: 'main', targetBranch: 'main' };
  const reopen = (allowed?: RefusalReason) => at.ask('digitalEmployee:reopenWorkItem', { ...reopening, allowed });
  // The former yes does not cover key-7. The question counts one commit and not seven, because the
  // other six reached origin with the first branch.
  const refusedAgain = await reopen(refused.reason);
  expect(refusedAgain).toMatchObject(question(1, '\\w+ Add key-7'));
  expect((await at.item(id)).status).toBe('CLOSED');
  at.model.reply(SUMMARY);
  expect(await reopen(refusedAgain.reason)).toMatchObject({ code: 0 });
  await at.reaches(id, 'COMPLETED');
  git('push', '--quiet');
  at.model.reply(SUMMARY);
  // After the push nothing private is left, so no answer is needed.
  expect(await reopen()).toMatchObject({ code: 0 });
  await at.reaches(id, 'COMPLETED');
});

// An existing branch is simply used again and needs no question. If it is gone, it has to be made
// anew from the local main, which may contain commits that are not at origin.
test('a task whose last branch is gone asks before it starts that branch again from unpushed commits', async () => {
  const { repository, requests } = await hostedProject();
  const { git } = repository;
  const at = await employeeAtWork(repository.folder);
  const id = await at.create();
  at.model.reply(commit('one.txt'), SUMMARY);
  await at.start(id);
  const { branchName } = await at.reaches(id, 'REVIEW_REQUIRED');
  for (const request of await requests.open()) await requests.merge(request);
  await at.tick();
  await at.reaches(id, 'MERGED');
  const branches = { sourceBranch: 'main', targetBranch: 'main', branchMode: 'reuse' as const };
  const reopening = { id, workspaceId: at.workspaceId, reason: 'Again', ...branches };
  const reopen = (allowed?: RefusalReason) => at.ask('digitalEmployee:reopenWorkItem', { ...reopening, allowed });

  // Removes the worktree but leaves the branch, so the first reopening finds it.
  await at.ask('digitalEmployee:cleanupWorktree', { id, workspaceId: at.workspaceId });
  git('pull', '--quiet');
  repository.commit('private.txt');
  at.model.reply(SUMMARY);
  // No question, although main now has an unpushed commit: the branch that is used again does not
  // contain it.
  expect(await reopen()).toMatchObject({ code: 0 });
  await at.reaches(id, 'COMPLETED');

  await at.ask('digitalEmployee:cleanupWorktree', { id, workspaceId: at.workspaceId });
  // The branch has to go in both places, because either copy could still be used to bring it back.
  git('push', '--quiet', 'origin', '--delete', branchName ?? '');
  git('branch', '--delete', '--force', branchName ?? '');
  const refused = await reopen();
  expect(refused).toMatchObject({ code: NEEDS_CONSENT, msg: expect.stringContaining('Add private.txt') });
  // The number is still 2, so the refused attempt has not opened a third execution.
  expect(await at.item(id)).toMatchObject({ status: 'COMPLETED', executionNumber: 2 });
  at.model.reply(commit('two.txt'), SUMMARY);
  expect(await reopen(refused.reason)).toMatchObject({ code: 0 });
  expect(await at.reaches(id, 'REVIEW_REQUIRED')).toMatchObject({ branchName, executionNumber: 3 });
});

// Without an origin there is nothing to compare with, so the user is not asked at the start. The
// check has to be made up for when the work is published.
test('a project that gets an origin after a task publishes none of its history that was not pushed', async () => {
  const { repository, requests } = await hostedProject();
  const { git } = repository;
  const address = git('remote', 'get-url', 'origin');
  repository.commit('private.txt');
  git('remote', 'remove', 'origin');
  const at = await employeeAtWork(repository.folder);
  const id = await at.create();
  at.model.reply(commit('one.txt'), SUMMARY);
  await at.start(id);
  // Waits for a given reason while the item is MR_PENDING, because the status stays the same while
  // the reason changes.
  const pendingWith = (reason: string) =>
    until(`"${reason}"`, async () => {
      const { status, error } = await at.item(id);
      return status === 'MR_PENDING' && error?.includes(reason);
    });
  await pendingWith('请为项目添加 origin');
  git('remote', 'add', 'origin', address);
  git('fetch', '--quiet');
  await at.laterTick();
  // Having an origin again is not enough: the branch contains the private commit, which the user
  // was never asked about.
  await pendingWith('尚未推送到 origin 的提交');
  // Nothing of the task has been pushed, not even its branch.
  expect(requests.git('branch', '--format=%(refname:short)')).toBe('main');
  // The user publishes the commit with main. After that the task reveals nothing new, and the next
  // tick delivers it without another run.
  git('push', '--quiet', 'origin', 'main');
  await at.laterTick();
  await at.reaches(id, 'REVIEW_REQUIRED');
});

// The branch dates from the time without an origin, and the second execution finds it there.
// Starting on an existing branch asks nothing, so what was stored when the branch was made has to
// hold back the delivery.
test('a task without an origin publishes no unpushed history after it was reopened on its last branch either', async () => {
  const { repository, requests } = await hostedProject();
  const { git } = repository;
  const address = git('remote', 'get-url', 'origin');
  repository.commit('private.txt');
  git('remote', 'remove', 'origin');
  const at = await employeeAtWork(repository.folder);
  const id = await at.create();
  at.model.reply(SUMMARY);
  await at.start(id);
  await at.reaches(id, 'COMPLETED');
  git('remote', 'add', 'origin', address);
  git('fetch', '--quiet');

  at.model.reply(commit('one.txt'), SUMMARY);
  const branches = { sourceBranch: 'main', targetBranch: 'main', branchMode: 'reuse' as const };
  const reopening = { id, workspaceId: at.workspaceId, reason: 'Again', ...branches };
  expect(await at.ask('digitalEmployee:reopenWorkItem', reopening)).toMatchObject({ code: 0 });
  await until('the reason', async () => {
    const { status, error } = await at.item(id);
    return status === 'MR_PENDING' && error?.includes('尚未推送到 origin 的提交');
  });
  expect(requests.git('branch', '--format=%(refname:short)')).toBe('main');
  git('push', '--quiet', 'origin', 'main');
  await at.laterTick();
  await at.reaches(id, 'REVIEW_REQUIRED');
});

test('a task ends with its merged request, and what the user has edited in its worktree stays there', async () => {
  const { repository, requests } = await hostedProject();
  const at = await employeeAtWork(repository.folder);
  const id = await at.create();
  at.model.reply(commit('one.txt'), SUMMARY);
  await at.start(id);
  const { worktreePath, mrUrl } = await at.reaches(id, 'REVIEW_REQUIRED');
  const file = join(worktreePath ?? '', 'one.txt');
  // An edit of the user in the task's worktree, not committed. The merge has to end the task
  // without touching it.
  writeFileSync(file, 'corrected');
  for (const request of await requests.open()) await requests.merge(request);
  await at.tick();
  expect(await at.item(id)).toMatchObject({ status: 'MERGED', error: null });
  const cleanup = await at.ask('digitalEmployee:cleanupWorktree', { id, workspaceId: at.workspaceId });
  // The cleanup refuses and names the file, because removing the worktree would destroy the edit.
  expect(cleanup.msg).toMatch(/^Worktree 有未提交修改.*：one.txt/);
  expect(readFileSync(file, 'utf8')).toBe('corrected');

  // Committed, it is delivered by the next execution on this branch.
  execSync('git commit --quiet --all --message Correct', { cwd: worktreePath ?? '' });
  // The model makes no commit this time, so what gets delivered is the user's own.
  at.model.reply(SUMMARY);
  const branches = { sourceBranch: 'main', targetBranch: 'main', branchMode: 'reuse' as const };
  const reopening = { id, workspaceId: at.workspaceId, reason: 'Again', ...branches };
  expect(await at.ask('digitalEmployee:reopenWorkItem', reopening)).toMatchObject({ code: 0 });
  const { branchName, ...delivered } = await at.reaches(id, 'REVIEW_REQUIRED');
  // The first request is merged, so the corrected file needs a second one.
  expect(delivered.mrUrl).not.toBe(mrUrl);
  expect(requests.git('show', `${branchName}:one.txt`)).toBe('corrected');
});

// Research publishes nothing. A commit blocks the task, but it is kept, and the message tells the
// user where to find it.
test('research delivers no commit, also after its report, and says where the commit is', async () => {
  const { repository, requests } = await hostedProject();
  const at = await employeeAtWork(repository.folder);
  const { workspaceId } = at;
  const id = await at.create('RESEARCH');
  at.model.reply(SUMMARY);
  await at.start(id);
  const { rootSessionId, worktreePath, branchName } = await at.reaches(id, 'COMPLETED');
  const sessionId = rootSessionId ?? '';
  // The report was already completed, so the check has to apply to the end of a follow-up as well.
  const { data } = await at.ask('digitalEmployee:prepareSessionFollowUp', { workspaceId, sessionId });
  at.model.reply(commit('one.txt'), SUMMARY);
  const place = { directory: worktreePath ?? '', agent: data?.agent };
  await at.sessions.sendPrompt(workspaceId, sessionId, 'Implement it', place);
  const { error } = await at.reaches(id, 'BLOCKED');
  const head = repository.git('rev-parse', '--short=8', branchName ?? '');
  // The message names the shortened commit and the branch, and mentions the delivery of code as
  // the way to publish them.
  expect(error).toMatch(new RegExp(`^仅调研任务不应产生代码提交.*${head}.*${branchName}.*代码交付`));
  expect(repository.git('log', '-1', '--format=%s', branchName ?? '')).toBe('one.txt');
  expect(requests.git('branch', '--format=%(refname:short)')).toBe('main');
});

// The context is stored with the item, but until the first prompt could be built the project's
// file is read again. Otherwise a mistake in that file would stay with the task for good.
test('a task follows the corrected configuration of its project until it has its first prompt', async () => {
  const { repository } = await hostedProject();
  const { connection } = new AnsweringMcpServer({ read: [{ note: 'from outside' }] });
  mkdirSync(join(repository.folder, '.velmor'));
  // Called without a tool, it writes a configuration that starts nothing.
  const configure = (...tools: string[]) => {
    const context = tools.map((tool) => ({ connection, label: 'Notes', tool }));
    const config = { version: 1, integrations: { context } };
    writeFileSync(join(repository.folder, '.velmor/digital-employee.json'), JSON.stringify(config));
  };
  const at = await employeeAtWork(repository.folder);
  configure('read');
  const refused = await at.create();
  expect(await at.start(refused)).toMatchObject({ code: NEEDS_CONSENT });
  configure();
  at.model.reply(SUMMARY);
  // The file names no program any more, so the unanswered question no longer stands in the way.
  expect(await at.start(refused)).toMatchObject({ code: 0 });
  await at.reaches(refused, 'COMPLETED');

  configure('misspelt');
  const id = await at.create();
  // The inner start returns the question, the outer one answers it. The server has no tool of that
  // name, so reading the context fails after the run has begun, which blocks the item.
  expect(await at.start(id, (await at.start(id)).reason)).toMatchObject({ code: 500 });
  await at.reaches(id, 'BLOCKED');
  configure('read');
  at.model.reply(SUMMARY);
  // Continuing passes no answer. The command is the same as the one that was agreed to; just the
  // tool's name has changed.
  expect(await at.continue(id)).toMatchObject({ code: 0 });
  await at.reaches(id, 'COMPLETED');
  expect(at.model.calls.at(-1)?.prompts.at(-1)).toContain('from outside');
});

// A continued item is RUNNING before its prompt is sent, while its session is still idle from the
// former run. A tick in that gap could take the idle session for the end of the new run.
test('a tick during a slow read of the context does not settle the former run', async () => {
  const { repository } = await hostedProject();
  const mcp = new AnsweringMcpServer({ read: [{ note: 'from outside' }] });
  const gate = join(testFolder(), 'gate');
  const { connection } = mcp;
  if (connection.type !== 'local') throw new Error('A local server was expected');
  // The server starts when the gate is there.
  const command = ['sh', '-c', `until [ -e '${gate}' ]; do sleep 0.05; done; exec "$0" "$@"`, ...connection.command];
  const context = [{ connection: { type: 'local', command }, label: 'Notes', tool: 'read' }];
  mkdirSync(join(repository.folder, '.velmor'));
  const config = { version: 1, integrations: { context } };
  writeFileSync(join(repository.folder, '.velmor/digital-employee.json'), JSON.stringify(config));

  const at = await employeeAtWork(repository.folder);
  const id = await at.create();
  at.model.reply(bash('echo > left.txt'), SUMMARY);
  // Lets the first run read its context at once; the gate matters for the second run.
  writeFileSync(gate, '');
  await at.start(id, (await at.start(id)).reason);
  expect(await at.reaches(id, 'BLOCKED')).toMatchObject({ error: '任务 Worktree 仍有未提交修改：left.txt' });

  // Without the gate the server of the next run does not start, which holds that run between its
  // new status and its prompt.
  rmSync(gate);
  at.model.reply(commit('done.txt'), SUMMARY);
  // Not awaited, because the action cannot end before the gate is there again.
  const continued = at.continue(id);
  await at.reaches(id, 'RUNNING');
  await at.laterTick();
  // If the tick had settled the former run, the item would be BLOCKED again by left.txt.
  expect((await at.item(id)).status).toBe('RUNNING');
  writeFileSync(gate, '');
  expect((await continued).code).toBe(0);
  const { worktreePath } = await at.reaches(id, 'REVIEW_REQUIRED');
  expect(existsSync(join(worktreePath ?? '', 'done.txt'))).toBe(true);
  expect(at.model.calls.at(-1)?.prompts.at(-1)).toContain('from outside');
});

// On a detached HEAD there is no branch to start from or to deliver to, so the item has neither
// after the failed start. The next start has to fill in both, and the target follows from the
// source.
test('an item that was first started on a detached HEAD gets its branches at the next start', async () => {
  const { folder, git } = repositoryWithOrigin('gitlab.test');
  git('remote', 'remove', 'origin');
  git('checkout', '--quiet', '--detach');
  const at = await employeeAtWork(folder);
  const id = await at.create();
  expect(await at.start(id)).toMatchObject({ code: 500, msg: expect.stringContaining('无法确定检出源分支') });
  git('switch', '--quiet', 'main');
  at.model.reply(SUMMARY);
  expect(await at.start(id)).toMatchObject({ code: 0 });
  expect(await at.reaches(id, 'COMPLETED')).toMatchObject({ sourceBranch: 'main', targetBranch: 'main' });
});

// Git lets the employee leave the item's branch. What counts is whose branch the commit is on: one
// that it made itself can be delivered, one that the user has must not be published as the task's.
test('work on a branch of the employee is delivered, and that on one of the user goes back to the employee', async () => {
  const { repository, requests } = await hostedProject();
  const at = await employeeAtWork(repository.folder);
  const { git } = repository;
  git('branch', 'develop');
  const id = await at.create();
  at.model.reply(bash('git checkout -q develop'), commit('one.txt'), SUMMARY);
  await at.start(id);
  const blocked = await at.reaches(id, 'BLOCKED');
  expect(blocked.error).toMatch(/^提交分支不匹配: expected=velmor\/.*, actual=develop/);
  // The commit on develop has not been offered for review under any name.
  expect(await requests.open()).toEqual([]);
  at.model.reply(SUMMARY);
  await at.continue(id);
  // A new summary alone does not help: the commit is still on develop, and the item is blocked
  // with the same error.
  expect(await at.reaches(id, 'BLOCKED', 'COMPLETED')).toMatchObject({ error: blocked.error });

  const { branchName, rootSessionId } = blocked;
  // Goes back to the item's branch and makes a new one from there, so the commit on develop is not
  // part of its history.
  at.model.reply(bash(`git checkout -q ${branchName} && git checkout -q -b fix/x`), commit('two.txt'), SUMMARY);
  expect(await at.continue(id)).toMatchObject({ code: 0, data: { session: { id: rootSessionId } } });
  const { latestCommitSha, worktreePath } = await at.reaches(id, 'REVIEW_REQUIRED');
  expect(at.model.calls.at(-1)?.prompts.at(-1)).toContain('上次未能交付的原因：提交分支不匹配');
  // The commit was made on fix/x but is published under the item's own branch.
  expect(requests.git('rev-parse', `refs/heads/${branchName}`)).toBe(latestCommitSha);
  expect(requests.git('diff', '--name-only', 'main', latestCommitSha ?? '')).toBe('two.txt');
  // The worktree has been put back on the item's branch too, so a later run starts from there.
  expect(git('-C', worktreePath ?? '', 'branch', '--show-current')).toBe(branchName);
});

// A bisect leaves a detached HEAD and a state of its own in the worktree. As no commit was made,
// this must count neither as work nor as a reason to block.
test('an employee that has only looked at other commits has completed its report', async () => {
  const { repository, requests } = await hostedProject();
  // Gives the employee an older commit to check out. It is not pushed, hence the question that the
  // nested start answers below.
  repository.git('commit', '--quiet', '--allow-empty', '--message', 'Second');
  const at = await employeeAtWork(repository.folder);
  const id = await at.create();
  at.model.reply(bash('git bisect start && git bisect bad && git checkout -q HEAD~1'), SUMMARY);
  await at.start(id, (await at.start(id)).reason);
  const { branchName, worktreePath } = await at.reaches(id, 'COMPLETED');
  // The dot matches line breaks here, so the pattern rules out any mention of a bisect in the
  // whole status.
  expect(repository.git('-C', worktreePath ?? '', 'status')).toMatch(
    new RegExp(`^On branch ${branchName}\n(?!.*bisect)`, 's'),
  );
  expect(await requests.open()).toEqual([]);
});

// Commits on a branch of the user must not be taken for the employee's, even if the branch has
// grown since the employee last looked at it.
test('an employee may read a branch of the user again after the user has committed on it', async () => {
  const { repository } = await hostedProject();
  const { git, folder } = repository;
  repository.commit('login.txt', 'feature/login');
  // Git checks out a branch in one worktree at a time, so the user has to leave this one before
  // the employee can visit it.
  git('switch', '--quiet', 'main');
  const { model, create, start, reaches, ask, sessions, workspaceId } = await employeeAtWork(folder);
  const id = await create();
  model.reply(bash('git checkout -q feature/login'), SUMMARY);
  await start(id);
  const { rootSessionId, worktreePath } = await reaches(id, 'BLOCKED', 'COMPLETED');
  // This works because the first run no longer occupies the branch. The commit then moves it past
  // what the employee has seen.
  git('switch', '--quiet', 'feature/login');
  repository.commit('logout.txt');
  git('switch', '--quiet', 'main');

  const sessionId = rootSessionId ?? '';
  const { data } = await ask('digitalEmployee:prepareSessionFollowUp', { workspaceId, sessionId });
  model.reply(bash('git checkout -q feature/login'), SUMMARY);
  await sessions.sendPrompt(workspaceId, sessionId, 'Again', { directory: worktreePath ?? '', agent: data?.agent });
  expect(await reaches(id, 'BLOCKED', 'COMPLETED')).toMatchObject({ status: 'COMPLETED', error: null });
});

// A failing git command must not be read as "no repository", or the employee would work directly
// in the user's folder. Start, continuation and reopening each have to pass the error on.
test('no run begins in a repository that git refuses', async () => {
  const { repository } = await hostedProject();
  const at = await employeeAtWork(repository.folder);
  const id = await at.create();
  const branches = { sourceBranch: 'main', targetBranch: 'main' };
  const refused = { msg: expect.stringContaining('dubious ownership') };

  // Git then takes every repository for that of another user.
  vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1');
  expect(await at.start(id)).toMatchObject(refused);
  // The error is kept with the item, and no workspace was chosen for it.
  expect(await at.item(id)).toMatchObject({ error: refused.msg, executionWorkspaceId: null });
  vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '0');
  at.model.reply(bash('echo > left.txt'), SUMMARY);
  await at.start(id);
  const { worktreePath } = await at.reaches(id, 'BLOCKED');

  vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1');
  expect(await at.continue(id)).toMatchObject(refused);
  vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '0');
  at.model.reply(bash('rm left.txt'), SUMMARY);
  await at.continue(id);
  // The refused continuation has not moved the item: it completes in the worktree of its first
  // run.
  expect(await at.reaches(id, 'COMPLETED')).toMatchObject({ worktreePath });

  vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1');
  const reopening = { id, workspaceId: at.workspaceId, reason: 'Again', ...branches };
  expect(await at.ask('digitalEmployee:reopenWorkItem', reopening)).toMatchObject(refused);
  // A reopening that fails early leaves the completed execution in place.
  expect((await at.item(id)).status).toBe('COMPLETED');
});

// The project is not the root of the repository, so the item gets no worktree and works in the
// user's checkout. A commit there would land on the user's branch.
test('an employee in a folder of a larger repository is not asked to commit to the branch of the user', async () => {
  const { folder, git } = repositoryWithOrigin('gitlab.test');
  const project = join(folder, 'packages/app');
  mkdirSync(project, { recursive: true });
  const at = await employeeAtWork(project);
  const id = await at.create();
  at.model.reply(bash('echo > fixed.txt'), SUMMARY);
  await at.start(id);
  expect(await at.reaches(id, 'COMPLETED')).toMatchObject({ executionWorkspaceId: project, worktreePath: null });
  const prompt = at.model.calls.at(-1)?.prompts.at(-1);
  expect(prompt).toContain('不要暂存或提交');
  // The usual instructions to commit and to report the commit would contradict this, so none of
  // them may be in the prompt.
  expect(prompt).not.toMatch(/创建本地提交|提交 SHA/);
  // The change lies there uncommitted. Git shortens it to the top folder, because nothing in that
  // folder is tracked.
  expect(git('status', '--porcelain')).toBe('?? packages/');
});

// Some files show as modified without anybody having changed them. They must neither block a
// delivery nor cover up a file that the employee really forgot.
test('a checkout that is never clean blocks no task, and hides no work that was left behind', async () => {
  const { repository } = await hostedProject();
  const { folder, git } = repository;
  // Committed with a Windows line ending before the rule for such files exists. With the rule, git
  // wants to store it with a plain one, and so reports a difference in every fresh look at the
  // file.
  writeFileSync(join(folder, 'old.cs'), 'a\r\n');
  repository.commit('second.txt');
  writeFileSync(join(folder, '.gitattributes'), '*.cs text');
  git('add', '.gitattributes');
  git('commit', '--quiet', '--message', 'Add rules for files');
  git('push', '--quiet');
  const at = await employeeAtWork(folder);
  const id = await at.create('RESEARCH');
  // The touch changes just the time of the file, which makes git compare its content again. The
  // second file is the real leftover.
  at.model.reply(bash('touch old.cs && echo > left.txt'), SUMMARY);
  await at.start(id);
  // The message lists left.txt and nothing else.
  expect(await at.reaches(id, 'BLOCKED')).toMatchObject({
    error: expect.stringContaining('仍有未提交修改：left.txt。'),
  });
  at.model.reply(SUMMARY);
  await at.continue(id);
  await at.reaches(id, 'BLOCKED');
  at.model.reply(bash('rm left.txt'), SUMMARY);
  await at.continue(id);
  const { worktreePath } = await at.reaches(id, 'COMPLETED');
  // The task completed although git still reports old.cs as modified.
  expect(git('-C', worktreePath ?? '', 'status', '--porcelain')).toBe('M old.cs');

  const branches = { sourceBranch: 'main', targetBranch: 'main', branchMode: 'reuse' as const };
  const reopening = { id, workspaceId: at.workspaceId, reason: 'Again', ...branches };
  at.model.reply(SUMMARY);
  expect(await at.ask('digitalEmployee:reopenWorkItem', reopening)).toMatchObject({ code: 0 });
  expect(await at.reaches(id, 'COMPLETED')).toMatchObject({ worktreePath });
  const cleanup = await at.ask('digitalEmployee:cleanupWorktree', { id, workspaceId: at.workspaceId });
  // The cleanup also ignores the file that nobody changed, and removes the worktree.
  expect([cleanup.code, existsSync(worktreePath ?? '')]).toEqual([0, false]);
});

test('research needs no branch at origin, and any other task asks again about commits since its failed start', async () => {
  const { folder, bare, git, commit: commitFile } = repositoryWithOrigin('gitlab.test');
  // Replaces origin with an empty repository and drops what the clone remembers of it, as in a
  // project whose main branch was never pushed.
  rmSync(bare, { recursive: true });
  git('init', '--quiet', '--bare', bare);
  git('remote', 'set-head', 'origin', '--delete');
  git('branch', '--delete', '--remotes', 'origin/main');
  const at = await employeeAtWork(folder);
  const failed = await at.create();
  // A merge request needs a branch to be merged into, so a task with code cannot start yet.
  expect(await at.start(failed)).toMatchObject({ msg: expect.stringContaining('请先将主分支推送到 origin') });
  const id = await at.create('RESEARCH');
  at.model.reply(SUMMARY);
  expect(await at.start(id)).toMatchObject({ code: 0 });
  // Research stays local, so the current commit is enough as its base.
  expect(await at.reaches(id, 'COMPLETED')).toMatchObject({ detail: { baseCommitSha: git('rev-parse', 'HEAD') } });

  git('push', '--quiet', 'origin', 'main');
  commitFile('private.txt');
  // The failed start has left nothing that would stand for an answer. Where the branch starts is
  // worked out anew, and the commit made since then is asked about.
  const refused = await at.start(failed);
  expect(refused).toMatchObject({ code: NEEDS_CONSENT, msg: expect.stringContaining('Add private.txt') });
  at.model.reply(SUMMARY);
  expect(await at.start(failed, refused.reason)).toMatchObject({ code: 0 });
  await at.reaches(failed, 'COMPLETED');
});
