/*
 * Calls the digital employee's actions by their request names and checks the answers against the
 * rows that the program stored. One helper gives every test its own user, with a project in a new
 * Git repository and a scripted model that reports without being told to. Each test is one long
 * sequence on the same workspace: a step leaves the state, key or session that later steps need,
 * so lines cannot be moved or dropped on their own. Refusals come back as a code and a message,
 * not as exceptions, and are compared like any other answer.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testFolder } from '../../packages/main/core/testing/test-folder.ts';
import { AnsweringMcpServer } from '../../packages/main/digital-employee/testing/answering-mcp-server.ts';
import { until } from '../../shared/testing/until.ts';
import { recordingBrowser } from '../settings/testing/recording-browser.ts';
import type { ProgramOptions } from '../testing/running-program.ts';
import { employerOf } from './testing/employer.ts';
import { StoredRows } from './testing/stored-rows.ts';

/**
 * Parts of this text come back in the second test: the 解决方案 line as the execution's solution 调整超时,
 * and the last line as a learning, where the tag [工具] gives the kind "tool" and the rest the
 * content. Changed words must be changed there too.
 */
const REPORT = `问题：登录很慢
根因：超时太短
解决方案：调整超时
验证结果：通过
可复用能力：[工具] 先检查登录超时`;

/** A user whose project is a repository without an origin, and whose model delivers a report at once. */
async function employer(options?: Partial<ProgramOptions>) {
  const project = testFolder();
  const git = (...args: string[]) => execFileSync('git', ['-C', project, ...args], { encoding: 'utf8' }).trim();
  // The branch is named here because the default would depend on the Git settings of the machine,
  // and a later test expects "main".
  git('init', '--quiet', '--initial-branch', 'main');
  // The identity is kept in the repository, whose worktrees share it. The commit that the second
  // test makes in a worktree names no author of its own.
  git('config', 'user.name', 'Test');
  git('config', 'user.email', 'test@example.com');
  // Without a first commit, main would not exist yet and a worktree would have nothing to start
  // from.
  git('commit', '--quiet', '--allow-empty', '--message', 'Begin');
  const user = await employerOf(project, options);
  // This answers the runs for which a test queues no reply, such as the first start and the
  // continued run of the second test.
  user.model.otherwise = REPORT;
  return { ...user, project, git, rows: new StoredRows(user.home) };
}

test('employees and work items can be managed before any run', async () => {
  const { request, workspaceId, rows, create, home } = await employer();

  const listing = (await request('digitalEmployee:listEmployees', { workspaceIds: [workspaceId] })).data;
  // Arrays must agree in length here, so the empty objects count entries: four skills, of which
  // the first is bug-analysis, and five tools.
  expect(listing).toMatchObject({
    items: [{ id: 'software-bug-fixer', workspaceIds: [workspaceId] }],
    workspaceCapabilities: { [workspaceId]: { isGitRepository: true } },
    roles: [{ skills: [{ id: 'bug-analysis' }, {}, {}, {}], tools: [{}, {}, {}, {}, {}] }],
  });
  const capabilities = await request('digitalEmployee:listCapabilities');
  // The skills and limits are taken from the listing above, so the two actions must agree with
  // each other.
  expect(capabilities.data).toMatchObject({ skills: listing?.skills, limits: listing?.limits, workflows: [{}] });
  // The spaces around the name are deliberate: the saved employee must be called "Ann".
  const fields = { roleId: 'software-bug-fixer', name: ' Ann ', description: '', enabled: true };
  const saved = await request('digitalEmployee:saveEmployee', { input: { ...fields, workspaceIds: [workspaceId] } });
  const ann = saved.data?.item;
  const [row] = rows.of('digital_employees', 'id', String(ann?.id));
  // The name and the flag stand after the spread and so replace the row's values: the answer needs
  // the trimmed name and a real boolean, however the row holds them.
  expect(ann).toMatchObject({ ...row, name: 'Ann', enabled: true });
  expect(rows.of('digital_employee_workspace_bindings', 'employee_id', String(ann?.id))).toHaveLength(1);
  // Saving an employee must also put the id of its agent into a configuration file in the home
  // folder.
  expect(home.filesHolding(String(ann?.agentId)).some((file) => file.endsWith('zarn.jsonc'))).toBe(true);
  expect(await request('digitalEmployee:saveEmployee', { input: { ...fields, workspaceIds: ['unknown'] } })).toEqual({
    code: 400,
    data: null,
    msg: '工作区不存在',
  });

  const inWorkspace = { workspaceId };
  // The item created next takes this key, which makes the second BUG-001 below a duplicate.
  expect((await request('digitalEmployee:nextBugKey', inWorkspace)).data).toEqual({ sourceKey: 'BUG-001' });
  const item = await create({ employeeId: ann?.id });
  const { id } = item;
  // The detail is split off because the list shortens it: the single item must match the whole
  // row, the list just the other columns.
  const { detail, ...stored } = rows.workItem(id);
  expect((await request('digitalEmployee:getWorkItem', item)).data?.item).toMatchObject({ ...stored, detail });
  expect((await request('digitalEmployee:listWorkItems', inWorkspace)).data?.items).toMatchObject([stored]);
  // With an open id, the full item comes separately as openItem, while the list keeps its short
  // entries.
  const view = await request('digitalEmployee:listWorkItems', { workspaceId, openId: id });
  expect(view.data?.openItem).toMatchObject(stored);
  // A list of thousands of items must stay small.
  expect(JSON.stringify(view.data?.items).length).toBeLessThan(500);
  expect(view.data?.items).toMatchObject([{ id, title: stored.title, detail: { employeeContext: { instance: {} } } }]);
  // An unknown id is no error but a success with a null item. An existing id with the wrong
  // workspace is refused with 403 instead.
  expect(await request('digitalEmployee:getWorkItem', { id: 'unknown' })).toMatchObject({
    code: 0,
    data: { item: null },
  });
  expect(await request('digitalEmployee:getWorkItem', { id, workspaceId: 'other' })).toMatchObject({ code: 403 });

  const again = { workspaceId, type: 'bug', title: 'Again', sourceKey: 'BUG-001' };
  expect(await request('digitalEmployee:createWorkItem', { input: again })).toMatchObject({
    code: 409,
    msg: 'Bug编号“BUG-001”已存在，请换一个编号',
  });
  // The constant type keeps 'CODE' a literal, since a plain string would not fit a field with a
  // fixed set of modes.
  const patch = { title: ' New title ', deliveryMode: 'CODE' } as const;
  const edited = await request('digitalEmployee:updateWorkItem', { ...item, patch });
  expect(edited.data?.item).toMatchObject({ title: 'New title', deliveryMode: 'CODE' });
  // A user cannot declare this item completed by hand, but can cancel it. The refused attempt must
  // leave no event in the list below.
  expect((await request('digitalEmployee:setStatus', { ...item, status: 'COMPLETED' })).code).toBe(400);
  const cancelled = await request('digitalEmployee:setStatus', { ...item, status: 'CANCELLED' });
  expect(cancelled.data?.item).toMatchObject(rows.workItem(id));
  const deleted = await request('digitalEmployee:deleteWorkItem', item);
  // Deleting archives: the row stays and gets a time, the list no longer shows it, and its events
  // can still be read.
  expect(deleted.data?.item.archivedAt).toBe(rows.workItem(id).archivedAt);
  expect((await request('digitalEmployee:listWorkItems', inWorkspace)).data?.items).toEqual([]);
  const events = (await request('digitalEmployee:listEvents', { workItemId: id, workspaceId })).data?.items;
  expect(events).toEqual(rows.of('work_item_events', 'work_item_id', id));
  // One event for each change that succeeded, in order. The only status.changed belongs to the
  // cancellation.
  expect(events?.map(({ eventType }) => eventType)).toEqual([
    'work_item.created',
    'work_item.edited',
    'status.changed',
    'work_item.deleted',
  ]);

  // The same import runs twice. The key BUG-007 is new at first and creates an item; the second
  // time it finds that item and updates it.
  const bugs = { ...inWorkspace, items: [{ sourceKey: 'BUG-007', type: 'bug', title: 'Imported' }] };
  expect((await request('digitalEmployee:importBugItems', bugs)).data).toMatchObject({
    createdCount: 1,
    updatedCount: 0,
  });
  expect((await request('digitalEmployee:importBugItems', bugs)).data).toMatchObject({
    createdCount: 0,
    updatedCount: 1,
  });
  // The next key follows the highest number and does not fill gaps: after BUG-001 and BUG-007 it
  // is BUG-008, although 002 to 006 are free.
  expect((await request('digitalEmployee:nextBugKey', inWorkspace)).data).toEqual({ sourceKey: 'BUG-008' });
});

test('runs, follow-ups, accepted deliveries and learnings work through the actions', async () => {
  const { request, workspaceId, rows, create, reaches, git, model } = await employer();
  const item = await create();
  const { id } = item;
  const started = await request('digitalEmployee:startWorkItem', item);
  expect(started.msg).toBe('success');
  const sessionId = String(started.data?.session.id);
  // The model reports but commits nothing, so there is nothing to review and the item goes
  // straight to COMPLETED. The reopened run below does commit and ends differently.
  expect(await reaches(id, 'COMPLETED')).toMatchObject({ rootSessionId: sessionId, error: null });

  const executions = (await request('digitalEmployee:listExecutions', { workItemId: id })).data?.items;
  // The answer leaves the employee's skills out of the detail.
  const stored = rows.of('work_item_executions', 'work_item_id', id);
  // Apart from the detail, the answer must equal the stored rows exactly, with no field added or
  // missing.
  expect(executions).toEqual(
    stored.map((row) => ({ ...row, detail: expect.objectContaining({ solution: '调整超时' }) })),
  );
  const bindings = await request('digitalEmployee:listSessionBindings', { workspaceId });
  expect(bindings.data).toEqual({ sessionIds: [sessionId] });
  const inSession = { workspaceId, sessionId };
  const bound = await request('digitalEmployee:getWorkItemBySession', inSession);
  expect(bound.data?.item).toMatchObject({ id, executionAgent: { id: 'velmor-employee-software-bug-fixer' } });

  const accepted = await request('digitalEmployee:acceptDelivery', item);
  expect(accepted.msg).toBe('success');
  const learnings = (await request('digitalEmployee:listCapabilityLearnings', { workspaceId })).data?.items ?? [];
  const [learning] = rows.of('digital_employee_capability_learnings', 'workspace_id', workspaceId);
  expect(learnings).toHaveLength(1);
  // The learning is already approved once the delivery is accepted. Its kind and content come from
  // the last line of the report.
  expect(learning).toMatchObject({ ...learnings[0], status: 'approved', kind: 'tool', content: '先检查登录超时' });
  const owned = { workspaceId, id: String(learning?.id) };
  // Changing the text raises the version from 1 to 2. The review after it shows that an approved
  // learning can still be rejected.
  const revised = await request('digitalEmployee:reviseCapabilityLearning', { ...owned, content: 'New text' });
  expect(revised.data?.item).toMatchObject({ content: 'New text', version: 2 });
  const reviewed = await request('digitalEmployee:reviewCapabilityLearning', { ...owned, decision: 'rejected' });
  expect(reviewed.data?.item.status).toBe('rejected');

  // Preparing a follow-up sets the completed item to RUNNING before any prompt is sent. If sending
  // fails, the next action must release it, here to BLOCKED, from where it can be continued.
  const followUp = await request('digitalEmployee:prepareSessionFollowUp', inSession);
  expect(followUp.data).toMatchObject({ item: { id, status: 'RUNNING' }, agent: 'velmor-employee-software-bug-fixer' });
  const failed = await request('digitalEmployee:failSessionFollowUp', { id, sessionId, message: '网络错误' });
  expect(failed.data?.item).toMatchObject({ status: 'BLOCKED', error: '网络错误' });
  expect((await request('digitalEmployee:continueWorkItem', item)).msg).toBe('success');
  // The path is kept now because the cleanup sets it to null in the row.
  const { worktreePath } = await reaches(id, 'COMPLETED');

  const cleaned = await request('digitalEmployee:cleanupWorktree', item);
  expect(cleaned.data).toMatchObject({ removed: true, path: worktreePath, item: { worktreePath: null } });
  // Git lists the main working tree too, so a single line means that the employee's worktree is
  // gone. The helper trims the output, or the final line break would count as a second line.
  expect(git('worktree', 'list').split('\n')).toHaveLength(1);
  const targets = await request('digitalEmployee:listTargetBranches', item);
  expect(targets.data).toMatchObject({ defaultBranch: 'main', branches: expect.arrayContaining(['main']) });

  // The reopened run delivers a commit, but the project has no origin to push it to.
  model.reply(() => {
    // The path is read when the model is called, not when the reply is queued: the cleanup has
    // emptied it, and the reopened run gets a new worktree.
    const folder = String(rows.workItem(id).worktreePath);
    execFileSync('git', ['-C', folder, 'commit', '--quiet', '--allow-empty', '--message', 'Fix']);
    return REPORT;
  });
  const branches = { sourceBranch: 'main', targetBranch: 'main' };
  const reopened = await request('digitalEmployee:reopenWorkItem', { ...item, ...branches, reason: 'Not fixed' });
  expect(reopened.msg).toBe('success');
  const pending = await until('the delivery to fail', () => {
    // The status alone is not enough to wait for, because the error that is compared below may be
    // stored later.
    const row = rows.workItem(id);
    return row.status === 'MR_PENDING' && row.error ? row : undefined;
  });
  // Reopening adds a second execution with its reason and commit, and leaves the first one
  // COMPLETED.
  expect(rows.of('work_item_executions', 'work_item_id', id)).toMatchObject([
    { executionNumber: 1, status: 'COMPLETED' },
    { executionNumber: 2, status: 'MR_PENDING', reopenReason: 'Not fixed', latestCommitSha: pending.latestCommitSha },
  ]);
  // The origin is still missing, so the retry fails too, and its message must be the error stored
  // in the item.
  const retried = await request('digitalEmployee:retryMergeRequest', item);
  expect(retried).toEqual({ code: 500, data: null, msg: rows.workItem(id).error });
});

test('the feedback source and the delivery schemes of a project work through the actions', async () => {
  const system = recordingBrowser();
  const { request, workspaceId, rows, project } = await employer(system.options);
  const inWorkspace = { workspaceId };
  // Without the project's configuration file there is no feedback source, hence 404. The file is
  // written below, and the same request then succeeds without a restart.
  expect((await request('digitalEmployee:syncFeedback', inWorkspace)).code).toBe(404);
  // One page with one entry, and hasMore ends the reading. The key "list" is the tool that
  // listTool names in the configuration.
  const feedback = new AnsweringMcpServer({
    list: [{ items: [{ id: 5, content: '闪退' }], nextAfterId: 5, hasMore: false }],
  });
  mkdirSync(join(project, '.velmor'));
  const integrations = { feedback: { sourceId: 'app', connection: feedback.connection, listTool: 'list' } };
  writeFileSync(join(project, '.velmor/digital-employee.json'), JSON.stringify({ version: 1, integrations }));
  // The workspace has full access, so nothing is asked.
  const synced = await request('digitalEmployee:syncFeedback', inWorkspace);
  expect(synced.data).toMatchObject({ createdCount: 1, nextAfterId: 5 });
  const state = await request('digitalEmployee:getFeedbackSyncState', inWorkspace);
  // The sync must remember where it stopped: the last id, 5, is stored as the point after which
  // the next one reads.
  expect(state.data).toMatchObject({ available: true, sourceId: 'app', config: { afterId: 5 } });
  // The source key is made from the entry's id, so entry 5 becomes FEEDBACK-5.
  const [bug] = rows.of('work_items', 'source_key', 'FEEDBACK-5');
  const log = await request('digitalEmployee:openFeedbackLog', { id: String(bug?.id), workspaceId });
  expect(log).toMatchObject({ code: 400, msg: '该任务没有反馈日志' });

  // The command writes the very file that the pattern names, so the package needs no build tools.
  const schemes = [{ id: 'app', name: 'App', command: 'echo built > app.txt', artifactPatterns: ['app.txt'] }];
  const saved = await request('digitalEmployee:savePackageSchemes', { ...inWorkspace, schemes });
  expect(JSON.parse(readFileSync(String(saved.data?.configPath), 'utf8'))).toMatchObject({ schemes });
  const listed = await request('digitalEmployee:listPackageSchemes', inWorkspace);
  expect(listed.data).toMatchObject({ configured: true, schemes });
  const packaging = await request('digitalEmployee:packageApp', { ...inWorkspace, schemeId: 'app' });
  expect(packaging.data?.status).toBe('RUNNING');
  const { data: built } = await until('the package', async () => {
    const status = await request('digitalEmployee:getPackageStatus', inWorkspace);
    // Any status but RUNNING ends the wait, a failure included, so that a failed build shows up in
    // the comparison below and not as a timeout.
    return status.data?.status !== 'RUNNING' && status;
  });
  expect(built).toMatchObject({ status: 'SUCCEEDED', artifactPath: join(project, 'app.txt') });
  const artifact = await request('digitalEmployee:openPackageArtifact', inWorkspace);
  const folder = await request('digitalEmployee:openPackageOutput', inWorkspace);
  // The recorded openings are taken in the order of the requests, first the file and then its
  // folder.
  expect([artifact.data?.path, folder.data?.path]).toEqual([await system.opened(), await system.opened()]);
  expect([built?.artifactPath, built?.outputDir]).toEqual([artifact.data?.path, folder.data?.path]);
});
