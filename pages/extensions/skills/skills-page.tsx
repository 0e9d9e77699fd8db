/*
 * Joins the installed skills with the hub's market, either as a framed page or as the bare market.
 * An install from a card or the hub dialog runs through useSkillDownloads, which reloads the
 * installed list when it succeeds. A deletion or an import goes the other way: it makes the
 * downloads forget the skill, so that its card does not go on showing as installed. The two detail
 * dialogs are driven by separate states, where null means closed.
 */
import { useMemo, useState } from 'react';
import type { AgentServerClient } from '../../shell/agent-server/agent-server-client.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { PageShell } from '../../shell/kit/page-shell.tsx';
import { useHalden } from '../../shell/state/halden-context.ts';
import {
  type InstalledSkill,
  isAmongInstalled,
  type MarketSkill,
  skillFolderName,
} from '../model/skills/skill-records.ts';
import { AddSkillMenu } from './add-skill-menu.tsx';
import { InstalledSkillList } from './installed-skill-list.tsx';
import { MarketSkillCard } from './skill-cards.tsx';
import { HubSkillDialog, SkillDetailDialog } from './skill-detail-dialog.tsx';
import { SkillMarketSection } from './skill-market-section.tsx';
import { useInstalledSkills } from './use-installed-skills.ts';
import { useSkillDownloads } from './use-skill-downloads.ts';

const COLLAPSED_ROWS = 2;

interface SkillsPageProps {
  /** Lists only this group of the hub. */
  groupScope?: string;
  /** Renders only the market, without a frame, for a page that scrolls itself. */
  embedded?: boolean;
}

/** The skills of all workspaces, and those that the hub offers. */
export function SkillsPage({ groupScope, embedded = false }: SkillsPageProps) {
  const { t } = useTranslation();
  // A group belongs to the default catalogue; without one, all of the hub's catalogues are listed.
  const source = groupScope ? undefined : null;
  const client = useHalden((halden) => halden.client);
  const downloads = useSkillDownloads(source);
  // Memoized because useInstalledSkills asks again whenever this function changes; a new function
  // on each render would reload without end. It is null until there is a client.
  const list = useMemo(() => client && (() => listGlobalSkills(client)), [client]);
  // Both names are dropped because a remembered hub key may equal the skill's own name or that of
  // its folder.
  const installed = useInstalledSkills(list, (skill) => downloads.forget(skill.name, skillFolderName(skill)));
  const [hubDetail, setHubDetail] = useState<MarketSkill | null>(null);
  const [installedDetail, setInstalledDetail] = useState<InstalledSkill | null>(null);

  // The reload is passed along to run after a successful download, including one that the user
  // first had to confirm as a replacement.
  const install = (skill: MarketSkill) => downloads.download(skill, installed.reload);
  // An imported skill may share its name with a hub skill downloaded earlier. The mark is dropped
  // and the reloaded list then decides whether the card counts as installed.
  const noteImport = (name: string) => {
    downloads.forget(name);
    void installed.reload();
  };

  // Built once for both layouts. A card counts as installed as soon as its key is among the
  // downloaded ones, without waiting for the installed list to reload. The dialog is keyed by the
  // skill, so another skill gets a dialog with fresh state. Its download button is told of a
  // running download of whichever skill, since only one runs at a time.
  const market = (
    <>
      <SkillMarketSection
        title={t(embedded ? 'halden.employeePlatform.skills' : 'halden.skills.market')}
        groupScope={groupScope}
        source={source}
        card={(skill) => (
          <MarketSkillCard
            key={skill.key}
            item={skill}
            installing={downloads.downloadingKey === skill.key}
            installed={downloads.downloadedKeys.includes(skill.key) || isAmongInstalled(skill, installed.skills)}
            onInstall={() => install(skill)}
            onDetail={() => setHubDetail(skill)}
          />
        )}
      />
      {hubDetail && (
        <HubSkillDialog
          key={hubDetail.key}
          listed={hubDetail}
          source={source}
          downloading={downloads.downloadingKey !== null}
          onDownload={install}
          onClose={() => setHubDetail(null)}
        />
      )}
    </>
  );
  // Comes after all hooks, so their order is the same in both layouts. The installed skills are
  // loaded in the embedded one too, because the cards need them for their installed mark.
  if (embedded) return market;

  return (
    <PageShell
      description={t('halden.skills.description')}
      actions={<AddSkillMenu onImported={noteImport} />}
      scrollAreaClassName="[scrollbar-width:none]"
    >
      <div className="flex flex-col gap-6">
        <section aria-label={t('halden.skills.local')}>
          <h2 className="mb-2.5 font-semibold text-ui">{`${t('halden.skills.local')} (${installed.skills.length})`}</h2>
          <div>
            <InstalledSkillList
              installed={installed}
              collapsedRows={COLLAPSED_ROWS}
              emptyHint={t('halden.skills.noLocalSkillsDesc')}
              onDetail={setInstalledDetail}
            />
          </div>
        </section>
        {market}
      </div>
      {installedDetail && <SkillDetailDialog skill={installedDetail} onClose={() => setInstalledDetail(null)} />}
    </PageShell>
  );
}

/**
 * Fills in an empty list when the reply has no items. An error is logged and thrown again, because
 * useInstalledSkills turns the rejection into the message that the list shows.
 */
async function listGlobalSkills(client: AgentServerClient) {
  try {
    const { items = [] } = await client.listGlobalSkills();
    console.debug('[SkillsPage] listGlobalSkills:', items.length, 'skills');
    return { items };
  } catch (error) {
    console.warn('[SkillsPage] listGlobalSkills error:', error);
    throw error;
  }
}
