/*
 * Lists the learnings it is given in a collapsible block, each with its status, version and
 * content, without any way to change them.
 */
import type { CapabilityLearning } from '@velmor/shared/digital-employee/capability-learning';
import { useTranslation } from '../../shell/base/translation.ts';
import { Disclosure } from '../form/disclosure.tsx';
import { labelOf, learningStatusLabels } from '../model/work-item-labels.ts';

/** What was learned from one item. The board is the place to edit it. */
export function TaskExperience({ learnings }: { learnings: readonly CapabilityLearning[] }) {
  // The block is rendered for an empty list too and then contains a short note. A learning without
  // a version is shown as v1, because only null and undefined fall back to 1.
  const { t } = useTranslation();
  return (
    <Disclosure title={<span className="font-semibold text-ui">{t('halden.employeeTaskActions.taskExperience')}</span>}>
      <div className="mt-2 grid select-text grid-cols-1 gap-3 pl-5.5 text-row">
        {learnings.length === 0 && <p className="text-ink-3">{t('halden.employeeTaskActions.noExperience')}</p>}
        {learnings.map(({ id, status, version, content }) => (
          <div key={id}>
            <p className="text-cap text-ink-3">
              {labelOf(learningStatusLabels, status)} · v{version ?? 1}
            </p>
            <p className="whitespace-pre-line wrap-anywhere">{content}</p>
          </div>
        ))}
      </div>
    </Disclosure>
  );
}
