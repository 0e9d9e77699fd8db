/*
 * Lists what has been learned in a collapsed section and sums it up in the section's note. It
 * holds the one revision in progress and passes it to the item with the same id; the others get
 * null. Starting a correction elsewhere therefore closes the open editor, while the typed text is
 * kept outside this state.
 */
import type { CapabilityLearning } from '@velmor/shared/digital-employee/capability-learning';
import { useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import type { WorkItemBoard } from '../model/work-item-board.ts';
import { BoardPanel } from './board-panel.tsx';
import { ExperienceReleaseItem, type Revision } from './experience-release-item.tsx';

interface ProjectExperiencePanelProps {
  board: WorkItemBoard;
  learnings: readonly CapabilityLearning[];
}

/**
 * What employees learned from finished items. It is added to later prompts, and the user can correct it or switch it
 * off.
 */
export function ProjectExperiencePanel({ board, learnings }: ProjectExperiencePanelProps) {
  const { t } = useTranslation();
  /** The learning that is being edited. There is only one at a time. */
  const [revision, setRevision] = useState<Revision | null>(null);
  // The note counts the approved learnings only.
  const enabled = learnings.filter(({ status }) => status === 'approved').length;
  // Uses are added up over all learnings, also those switched off: counts of 3 and 2 give 5 even
  // if one is rejected. An empty list gives 0.
  const uses = learnings.reduce((sum, { useCount }) => sum + useCount, 0);
  const note = [
    t('halden.digitalEmployeeLearning.approvedCount', { count: enabled }),
    t('halden.digitalEmployeeLearning.useCount', { count: uses }),
  ].join(' · ');
  return (
    <BoardPanel
      title={t('halden.digitalEmployeeLearning.title')}
      note={note}
      description={t('halden.digitalEmployeeLearning.description')}
    >
      {learnings.length === 0 ? (
        <p className="text-ink-3">{t('halden.digitalEmployeeLearning.empty')}</p>
      ) : (
        <ul className="divide-y divide-line rounded-8 border border-line bg-surface">
          {learnings.map((learning) => (
            <ExperienceReleaseItem
              key={learning.id}
              board={board}
              learning={learning}
              revision={revision?.id === learning.id ? revision : null}
              onRevise={setRevision}
            />
          ))}
        </ul>
      )}
    </BoardPanel>
  );
}
