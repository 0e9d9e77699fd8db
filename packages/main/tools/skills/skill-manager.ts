/*
 * Serves the hub's skill catalogue, installs skills into the global or a workspace's skills
 * folder, and keeps the list of downloaded ones in memory and in a JSON file. Catalogue calls go
 * to the hub client, and skill records are mapped to `SkillItem` on the way back. A download
 * passes through detail, manifest, archive, the check for the user's own content and the
 * placement, and is recorded last. Downloads, imports and recovery share one `SkillPlacement`,
 * whose record of active installs keeps recovery from clearing a working folder still in use.
 */
import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ActionResult } from '@velmor/shared/action-message';
import { OWN_SKILL_IN_PLACE, type SkillItem } from '@velmor/shared/actions/skill';
import type {
  HubPaging,
  HubSkill,
  HubSkillFilter,
  HubSource,
  OstrelResult,
  SkillVersionManifest,
} from '@velmor/shared/hub';
import { hubPages } from '@velmor/shared/hub-pages';
import { isRecord } from '@velmor/shared/is-record';
import { readIfPresent } from '../../agent-config/files/config-file.ts';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { success } from '../../core/channel/action-results.ts';
import { replaceFile } from '../../core/storage/atomic-write.ts';
import type { OstrelClient } from '../hub/hub-client.ts';
import { extractSkillZip } from './skill-archive.ts';
import { disabledMarkerOf, globalSkillRoots, type SkillPaths, workspaceSkillsFolder } from './skill-folders.ts';
import { type ImportResult, importSkill } from './skill-import.ts';
import { holdsOwnContent, markAsInstalled } from './skill-origin.ts';
import { SkillPlacement } from './skill-placement.ts';

/**
 * The slug becomes a folder name, so it can hold no slash and cannot begin with a dot: `pdf-tools`
 * and `a.b` pass, `../x`, `.hidden` and `a..b` do not.
 */
const SKILL_SLUG = /^[a-z0-9]+([._-][a-z0-9]+)*$/i;

/** "localSkills.json": one row for each skill that was downloaded. */
type LocalSkillsFile = SkillItem[];

/** The hub's skills, their installation, and the list of those that were downloaded. */
export class SkillManager {
  readonly skillSettingDir: string;
  readonly localSkillsPath: string;
  /**
   * Each change puts a new array here, so a list that `getLocalSkills` has handed out does not
   * change under its holder.
   */
  private localSkills: LocalSkillsFile = [];
  private readonly placement: SkillPlacement;

  constructor(
    private readonly hub: OstrelClient,
    private readonly paths: SkillPaths & { readonly applicationData: string },
    private readonly log: Logger,
  ) {
    this.skillSettingDir = join(paths.applicationData, 'skillSetting');
    this.localSkillsPath = join(this.skillSettingDir, 'localSkills.json');
    this.placement = new SkillPlacement(log);
  }

  get globalSkillsFolder(): string {
    return globalSkillRoots(this.paths)[0];
  }

  /**
   * Has to run before the first download or removal: until then the list is empty, and a save
   * would overwrite the stored rows.
   */
  loadLocalSkills(): void {
    try {
      const stored = readIfPresent(this.localSkillsPath);
      // Entries that are no records are dropped. Text that is not JSON, or JSON that is no array,
      // throws into the `catch`, which leaves both the list and the file as they were.
      if (stored) this.localSkills = JSON.parse(stored.toString()).filter(isRecord);
      else this.saveLocalSkills([]);
    } catch (error) {
      this.log.error('读取本地skill数据失败：', error);
    }
  }

  /** A workspace's folder is recovered at the next install into it. */
  recoverInterruptedInstalls(): Promise<void> {
    return this.placement.recover(this.globalSkillsFolder);
  }

  async getSkillList(filter?: HubSkillFilter): Promise<OstrelResult<SkillItem[]>> {
    const answer = await this.hub.listOstrelSkills(filter);
    // The hub's code and message pass through unchanged; an answer without a body gets `null`, not
    // an empty list.
    return { ...answer, data: answer.data?.map(toSkillItem) ?? null };
  }

  async getSkillDetail(slug: string, options?: HubSource): Promise<OstrelResult<SkillItem>> {
    const answer = await this.hub.getOstrelSkill(slug, options);
    return { ...answer, data: answer.data && toSkillItem(answer.data) };
  }

  getSkillVersions(slug: string, params?: HubPaging) {
    return this.hub.listOstrelSkillVersions(slug, params);
  }

  getSkillManifest(slug: string, version?: string, options?: HubSource) {
    return this.hub.getOstrelSkillManifest(slug, version, options);
  }

  getSkillGroups(params?: HubPaging) {
    return this.hub.listOstrelGroups(params);
  }

  getSkillLabels(params?: HubPaging) {
    return this.hub.listOstrelLabels(params);
  }

  async getCategories(): Promise<OstrelResult<string[]>> {
    const names: string[] = [];
    for await (const page of hubPages((cursor) => this.hub.listOstrelGroups({ cursor }), '技能分组分页游标重复')) {
      // One page without data ends the walk. The names gathered so far are dropped, and the caller
      // gets that page's code and message with an empty list.
      if (!page.data) return { ...page, data: [] };
      names.push(...page.data.map(({ name }) => name));
    }
    return success(names);
  }

  /** Installs a skill of the hub, in its latest version by default, for one workspace or else for all. */
  async downloadSkill(
    slug: string,
    workspacePath?: string,
    version?: string,
    options: HubSource & { replaceOwn?: boolean } = {},
  ): Promise<OstrelResult<SkillItem>> {
    // `replaceOwn` concerns only the local folder, so it is split off from the options that go to
    // the hub.
    const { replaceOwn = false, ...source } = options;
    if (!SKILL_SLUG.test(slug)) return failure('技能标识无效');
    const detail = await this.hub.getOstrelSkill(slug, source);
    if (!detail.data) return failureOf(detail, '无法获取技能详情');
    // An empty version counts as none given, and the latest one is taken.
    const wanted = version || detail.data.latestVersion;
    if (!wanted) return failure('技能没有可用的已发布版本');

    const manifestAnswer = await this.hub.getOstrelSkillManifest(slug, wanted, source);
    const manifest = manifestAnswer.data;
    if (!manifest) return failureOf(manifestAnswer, '无法获取技能版本清单');
    // The manifest must name a concrete version, and the requested one unless "latest" was asked
    // for. With `1.2.0` wanted, a manifest for `1.2.0` passes and one for `1.3.0` fails; with
    // "latest" wanted, either passes.
    if (!manifest.version || manifest.version === 'latest' || ![manifest.version, 'latest'].includes(wanted)) {
      return failure('技能版本清单不匹配');
    }
    // Asks for the manifest's version and not for `wanted`, so that archive and manifest belong
    // together even if "latest" moves on between the two calls.
    const download = await this.hub.downloadOstrelSkill(slug, manifest.version, source);
    if (!download.data) return { ...download, data: null };

    try {
      // Made anew, the folder of a project that is away would be in the way of the real one.
      if (workspacePath && !existsSync(workspacePath)) throw new Error(`项目文件夹不存在：${workspacePath}`);
      const skillsFolder = workspacePath ? workspaceSkillsFolder(workspacePath) : this.globalSkillsFolder;
      // The disabled marker's path is checked as well, because `install` deletes whatever is
      // there.
      const replaced = [join(skillsFolder, slug), disabledMarkerOf(skillsFolder, slug)];
      // A path where nothing exists holds no own content, so a first install passes without
      // `replaceOwn`.
      if (!replaceOwn && (await Promise.all(replaced.map(holdsOwnContent))).includes(true)) {
        const msg = `文件夹 ${replaced[0]} 中有你自己的内容，请先改名或删除，或在技能市场中确认替换`;
        return { code: OWN_SKILL_IN_PLACE, msg, data: null };
      }
      await this.install(skillsFolder, slug, download.data.bytes, manifest);
    } catch (error) {
      return failure(`下载技能失败: ${messageOf(error)}`);
    }
    // The requested slug overrides the one in the detail, so the row carries the same name as the
    // folder.
    return { code: 0, msg: '下载成功', data: this.recordDownload({ ...detail.data, slug }, manifest.version) };
  }

  getLocalSkills(): ActionResult<SkillItem[]> {
    return success(this.localSkills);
  }

  async importGlobalSkill(sourcePath: string, repairName: boolean, replaceOwn: boolean): Promise<ImportResult> {
    try {
      // Without `await`, a rejection would bypass the `catch` below and reach the caller as a
      // thrown error.
      return await importSkill({ sourcePath, repairName, replaceOwn }, this.globalSkillsFolder, this.placement);
    } catch (error) {
      this.log.error('导入本地 skill 失败：', error);
      return { code: 500, msg: messageOf(error) || 'Import skill failed', data: null };
    }
  }

  /** Drops the row only; the skill's files stay. */
  removeLocalSkill(name: string): ActionResult<string> {
    // Matches by name, not by slug, and takes the first such row. A name without a row still
    // answers with success.
    const index = this.localSkills.findIndex((row) => row.name === name);
    if (index >= 0) this.saveLocalSkills(this.localSkills.toSpliced(index, 1));
    return success('删除成功');
  }

  private async install(skillsFolder: string, slug: string, zip: Buffer, manifest: SkillVersionManifest) {
    await this.placement.place(skillsFolder, slug, async (folder) => {
      await extractSkillZip(zip, folder, manifest);
      // Must follow the extraction: the marker's digest covers the files present at this moment,
      // and a later change would make the skill look edited by the user.
      await markAsInstalled(folder, { slug, version: manifest.version });
    });
    // Only done once the new folder is in place, so a failed install leaves the disabled copy
    // alone. A failure here is just logged, since the skill itself is already usable.
    await rm(disabledMarkerOf(skillsFolder, slug), { recursive: true, force: true }).catch((error) =>
      this.log.warn('技能已安装，清理停用目录失败：', error),
    );
  }

  private recordDownload(skill: HubSkill, version: string): SkillItem {
    const { group: _group, labels: _labels, ...item } = toSkillItem(skill);
    // `version` replaces the hub's latest version, set by `toSkillItem`, with the one that was
    // installed.
    const row = { ...item, description: skill.description, version };
    // Rows without a slug are matched by their id. A repeated download replaces its row in place,
    // which keeps the order of the list.
    const index = this.localSkills.findIndex(({ slug, id }) => (slug || id) === skill.slug);
    this.saveLocalSkills(index < 0 ? [...this.localSkills, row] : this.localSkills.with(index, row));
    return row;
  }

  private saveLocalSkills(list: LocalSkillsFile): void {
    // Memory comes first: if the write fails, the list is still right until the program ends, and
    // the caller sees no error.
    this.localSkills = list;
    try {
      replaceFile(this.localSkillsPath, JSON.stringify(list, null, 2));
    } catch (error) {
      this.log.error('保存本地skill失败：', error);
    }
  }
}

/** The hub keeps no counts or ratings. */
function toSkillItem({ slug, name, description, group, labels, latestVersion, updatedAt }: HubSkill): SkillItem {
  return {
    id: slug,
    slug,
    name,
    displayName: name,
    description: description ?? '',
    group: group ?? null,
    labels: labels ?? [],
    heat: 0,
    downloadCount: 0,
    installs: 0,
    stars: 0,
    score: 0,
    version: latestVersion,
    createdAt: updatedAt ?? '',
    updatedAt: updatedAt ?? '',
  };
}

function failure(msg: string): OstrelResult<never> {
  return { code: -1, msg, data: null };
}

/** An answer that succeeded without a body is a failure too: callers take code 0 as "installed". */
function failureOf(answer: OstrelResult<unknown>, whenEmpty: string): OstrelResult<never> {
  // Code 0 with no data becomes -1 with `whenEmpty`, while an answer with code 404 keeps its own
  // code and message.
  return answer.code === 0 ? failure(whenEmpty) : { ...answer, data: null };
}
