/*
 * Reads and saves the delivery schemes of a workspace, starts a packaging run and opens what it
 * produced. The schemes live in a file below the workspace's folder, while the state of runs comes
 * from `packageRuns`. Both actions that open something ask for the current status and hand one of
 * its paths to the shared `open`.
 */
import { existsSync } from 'node:fs';
import type { SystemServices } from '@velmor/desktop-shell';
import type { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { Refusal } from '../../core/channel/action-results.ts';
import { DELIVERY_FILE, readDeliveryConfig, saveDeliverySchemes } from '../packaging/delivery-schemes.ts';
import type { PackageRuns } from '../packaging/package-run.ts';
import type { ActionGuards } from './action-guards.ts';
import { answer, requireTexts } from './answer.ts';

interface Needs {
  guards: Pick<ActionGuards, 'requireWorkspace'>;
  packageRuns: Pick<PackageRuns, 'getPackageStatusSnapshot' | 'startPackageRun'>;
  system: Pick<SystemServices, 'openPath'>;
}

/** The delivery schemes of a workspace, their runs and what these produce. */
export function registerPackagingActions(actions: ActionDispatcher, { guards, packageRuns, system }: Needs): void {
  const configPathOf = (root: string) => `${root}/${DELIVERY_FILE}`;

  actions.on('digitalEmployee:getPackageStatus', ({ workspaceId }) => answer(500, () => statusOf(workspaceId)));

  actions.on('digitalEmployee:listPackageSchemes', ({ workspaceId }) =>
    answer(500, () => {
      const { path } = guards.requireWorkspace(workspaceId);
      // When the reader returns no config, the list is empty. `configured` is false then, and also
      // for a config that has no schemes.
      const schemes = readDeliveryConfig(path) ?? [];
      return { configured: schemes.length > 0, configPath: configPathOf(path), schemes };
    }),
  );

  actions.on('digitalEmployee:savePackageSchemes', ({ workspaceId, schemes }) =>
    answer(400, () => {
      const { path } = guards.requireWorkspace(workspaceId);
      if (!Array.isArray(schemes)) throw new Refusal('schemes 必须是数组');
      // The answer carries the schemes as the save returned them, not as the page sent them.
      return { schemes: saveDeliverySchemes(path, schemes), configPath: configPathOf(path) };
    }),
  );

  actions.on('digitalEmployee:packageApp', ({ workspaceId, schemeId, shown }) =>
    answer(400, () => {
      const { id, path } = guards.requireWorkspace(workspaceId);
      const [scheme] = requireTexts('schemeId 不能为空', schemeId);
      return packageRuns.startPackageRun(id, path, scheme, shown);
    }),
  );

  // The page names only the workspace. The folder to open comes from the status read at this
  // moment, so the page cannot choose another path.
  actions.on('digitalEmployee:openPackageOutput', ({ workspaceId }) =>
    answer(400, async () => open((await statusOf(workspaceId)).outputDir, '当前方案还没有可打开的产物目录')),
  );

  actions.on('digitalEmployee:openPackageArtifact', ({ workspaceId }) =>
    answer(400, async () => open((await statusOf(workspaceId)).artifactPath, '当前方案还没有匹配到产物')),
  );

  function statusOf(workspaceId: unknown) {
    const { id, path } = guards.requireWorkspace(workspaceId);
    return packageRuns.getPackageStatusSnapshot(id, path);
  }

  // `missing` is the message both when the status has no path and when the path has since been
  // deleted. A text from `openPath` means that the system could not open it.
  async function open(path: string | null, missing: string): Promise<{ path: string }> {
    if (!path || !existsSync(path)) throw new Error(missing);
    const failure = await system.openPath(path);
    if (failure) throw new Error(failure);
    return { path };
  }
}
