/*
 * Lists the skills of the selected workspace through the same hook as the skills page, but without
 * handling of downloads.
 */
import { useMemo } from 'react';
import { useHalden } from '../../shell/state/halden-context.ts';
import { InstalledSkillList } from './installed-skill-list.tsx';
import { useInstalledSkills } from './use-installed-skills.ts';

const COLLAPSED_ROWS = 5;

/** The skills in the selected workspace, as a tab of its settings. */
export function WorkspaceSkillsPanel() {
  const client = useHalden((halden) => halden.client);
  const workspaceId = useHalden((halden) => halden.selectedWsId);
  // Memoized so that the skills are asked for again only when the client or the workspace changes,
  // and null while either is missing.
  const list = useMemo(
    () => (client && workspaceId ? () => client.listSkills(workspaceId) : null),
    [client, workspaceId],
  );
  const installed = useInstalledSkills(list);
  return (
    <div className="h-full overflow-y-auto px-4 py-5 sm:px-6.5">
      <InstalledSkillList installed={installed} collapsedRows={COLLAPSED_ROWS} />
    </div>
  );
}
