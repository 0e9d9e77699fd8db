/*
 * Makes sure that the skills an employee needs are installed, and downloads the missing official
 * ones from one group of the hub. A call first works out what is missing and refuses disabled or
 * unpublished skills, so that these errors come before its first download. The downloads then go
 * through a queue that all calls on the instance share, where one skill is installed at a time and
 * simultaneous requests for the same skill get the same promise.
 */
import { existsSync } from 'node:fs';
import type { EmployeeRecord } from '@velmor/shared/digital-employee/employee';
import type { HubSkill } from '@velmor/shared/hub';
import { hubPages } from '@velmor/shared/hub-pages';
import type { OstrelClient } from '../../tools/hub/hub-client.ts';
import { disabledMarkerOf } from '../../tools/skills/skill-folders.ts';
import type { SkillManager } from '../../tools/skills/skill-manager.ts';
import type { EmployeeCatalogue } from '../skills/employee-catalogue.ts';
import { findWorkflow, type OfficialSkill, officialSkills } from '../skills/role-catalogue.ts';

const GROUP = 'digital-employee';
const SKILLS_PER_PAGE = 100;
/**
 * Serves both as the message given to hubPages and as the mark by which publishedSkills recognises
 * that error again.
 */
const REPEATED_CURSOR = '数字员工技能分组分页游标重复';

interface Needs {
  catalogue: Pick<EmployeeCatalogue, 'normalizeCapabilities' | 'isInstalled'>;
  hub: Pick<OstrelClient, 'listOstrelSkills'>;
  skillManager: Pick<SkillManager, 'downloadSkill'>;
  globalSkillRoots: () => string[];
}

/** Brings the official skills from the hub when an employee first needs them. */
export class EmployeeSkillInstall {
  /**
   * Installs that wait or run, by skill id. An entry goes when its install settles, so a failed
   * one can be tried again.
   */
  private readonly installs = new Map<string, Promise<void>>();
  /**
   * The end of the queue. It never rejects, because installOnce stores it with the error caught.
   */
  private lastInstall: Promise<unknown> = Promise.resolve();

  constructor(private readonly needs: Needs) {}

  async ensureEmployeeSkillsInstalled({ capabilities, roleId }: EmployeeRecord): Promise<void> {
    const { catalogue } = this.needs;
    const { skillIds, workflowId } = catalogue.normalizeCapabilities(capabilities, roleId);
    const workflowSkill = findWorkflow(workflowId)?.skill;
    // The skill of the workflow may also be among the capabilities. The set keeps one of each, in
    // the order of first mention.
    const required = [...new Set(workflowSkill ? [...skillIds, workflowSkill] : skillIds)];
    // Holds official skills only. Another id that is not installed is refused in the last loop, as
    // the hub is not asked for it.
    const missing = required.flatMap((id) => {
      const official = officialSkills.get(id);
      return official && !catalogue.isInstalled(id) ? official : [];
    });
    for (const skill of missing) this.refuseDisabled(skill);
    // When nothing is missing, the hub is not asked, so an employee with all skills can start
    // while it is offline.
    const published = missing.length > 0 ? await this.publishedSkills() : new Map<string, HubSkill>();
    for (const skill of missing) {
      if (!published.get(skill.id)?.latestVersion) {
        throw new Error(`技能“${skill.name}”尚未在数字员工分组发布，请检查平台分组与来源配置`);
      }
    }
    for (const id of required) {
      const official = officialSkills.get(id);
      // Asked again because another call may have installed the skill while this one waited.
      if (catalogue.isInstalled(id)) continue;
      if (!official) throw new Error(`技能未安装或已停用：${id}`);
      await this.installOnce(official, published.get(id)?.latestVersion);
    }
  }

  private async publishedSkills(): Promise<Map<string, HubSkill>> {
    const request = (cursor?: string) =>
      this.needs.hub.listOstrelSkills({ group: GROUP, limit: SKILLS_PER_PAGE, cursor });
    const skills = new Map<string, HubSkill>();
    for await (const { code, msg, data } of hubPages(request, REPEATED_CURSOR)) {
      if (code !== 0) throw new Error(msg === REPEATED_CURSOR ? msg : `读取数字员工技能分组失败：${msg}`);
      // Keeps only entries that name the group themselves. If a slug comes twice, the later entry
      // wins.
      for (const skill of data ?? []) if (skill.group?.key === GROUP) skills.set(skill.slug, skill);
    }
    return skills;
  }

  /** Installs run one after another, and whoever needs the same skill waits for the same install. */
  private installOnce(skill: OfficialSkill, version: string | undefined): Promise<void> {
    const running = this.installs.get(skill.id);
    if (running !== undefined) return running;
    const install = this.lastInstall
      .then(() => this.install(skill, version))
      .finally(() => this.installs.delete(skill.id));
    this.installs.set(skill.id, install);
    // Without the catch, one failed install would reject every later one in the queue. The caller
    // still gets the error from the promise returned.
    this.lastInstall = install.catch(() => undefined);
    return install;
  }

  private async install(skill: OfficialSkill, version: string | undefined): Promise<void> {
    const { id, name } = skill;
    // The skill may have been installed or disabled while this install waited its turn, so both
    // are checked again.
    if (this.needs.catalogue.isInstalled(id)) return;
    this.refuseDisabled(skill);
    const { code, msg } = await this.needs.skillManager.downloadSkill(id, undefined, version);
    if (code !== 0) throw new Error(`准备技能“${name}”失败：${msg}。请检查技能平台发布状态后重试`);
    // A successful download does not prove that the catalogue can read the skill.
    if (!this.needs.catalogue.isInstalled(id)) throw new Error(`技能“${name}”安装后不可用，请重新安装`);
  }

  private refuseDisabled({ id, name }: OfficialSkill): void {
    const isDisabled = this.needs.globalSkillRoots().some((root) => existsSync(disabledMarkerOf(root, id)));
    if (isDisabled) throw new Error(`技能“${name}”已停用，请在技能管理中启用后重试`);
  }
}
