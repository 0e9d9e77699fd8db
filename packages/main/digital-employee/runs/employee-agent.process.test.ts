/*
 * Checks how an employee's agent is set up, from its entry in the global configuration to a run of
 * the whole engine. The first group calls the writer directly on temporary folders. The second
 * prepares an agent with a reduced store and a stubbed session, and looks at the permission rules
 * and the old agent file. The last test starts an engine with a scripted model, to see that the
 * rules hold when tools are really called.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { EmployeeRecord } from '@velmor/shared/digital-employee/employee';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { until } from '@velmor/shared/testing/until';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import type { WorkItemStore } from '../store/work-item-store.ts';
import { employeeEnvironment } from '../testing/employee-environment.ts';
import { startTestEngine } from '../testing/test-engine.ts';
import { EmployeeAgents, writeEmployeeAgentProfile } from './employee-agent.ts';

const AGENT = 'velmor-employee-e1';
/**
 * Holds both marks by which the code recognizes a file of an earlier version. With only one of
 * them, the file counts as the user's own.
 */
const OLD_FILE = '---\nhidden: true\n---\n技能、工作流、项目知识与经验以本次任务提供的执行快照为准。';
const employee = { id: 'e1', name: '小明', description: '修复登录问题' } as EmployeeRecord;

function write(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}

/**
 * Parses strictly, so it also fails if the written file contains comments or trailing commas.
 */
const readConfig = (configDir: string) => JSON.parse(readFileSync(join(configDir, 'zarn.jsonc'), 'utf8'));

describe('the entry in the global configuration', () => {
  test('stands beside the others, and is written only when it changes', () => {
    const configDir = join(testFolder(), 'config');
    const { file } = writeEmployeeAgentProfile(employee, configDir);
    expect(Object.keys(readConfig(configDir).agents[AGENT])).toEqual([
      'description',
      'mode',
      'hidden',
      'permissions',
      'system',
    ]);
    const other = { mode: 'primary' };
    // The employee's entry stands under "agent" here, where it is misplaced, and is missing under
    // "agents". The next call has to remove the one and add the other, while the neighbours in
    // both places and the model stay.
    write(file, JSON.stringify({ model: 'a/b', agent: { [AGENT]: {}, velmor: {} }, agents: { other } }));
    writeEmployeeAgentProfile(employee, configDir);
    expect(readConfig(configDir)).toMatchObject({ model: 'a/b', agent: { velmor: {} }, agents: { other } });
    expect(readConfig(configDir).agent).toEqual({ velmor: {} });

    // The inode number shows whether the file was replaced. The second call finds the same entry,
    // compared as JSON text, and so must not write.
    const { ino } = statSync(file);
    writeEmployeeAgentProfile(employee, configDir);
    expect(statSync(file).ino).toBe(ino);
    // The name is part of the description, so a new name alone makes the entry differ.
    writeEmployeeAgentProfile({ ...employee, name: '小红' }, configDir);
    expect(readConfig(configDir).agents[AGENT].description).toBe('小红：修复登录问题');
  });

  test('is refused where it could do harm', () => {
    // The helper fills a file with its own path, as the last check of this test shows. That text
    // is no valid configuration, so reading it fails.
    const folder = testFolder(['broken/zarn.jsonc', 'real']);
    symlinkSync(join(folder, 'broken'), join(folder, 'linked'));
    // Here the folder is real and only the file in it is a link, so the check of the folder passes
    // and that of the file is reached.
    symlinkSync(join(folder, 'real'), join(testFolderOf(folder, 'file'), 'zarn.jsonc'));
    const run = (name: string, id = 'e1') => writeEmployeeAgentProfile({ ...employee, id }, join(folder, name));
    expect(() => run('linked')).toThrow('员工 Agent 配置目录不能是符号链接');
    expect(() => run('file')).toThrow('员工 Agent 配置文件不能是符号链接');
    expect(() => run('broken')).toThrow('员工 Agent 全局配置写入失败：');
    // The id also becomes part of a file name in the project, where a slash would lead into
    // another folder.
    expect(() => run('new', 'a/b')).toThrow('员工标识不合法');
    // The unreadable file keeps its text: the failure comes before anything is written, so a
    // user's broken configuration is not replaced by a new one.
    expect(readFileSync(join(folder, 'broken/zarn.jsonc'), 'utf8')).toBe('broken/zarn.jsonc');
  });
});

describe('preparing an agent', () => {
  function setUp() {
    const folder = testFolder();
    // Needed because the old agent file is deleted only after git has said that it is not tracked.
    // If git fails, the file stays.
    execFileSync('git', ['init', '--quiet', folder]);
    const snapshotRoot = join(testFolder(), 'snapshots');
    const ensureSessionResourcePermissions = vi.fn(async () => {});
    const agents = new EmployeeAgents({
      getWorkItemStore: () => ({ employees: { requireAssignment: () => employee } }) as unknown as WorkItemStore,
      contexts: { employeeIdForWorkItem: () => 'e1' },
      sessions: { ensureSessionResourcePermissions },
      configDir: join(testFolder(), 'config'),
      snapshotRoot,
    });
    // Worktree and project are the same folder here, so one configuration file serves as both the
    // shared and the own one.
    const item = { workspaceId: 'ws', worktreePath: folder, workspacePathSnapshot: folder } as WorkItem;
    const oldFile = join(folder, `.zarn/agents/${AGENT}.md`);
    return { folder, snapshotRoot, agents, item, oldFile, ensureSessionResourcePermissions };
  }

  test('lets its session read the skills, unless the project denies all reading', async () => {
    const { folder, snapshotRoot, agents, item, ensureSessionResourcePermissions } = setUp();
    const actions = async () => {
      const { permission } = await agents.prepareEmployeeAgent(item);
      // Keeps the rules for exactly the folder of the snapshots. Should a permission occur twice
      // among them, the later rule wins in the object below.
      const own = permission.filter(({ pattern }) => pattern === `${snapshotRoot}/**`);
      return Object.fromEntries(own.map((rule) => [rule.permission, rule.action]));
    };
    expect(await actions()).toEqual({ read: 'allow', external_directory: 'allow', edit: 'deny', write: 'deny' });
    // The item has no session yet. Its rules are only returned, for the session that is still to
    // be created.
    expect(ensureSessionResourcePermissions).not.toHaveBeenCalled();

    // The comment and the trailing comma are deliberate: the project's file may be written that
    // way and must still be understood.
    write(join(folder, '.zarn/zarn.jsonc'), '{ "permission": "deny", /* all */ }');
    // The project's refusal now covers reading too. Edit and write were denied before and stay so.
    expect(await actions()).toEqual({ read: 'deny', external_directory: 'deny', edit: 'deny', write: 'deny' });
    const { id, permission } = await agents.prepareEmployeeAgent({ ...item, rootSessionId: 's1' });
    expect(id).toBe(AGENT);
    expect(ensureSessionResourcePermissions).toHaveBeenCalledWith('ws', 's1', folder, permission);
    expect(permission.filter(({ pattern }) => pattern.startsWith('../')).map((rule) => rule.permission)).toEqual([
      'read',
      'read',
      'edit',
      'edit',
      'write',
      'write',
    ]);
    // Folder and project are equal in this set-up, so a rule made once for each of them would show
    // up here as a duplicate.
    expect(new Set(permission.map((rule) => `${rule.permission} ${rule.pattern}`)).size).toBe(permission.length);
  });

  test('deletes the file of an earlier version, and nothing of the project', async () => {
    const { folder, agents, item, oldFile } = setUp();
    write(oldFile, OLD_FILE);
    await agents.prepareEmployeeAgent(item);
    expect(existsSync(oldFile)).toBe(false);

    // Has "hidden: true" but not the sentence about the snapshot. Both marks are required, so this
    // is taken for the user's file and refused.
    write(oldFile, '---\nhidden: true\n---\nmine');
    await expect(agents.prepareEmployeeAgent(item)).rejects.toThrow('同名自定义 Agent 配置');
    write(oldFile, OLD_FILE);
    // Staging is enough, since "git ls-files" lists what is in the index. The option "-f" adds the
    // file even if an ignore rule covers it.
    execFileSync('git', ['-C', folder, 'add', '-f', oldFile]);
    await expect(agents.prepareEmployeeAgent(item)).rejects.toThrow('已提交的同名 Agent 配置');
    expect(existsSync(oldFile)).toBe(true);

    // The folder outside contains a file with the agent's name. Through the link it would be read,
    // and perhaps deleted, as if it belonged to the project.
    const outside = testFolder([`agents/${AGENT}.md`]);
    const linked = setUp();
    symlinkSync(outside, join(linked.folder, '.zarn'));
    await expect(linked.agents.prepareEmployeeAgent(linked.item)).rejects.toThrow('配置路径不能是符号链接');
  });
});

test('at work, an agent reads its skills without a question and cannot change them', async () => {
  const project = testFolder(['file']);
  const git = (...args: string[]) => execFileSync('git', ['-C', project, ...args], { encoding: 'utf8' });
  git('init', '--quiet', '-b', 'main');
  // An empty commit gives the branch a first commit, and the file is staged only afterwards. The
  // end of the test can then tell whether the run has touched the user's index. The identity is
  // passed along, so the machine's git settings do not matter.
  git('-c', 'user.name=Test', '-c', 'user.email=test@example.com', 'commit', '--quiet', '--allow-empty', '-m', 'Begin');
  git('add', 'file');
  const { model, workspaceId, engineOptions } = await employeeEnvironment(project);
  const { ask, stop } = startTestEngine(engineOptions);
  onTestFinished(stop);

  // Set by the first scripted reply, because the path of the skill is known only once the prompt
  // has arrived.
  let filePath = '';
  const results: string[] = [];
  const edit = { oldString: 'name', newString: 'x' };
  model.reply(
    ({ prompts, system, tools }) => {
      expect(system).toContain('员工标识：software-bug-fixer。');
      // The agent's profile denies the tool "skill". Its skills come as files named in the prompt.
      expect(tools).not.toContain('skill');
      // The prompt gives the path as a JSON string, so parsing removes the quotes and resolves
      // escaped characters. Without a match, the empty text makes the parse throw.
      filePath = JSON.parse(/技能入口：(".*")/.exec(prompts.at(-1) ?? '')?.[1] ?? '');
      return [
        { call: 'read', input: { filePath } },
        { call: 'write', input: { filePath, content: 'x' } },
        { call: 'edit', input: { filePath, ...edit } },
      ];
    },
    (call) => {
      // Collected here and compared after the run, when the tools have answered all three calls.
      results.push(...call.results);
      return '问题：a\n解决方案：b';
    },
  );
  const input = { workspaceId, type: 'bug', title: 'It breaks', deliveryMode: 'RESEARCH' } as const;
  const { data } = await ask('digitalEmployee:createWorkItem', { input });
  const id = data?.item.id ?? '';
  await ask('digitalEmployee:startWorkItem', { workspaceId, id });
  // The action that starts the item does not wait for the model's work, so the status is polled.
  // Nobody answers questions in this test: a read that asked for permission would keep the item
  // from being completed.
  await until('the end of the run', async () => {
    return (await ask('digitalEmployee:getWorkItem', { id })).data?.item?.status === 'COMPLETED';
  });
  // The results stand in the order of the calls: the read returns the skill's text, and the two
  // changes are refused by a rule.
  expect(results).toEqual([
    expect.stringContaining('name: software-task'),
    expect.stringMatching(/^Error: .* deny "write"/),
    expect.stringMatching(/^Error: .* deny "edit"/),
  ]);
  // The file is still staged and the branch is still "main", so the run left the user's checkout
  // as it was.
  expect([git('status', '--porcelain'), git('branch', '--show-current')]).toEqual(['A  file\n', 'main\n']);
});

function testFolderOf(parent: string, name: string): string {
  mkdirSync(join(parent, name));
  return join(parent, name);
}
