/*
 * Puts the skills page, a read-only catalogue of workflows and tools, and a button to the MCP
 * settings on one panel. The catalogue comes from useCatalogue, which loads it on mounting and
 * again on each retry. CatalogueSections turns its result into an error with a retry button, a
 * loading line or the two lists. A failed load therefore replaces only these lists, and the skills
 * and connections stay usable.
 */
import type { DigitalEmployeeActions } from '@velmor/shared/actions/digital-employee';
import { Cable } from 'lucide-react';
import { type ReactNode, useEffect, useId, useState } from 'react';
import { SkillsPage } from '../../extensions/skills/skills-page.tsx';
import { messageOf } from '../../shell/base/error-message.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { Button } from '../../shell/kit/button.tsx';
import { LoadingLine } from '../form/loading-line.tsx';
import { Notice } from '../form/notice.tsx';
import { digitalEmployeeClient } from '../model/digital-employee-client.ts';
import { dataOf } from '../model/reply-data.ts';

const SKILL_GROUP = 'digital-employee';

/**
 * Derived from the action's reply type, so a change to that contract shows up here when types are
 * checked. NonNullable removes the case of a reply without data.
 */
type Catalogue = NonNullable<DigitalEmployeeActions['digitalEmployee:listCapabilities']['reply']['data']>;

/** The capabilities of employees: skills from the hub, the built-in workflow and tools, and the MCP connections. */
export function CapabilityCenterPanel() {
  const { t } = useTranslation();
  return (
    <div className="grid gap-8">
      <SkillsPage groupScope={SKILL_GROUP} embedded />
      <CatalogueSections />
      <Section title={t('halden.employeePlatform.existingConnections')}>
        <Button icon={<Cable size={14} />} onClick={() => dispatchWindowEvent('halden:openSettings', { tab: 'mcp' })}>
          {t('halden.employeePlatform.manageMcp')}
        </Button>
      </Section>
    </div>
  );
}

function CatalogueSections() {
  const { t } = useTranslation();
  const { catalogue, error, retry } = useCatalogue();
  // The error is tested first, because the catalogue is missing after a failure too and the
  // loading line would otherwise stay for good.
  if (error) {
    const button = (
      <Button size="small" onClick={retry}>
        {t('halden.employeePlatform.retry')}
      </Button>
    );
    return (
      <Notice tone="bad" action={button}>
        {error}
      </Notice>
    );
  }
  if (!catalogue) return <LoadingLine text={t('halden.employeePlatform.loading')} className="py-8" />;
  return (
    <>
      <Section title={t('halden.employeePlatform.workflow')}>
        <ul className="divide-y divide-line rounded-12 border border-line">
          {catalogue.workflows.map(({ id, name, version, description }) => (
            <li key={id} className="px-4 py-3">
              <h3 className="flex items-baseline gap-2 text-ui">
                {name}
                <span className="font-mono text-cap text-ink-3">{version}</span>
              </h3>
              <p className="text-ink-2 text-row">{description}</p>
            </li>
          ))}
        </ul>
      </Section>
      <Section title={t('halden.employeePlatform.tools')}>
        <ul className="grid gap-x-8 rounded-12 border border-line px-4 py-1.5 @2xl:grid-cols-2">
          {catalogue.tools.map(({ id, name, description }) => (
            <li key={id} className="py-1.5">
              <h3 className="text-ui">{name}</h3>
              <p className="text-ink-2 text-row">{description}</p>
            </li>
          ))}
        </ul>
      </Section>
    </>
  );
}

/**
 * The generated id ties the section to its heading for screen readers and stays unique when
 * several sections are on the page.
 */
function Section({ title, children }: { title: string; children: ReactNode }) {
  const heading = useId();
  return (
    <section aria-labelledby={heading}>
      <h2 id={heading} className="mb-2.5 font-semibold text-ui">
        {title}
      </h2>
      {children}
    </section>
  );
}

function useCatalogue() {
  const { t } = useTranslation();
  const [attempt, setAttempt] = useState(0);
  // Both values share one state object, so setting one drops the other. An empty object means that
  // loading is under way.
  const [{ catalogue, error }, setState] = useState<{ catalogue?: Catalogue; error?: string }>({});
  const loadFailed = t('halden.employeePlatform.loadFailed');

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt loads once, whatever the language.
  useEffect(() => {
    // Belongs to one run of the effect. If attempt 0 is slow and the user leaves, or attempt 1
    // begins, the cleanup sets it to false and a late reply from attempt 0 is ignored.
    let wanted = true;
    const show = (state: { catalogue?: Catalogue; error?: string }) => wanted && setState(state);
    // Clears the previous error, so that a retry shows the loading line at once.
    show({});
    // The catch stands after the then, so it also takes what dataOf throws. An empty message falls
    // back to the translated text, since CatalogueSections would treat an empty error as no error.
    digitalEmployeeClient
      .listCapabilities()
      .then((reply) => show({ catalogue: dataOf(reply) }))
      .catch((failure) => show({ error: messageOf(failure) || loadFailed }));
    return () => {
      wanted = false;
    };
  }, [attempt]);

  // The number itself has no meaning beyond being different, which makes the effect run again. Two
  // clicks within the same render both set the same number and cause one load.
  return { catalogue, error, retry: () => setAttempt(attempt + 1) };
}
