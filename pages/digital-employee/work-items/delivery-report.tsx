/*
 * Renders what a run reported about its work. If the item has a delivery record, the summary,
 * sections, missing sections and files come from that record; otherwise up to three texts are
 * taken from the item's detail. Both forms share the same box and rows. Each file's path is
 * resolved against the folder of the run, and a click passes the result to the host, which shows
 * the file.
 */
import type { DeliveryArtifact, DeliveryRecord } from '@velmor/shared/digital-employee/delivery';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { cn } from '../../shell/base/class-names.ts';
import { isAbsolutePath, resolveAgainstBase } from '../../shell/base/local-paths.ts';
import { revealText } from '../../shell/base/platform.ts';
import { textOrNone } from '../../shell/base/text-values.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { callHost } from '../../shell/host/page-bridge.ts';
import { artifactKindLabels, deliveryOutcomeLabels, labelOf, reportSectionLabels } from '../model/work-item-labels.ts';
import { Section } from './sections.tsx';

/** The employee's report at the end of its run. Items of older versions have only three of its sections. */
export function DeliveryReport({ item: { detail, worktreePath, executionWorkspaceId } }: { item: WorkItem }) {
  const { t } = useTranslation();
  // The worktree wins over the workspace of the execution. With a worktree of /project/worktree,
  // reports/prices.md becomes /project/worktree/reports/prices.md. If both are null, relative
  // paths stay plain text.
  if (detail.delivery) return <Delivery delivery={detail.delivery} folder={worktreePath ?? executionWorkspaceId} />;

  // Pairs of label and text; a pair without text is left out below.
  const findings = [
    [t('halden.digitalEmployeeText.text116'), textOrNone(detail.rootCause)],
    [t('halden.digitalEmployeeText.text031'), textOrNone(detail.solution)],
    [t('halden.digitalEmployeeText.text117'), textOrNone(detail.testResult)],
  ] as const;
  // Without this check, an item with no findings would show a title above an empty bordered box.
  if (!findings.some(([, text]) => text)) return null;
  return (
    <Section title={t('halden.digitalEmployeeText.text115')}>
      <div className={BOX}>
        {findings.map(([label, text]) => text && <Finding key={label} label={label} text={text} />)}
      </div>
    </Section>
  );
}

/**
 * Both constants stand below a component that uses them, which works because they are read only
 * during rendering, after the module has been evaluated.
 */
const BOX = 'select-text divide-y divide-line rounded-12 border border-line text-row';
const ROW = 'px-4 py-3';

/**
 * Every part of the box is optional, so the box hides itself when nothing was rendered in it. The
 * section with the key problem is skipped, as are sections whose value is not a string.
 */
function Delivery({ delivery, folder }: { delivery: DeliveryRecord; folder: string | null }) {
  const { t, i18n } = useTranslation();
  const { templateLabel, status, summary, sections, acceptance, artifacts } = delivery;
  // A record without an acceptance result counts as one with nothing missing.
  const missing = acceptance?.missingSections ?? [];
  // An empty label falls back to the general text too, not just a missing one.
  const template = templateLabel || t('halden.digitalEmployeeText.text107');
  return (
    <Section
      title={t('halden.digitalEmployeeText.text106')}
      aside={`${template} · ${labelOf(deliveryOutcomeLabels, status)}`}
    >
      <div className={cn(BOX, 'empty:hidden')}>
        {summary && <Finding label={t('halden.digitalEmployeeText.text108')} text={summary} />}
        {Object.entries(sections ?? {}).map(
          ([key, text]) =>
            key !== 'problem' &&
            typeof text === 'string' && <Finding key={key} label={labelOf(reportSectionLabels, key)} text={text} />,
        )}
        {missing.length > 0 && (
          <p className={cn(ROW, 'text-warn')}>
            <span className="en:mr-1">{t('halden.digitalEmployeeText.text109')}</span>
            {missing.map((key) => labelOf(reportSectionLabels, key)).join(i18n.language === 'en' ? ', ' : '、')}
          </p>
        )}
        {artifacts?.length > 0 && (
          <div className={ROW}>
            <h4 className="text-cap text-ink-3">{t('halden.digitalEmployeeText.text110')}</h4>
            <ul>
              {artifacts.map((artifact) => (
                <Artifact key={`${artifact.presentationId} ${artifact.path}`} artifact={artifact} folder={folder} />
              ))}
            </ul>
          </div>
        )}
      </div>
    </Section>
  );
}

/**
 * Keeps the line breaks and spaces of the text and breaks long words, so that a path or an address
 * cannot widen the box.
 */
function Finding({ label, text }: { label: string; text: string }) {
  return (
    <div className={ROW}>
      <h4 className="text-cap text-ink-3">{label}</h4>
      <p className="whitespace-pre-wrap wrap-anywhere">{text}</p>
    </div>
  );
}

/**
 * The file can be shown in the file manager: the file panel hides the worktrees, and the session with the file's card may
 * have been deleted.
 */
function Artifact({ artifact, folder }: { artifact: DeliveryArtifact; folder: string | null }) {
  const { t } = useTranslation();
  // Only an explicit false marks the file as gone. A record that leaves available undefined still
  // gets a button.
  const { path, role, primary, available } = artifact;
  // The button needs an absolute result: /shared/list.csv has one with any folder,
  // reports/prices.md only with a folder to start from. The visible text remains the path as it
  // was delivered.
  const place = resolveAgainstBase(path, folder);
  return (
    <li className="flex items-baseline gap-2 py-0.5">
      <span className="shrink-0 rounded-4 bg-surface-3 px-1.5 text-cap text-ink-2">
        {t(primary ? 'halden.digitalEmployeeText.text111' : 'halden.digitalEmployeeText.text112')}
      </span>
      <span className="flex min-w-0 flex-1">
        {isAbsolutePath(place) && available !== false ? (
          <button
            type="button"
            title={`${t(revealText('halden.revealInFinder'))}\n${path}`}
            onClick={() => void callHost('revealInFinder', { path: place })}
            className="min-w-0 truncate rounded-4 text-accent-ink hover:underline"
          >
            <code>{path}</code>
          </button>
        ) : (
          <code title={path} className="min-w-0 truncate">
            {path}
          </code>
        )}
      </span>
      <span className={cn('shrink-0 text-cap', available === false ? 'text-bad' : 'text-ink-3')}>
        {labelOf(artifactKindLabels, role, 'halden.digitalEmployeeText.text113')}
        {available === false && t('halden.digitalEmployeeText.text114')}
      </span>
    </li>
  );
}
