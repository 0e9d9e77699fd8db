/*
 * Brings the preset of a workspace up to date, asking the user first when files would be added or
 * updated. A check either settles the matter silently, by installing or by storing a version, or
 * sends a question to the windows and waits for the choice. Choosing the upgrade plans again,
 * writes the files, stores the version and reloads the workspace, in that order, and the outcome
 * is broadcast. The last question of each workspace is remembered so that late answers and retries
 * can be matched to it.
 */
import type { PresetUpgradeRequest, PresetUpgradeResult } from '@velmor/shared/actions/halden';
import type { ListedWorkspace } from '@velmor/shared/actions/workspace';
import type { Logger } from '../../core/base/host-logger.ts';
import { OpenQuestions } from '../../core/channel/open-questions.ts';
import type { PageAddressing } from '../../core/channel/page-addressing.ts';
import type { WorkspaceState } from '../workspaces/workspace-state.ts';
import type { PresetInjector, PresetUpgradePlan, UpgradeReason } from './preset-injector.ts';
import type { PresetRegistry } from './preset-registry.ts';

type UpgradeStatus = PresetUpgradeResult['status'];

export interface PresetUpgraderNeeds {
  /**
   * Called anew at each use, so no workspace state is held between steps.
   */
  workspaces: () => Pick<WorkspaceState, 'getWorkspace' | 'updatePresetState'>;
  presetRegistry: PresetRegistry;
  presetInjector: PresetInjector;
  /**
   * False means that the reload was refused; it is treated like a thrown error.
   */
  reloadWorkspace(workspaceId: string): Promise<boolean>;
  pages: Pick<PageAddressing, 'broadcastToWindows'>;
  log: Logger;
}

/** Decides for a workspace whether its preset is installed, up to date or due for an upgrade, and asks the user. */
export class PresetUpgrader {
  private readonly questions: OpenQuestions;
  /**
   * By workspace, the last question, until its upgrade succeeds. After "upgrade" or a retry the page's dialog cannot be
   * closed before a result or a new question arrives, so it must get one also when the question is no longer open.
   */
  private readonly lastAsked = new Map<string, PresetUpgradeRequest>();

  constructor(private readonly needs: PresetUpgraderNeeds) {
    this.questions = new OpenQuestions(
      {
        idPrefix: 'preset-upgrade',
        fallback: 'later',
        notSent: '[PresetUpgrader] broadcast failed:',
        timedOut: '[PresetUpgrader] prompt timeout for',
        unknownId: '[PresetUpgrader] unknown requestId',
      },
      needs.log,
    );
  }

  /** Resolves when the user has answered and the answer is carried out. */
  async checkAndPrompt(workspaceId: string): Promise<void> {
    const { workspaces, log } = this.needs;
    const workspace = workspaces().getWorkspace(workspaceId);
    if (!workspace) return log.warn(`[PresetUpgrader] workspace not found: ${workspaceId}`);
    const plan = this.planToAskAbout(workspace);
    // Null means that nothing is left to ask: the work is done, not needed or not possible.
    if (!plan) return;
    const { requestId, choice } = await this.askUser(workspace, plan);
    const status = await this.handleChoice(workspace, plan, choice);
    // Without a status the user chose no upgrade, and the windows get no result.
    if (status) this.broadcastUpgradeResult({ requestId, workspaceId, status });
  }

  resolveUpgradeRequest(requestId: string, choice: string): void {
    // An accepted answer continues in `checkAndPrompt`, which is still waiting. Otherwise only
    // "upgrade" needs a reply.
    if (this.questions.answer(requestId, choice) || choice !== 'upgrade') return;
    // The map is keyed by workspace, so the request is searched by its id. One that a newer
    // question has replaced is not found and gets no result.
    const lapsed = [...this.lastAsked.values()].find((request) => request.requestId === requestId);
    if (lapsed) this.broadcastUpgradeResult({ requestId, workspaceId: lapsed.workspaceId, status: 'failed' });
  }

  /** Checks again. When the files are upgraded and only the reload failed, it reloads again. */
  async retryUpgrade(workspaceId: string): Promise<void> {
    const asked = this.lastAsked.get(workspaceId);
    if (!asked) return this.checkAndPrompt(workspaceId);
    // The version is stored only after the files are written, so equality with the asked target
    // means that just the reload is left.
    const upgraded = this.needs.workspaces().getWorkspace(workspaceId)?.presetVersion === asked.targetVersion;
    // Stays "failed" when the check throws or ends without a new question.
    let status: UpgradeStatus = 'failed';
    try {
      if (upgraded) status = await this.reload(workspaceId);
      else await this.checkAndPrompt(workspaceId);
    } finally {
      // Compares object identity: each question stores a new object, and a success removes the
      // entry. In both cases the page has already received something newer, and a second result
      // for the old question would be wrong.
      const askedAgain = this.lastAsked.get(workspaceId) !== asked;
      if (!askedAgain) this.broadcastUpgradeResult({ requestId: asked.requestId, workspaceId, status });
    }
  }

  /** Does everything that needs no question, and gives the plan when one does. */
  private planToAskAbout(workspace: ListedWorkspace): PresetUpgradePlan | null {
    const { presetRegistry, presetInjector, log } = this.needs;
    // A record without a preset counts as "default", for which nothing is installed.
    const { name, path, preset = 'default' } = workspace;
    if (preset === 'default') return null;
    const version = presetRegistry.getPresetManifest(preset)?.version;
    if (version === undefined) {
      log.warn(`[PresetUpgrader] no manifest entry for preset "${preset}"`);
      return null;
    }
    // A new record may name a folder that has the preset already, with the user's changes: that is an upgrade.
    if (presetInjector.installedVersion(path, preset) === null) {
      this.install(workspace);
      return null;
    }
    if (workspace.presetVersion === version) return null;
    // A skipped version stays silent until the manifest names another: after skipping "1.2", the
    // user is asked again at "1.3".
    if (workspace.presetLastPromptedVersion === version) {
      log.info(`[PresetUpgrader] ${name} skipped v${version}, keep silent`);
      return null;
    }

    const plan = presetInjector.computePresetUpgradePlan(path, preset);
    if (!plan) {
      log.warn(`[PresetUpgrader] no upgrade plan for ${name}`);
      return null;
    }
    // Fingerprint and record can differ. With "1.1" in the fingerprint and manifest but "1.0" in
    // the record, the files are already current and only the record is stored.
    if (plan.currentVersion !== version) {
      // A plan with only "preserve" and "unchanged" items would write no file, so no question is
      // asked.
      if (plan.items.some(({ reason }) => reason === 'add' || reason === 'update')) return plan;
      log.info(`[PresetUpgrader] nothing to add or update for ${name}, silently bump version to ${version}`);
    }
    this.storeVersion(workspace, version, presetInjector.presetResourceHash(preset));
    return null;
  }

  /**
   * Failures are logged, not thrown. The injector writes the fingerprint last, so after an error
   * there is still none and the next check installs again.
   */
  private install(workspace: ListedWorkspace): void {
    const { presetInjector, log } = this.needs;
    const { name, path, preset, isNew, presetVersion } = workspace;
    // Affects only the log texts; the installation is the same.
    const isFirst = isNew && !presetVersion;
    if (!isFirst) log.info(`[PresetUpgrader] no fingerprint in ${name}, fallback to initial inject`);
    try {
      const result = presetInjector.injectPresetResources(path, preset);
      if (result) this.storeVersion(workspace, result.version, result.resourceHash);
    } catch (error) {
      const failure = isFirst ? `initial preset injection failed for ${name}:` : 'fallback initial inject failed:';
      log.warn(`[PresetUpgrader] ${failure}`, error);
    }
  }

  private async askUser({ id: workspaceId, name: workspaceName }: ListedWorkspace, plan: PresetUpgradePlan) {
    const { pages, log } = this.needs;
    const { items, ...versions } = plan;
    // "unchanged" items appear in none of the three lists.
    const files = (wanted: UpgradeReason) => items.filter(({ reason }) => reason === wanted).map(({ rel }) => rel);
    const lists = { toAdd: files('add'), toUpdate: files('update'), preserved: files('preserve') };
    log.info(
      `[PresetUpgrader] prompting ${workspaceName}: ${plan.preset} ${plan.currentVersion} → ${plan.targetVersion},`,
      `add=${lists.toAdd.length}, update=${lists.toUpdate.length}, preserve=${lists.preserved.length}`,
    );
    const request = { requestId: '', workspaceId, workspaceName, ...versions, ...lists };
    // Stored before the question is sent, with an empty id that the callback fills in. It must
    // remain this same object: a copy would leave the stored id empty, and late answers would find
    // no match.
    this.lastAsked.set(workspaceId, request);
    const choice = await this.questions.ask((requestId, onFailure) => {
      request.requestId = requestId;
      pages.broadcastToWindows('haldenPresetUpgradeAsk', request, onFailure);
    });
    return { requestId: request.requestId, choice };
  }

  private async handleChoice(
    workspace: ListedWorkspace,
    { targetVersion }: PresetUpgradePlan,
    choice: string,
  ): Promise<UpgradeStatus | null> {
    const { workspaces, presetInjector, log } = this.needs;
    const { id, name, path, preset } = workspace;
    // Only "skip" is remembered. "later" stores nothing, so the next check asks again.
    if (choice === 'skip') workspaces().updatePresetState(id, { presetLastPromptedVersion: targetVersion });
    if (choice !== 'upgrade') return null;
    try {
      // Planned again: the user may have edited a file while the question was open.
      const plan = presetInjector.computePresetUpgradePlan(path, preset);
      // The plan is null when the manifest entry or the preset's folder has disappeared since the
      // question.
      if (!plan) throw new Error(`The preset "${preset}" is no longer there`);
      // The argument is evaluated first, so the files are written before the version is stored. If
      // writing throws, the record keeps its old version and a retry goes through the whole check.
      this.storeVersion(workspace, targetVersion, presetInjector.applyPresetUpgrade(path, preset, plan).resourceHash);
      log.info(`[PresetUpgrader] upgrade applied for ${name}`);
    } catch (error) {
      log.error('[PresetUpgrader] upgrade failed:', error);
      return 'failed';
    }
    // Outside the try block, because a failed reload has its own status and leaves the upgraded
    // files in place.
    return this.reload(id);
  }

  private async reload(workspaceId: string): Promise<UpgradeStatus> {
    try {
      // Throwing sends a refusal through the same log and status as an error of the reload itself.
      if (!(await this.needs.reloadWorkspace(workspaceId))) throw new Error('The reload was refused');
      return 'success';
    } catch (error) {
      this.needs.log.warn(`[PresetUpgrader] workspace engine reload failed for ${workspaceId}:`, error);
      return 'reload-failed';
    }
  }

  private broadcastUpgradeResult(result: PresetUpgradeResult): void {
    // Any other status keeps the entry, which `retryUpgrade` needs.
    if (result.status === 'success') this.lastAsked.delete(result.workspaceId);
    this.needs.pages.broadcastToWindows('haldenPresetUpgradeResult', result);
  }

  /**
   * Installation, silent bump and upgrade all end here, so version and digest are stored together.
   */
  private storeVersion({ id }: ListedWorkspace, presetVersion: string, presetResourceHash: string): void {
    this.needs.workspaces().updatePresetState(id, { presetVersion, presetResourceHash });
  }
}
