/*
 * Tests how the skills an employee needs get from the hub into the global skill folder.
 * installFrom gives each case its own temporary folder, a real catalogue over that folder, and a
 * fake hub and download fed from the skills in this repository. Whether a skill counts as
 * installed is therefore decided by the files on disk, not by a mock.
 */
import { cpSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { EmployeeRecord } from '@velmor/shared/digital-employee/employee';
import type { HubSkill, OstrelResult } from '@velmor/shared/hub';
import { expect, test, vi } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { EmployeeCatalogue } from '../skills/employee-catalogue.ts';
import { EmployeeSkillInstall } from './employee-skill-install.ts';

const HUB_SKILLS = fileURLToPath(new URL('../../../../platform/cloud/published/hub/skills', import.meta.url));
/**
 * EMPLOYEE has no capabilities of its own, so its role decides what is required. The first test
 * expects exactly these five folders.
 */
const SLUGS = ['bug-analysis', 'test-strategy', 'code-delivery', 'mr-description', 'software-task'];
const EMPLOYEE = { roleId: 'software-bug-fixer' } as EmployeeRecord;

/** The hub lists one skill a page. */
function installFrom(published = SLUGS) {
  const root = testFolder();
  const catalogue = new EmployeeCatalogue(() => [root]);
  const pages = published.map((slug): HubSkill => {
    const [latestVersion = ''] = readdirSync(join(HUB_SKILLS, slug));
    return { slug, name: slug, latestVersion, group: { key: 'digital-employee', name: '' } };
  });
  const listOstrelSkills = vi.fn(
    async ({ cursor = '0' }: { cursor?: string } = {}): Promise<OstrelResult<HubSkill[]>> => {
      const page = Number(cursor);
      // With five slugs the cursors run from '1' to '4', and the fifth page answers null, which
      // ends the listing.
      const nextCursor = page + 1 < pages.length ? String(page + 1) : null;
      return { code: 0, msg: '', data: pages.slice(page, page + 1), nextCursor };
    },
  );
  const downloadSkill = vi.fn(async (slug: string, _workspace?: string, version = '') => {
    // The content of the version folder lands directly in the skill's folder. Without a version
    // the copy would lie one level too deep.
    cpSync(join(HUB_SKILLS, slug, version), join(root, slug), { recursive: true });
    return { code: 0, msg: '', data: null };
  });
  const needs = {
    catalogue,
    hub: { listOstrelSkills },
    skillManager: { downloadSkill },
    globalSkillRoots: () => [root],
  };
  const install = new EmployeeSkillInstall(needs);
  return { root, listOstrelSkills, downloadSkill, ensure: () => install.ensureEmployeeSkillsInstalled(EMPLOYEE) };
}

test('two employees who need the same skills wait for one install of each', async () => {
  const { root, ensure, downloadSkill, listOstrelSkills } = installFrom();
  // Both calls find all five skills missing before either has installed one. Five downloads
  // instead of ten show that they shared the installs.
  await Promise.all([ensure(), ensure()]);
  expect(readdirSync(root).sort()).toEqual([...SLUGS].sort());
  expect(downloadSkill).toHaveBeenCalledTimes(SLUGS.length);
  listOstrelSkills.mockClear();
  await ensure();
  expect(listOstrelSkills).not.toHaveBeenCalled();
});

test('a skill that cannot be had is named', async () => {
  await expect(installFrom(SLUGS.slice(1)).ensure()).rejects.toThrow('技能“问题分析”尚未在数字员工分组发布');
  const disabled = installFrom();
  // The marker alone makes the skill count as disabled, which is refused before the hub is asked.
  mkdirSync(join(disabled.root, '.disabled_test-strategy'));
  await expect(disabled.ensure()).rejects.toThrow('技能“测试策略”已停用，请在技能管理中启用后重试');

  const endless = installFrom();
  // Every page names '1' as the next cursor, so following it would never end.
  endless.listOstrelSkills.mockResolvedValue({ code: 0, msg: '', data: [], nextCursor: '1' });
  await expect(endless.ensure()).rejects.toThrow('数字员工技能分组分页游标重复');
  const down = installFrom();
  down.listOstrelSkills.mockResolvedValue({ code: 500, msg: '离线', data: null });
  await expect(down.ensure()).rejects.toThrow('读取数字员工技能分组失败：离线');

  const broken = installFrom();
  // The download reports success, but the catalogue does not accept a skill without front matter.
  broken.downloadSkill.mockImplementation(async (slug) => {
    mkdirSync(join(broken.root, slug), { recursive: true });
    writeFileSync(join(broken.root, slug, 'SKILL.md'), 'no front matter');
    return { code: 0, msg: '', data: null };
  });
  await expect(broken.ensure()).rejects.toThrow('技能“问题分析”安装后不可用，请重新安装');
});
