/*
 * Lets the user choose between a public link and the team's templates, and draws the view for
 * each. ShareTemplatePanel picks the view from its props and reports a change through onView, so
 * the caller holds the navigation, the template name and the copied mark. Both publishing views
 * read their state and handlers from one TemplatePublishing object. useOpenChoice gives both of
 * them the reason that blocks creating a link or saving to the team while sensitive warnings await
 * a decision, and SensitiveConfig is where that decision is made.
 */
import { Input } from 'antd';
import { Globe, Users } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import type { Copying } from '../../conversation/parts/copied-key.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Badge } from '../../shell/kit/badge.tsx';
import { Button } from '../../shell/kit/button.tsx';
import { Notice } from './share-notice.tsx';
import { ShareOptionCard } from './share-option-card.tsx';

export type TemplateView = 'template' | 'template-public' | 'template-team';

/** What to do with configuration that should not leave the machine. */
type SensitiveMode = 'exclude' | 'include';

/**
 * The id is the React key of the warning's list item, so it must be unique within the list.
 */
interface SensitiveWarning {
  id: string;
  label: string;
  detail: string;
}

/**
 * The names are shown as they are and also serve as React keys, so a name should occur only once
 * in its list.
 */
interface TemplateContentSummary {
  skillNames: string[];
  commandNames: string[];
  configFiles: string[];
}

/** Publishing belongs to the owner. Without a handler its button is disabled. */
export interface TemplatePublishing {
  templateContentSummary?: TemplateContentSummary;
  /**
   * Returns nothing to wait for. Progress, the link and a failure come back as the busy, url and
   * error props below.
   */
  onShareWorkspaceProfile?(): void;
  shareWorkspaceProfileBusy?: boolean;
  shareWorkspaceProfileUrl?: string;
  shareWorkspaceProfileError?: string;
  shareWorkspaceProfileDisabledReason?: string;
  shareWorkspaceProfileSensitiveWarnings?: SensitiveWarning[];
  /**
   * Undefined means that the user hasn't decided yet. That matters only while there are warnings;
   * without them publishing needs no mode.
   */
  shareWorkspaceProfileSensitiveMode?: SensitiveMode;
  onShareWorkspaceProfileSensitiveModeChange?(mode: SensitiveMode): void;
  onShareWorkspaceProfileToTeam?(templateName: string): void;
  shareWorkspaceProfileToTeamBusy?: boolean;
  shareWorkspaceProfileToTeamError?: string;
  shareWorkspaceProfileToTeamSuccess?: string;
  shareWorkspaceProfileToTeamDisabledReason?: string;
  shareWorkspaceProfileToTeamOrgName?: string;
  /**
   * Puts a sign-in button in the place of the save button, and hides the reason why saving is
   * disabled.
   */
  shareWorkspaceProfileToTeamNeedsSignIn?: boolean;
  onShareWorkspaceProfileToTeamSignIn?(): void;
}

interface ShareTemplatePanelProps {
  view: TemplateView;
  onView(view: TemplateView): void;
  publishing: TemplatePublishing;
  templateName: string;
  /**
   * Serves only as the placeholder of the name input here. It is not saved in place of an empty
   * name: clearing the input disables the save button.
   */
  defaultTemplateName: string;
  onTemplateName(name: string): void;
  copying: Copying;
}

/**
 * Marks the public link as the thing last copied. The caller's copying state can be shared with
 * other views, so this key must differ from theirs. Field rows use keys with colons, such as
 * 'primary:Server URL:0'.
 */
const LINK_KEY = 'share-workspace-profile';

/** Shares the workspace's set-up, not the running workspace. */
export function ShareTemplatePanel(props: ShareTemplatePanelProps) {
  const { t } = useTranslation();
  if (props.view === 'template-public') return <PublicTemplate {...props} />;
  if (props.view === 'template-team') return <TeamTemplate {...props} />;
  return (
    <div className="space-y-3">
      <p className="text-ink-2 text-row">{t('halden.shareModal.templateIntro')}</p>
      <ShareOptionCard
        title={t('halden.shareModal.withTeam')}
        description={t('halden.shareModal.withTeamDesc')}
        icon={<Users />}
        onClick={() => props.onView('template-team')}
      />
      <ShareOptionCard
        title={t('halden.shareModal.publicTemplate')}
        description={t('halden.shareModal.publicTemplateDesc')}
        icon={<Globe />}
        onClick={() => props.onView('template-public')}
      />
    </div>
  );
}

/**
 * The url alone decides which controls appear. A blank one gives the button that creates a link;
 * any other gives the link with its copy button and a button to make it anew. The view therefore
 * changes when the owner passes a url, not when the button is pressed.
 */
function PublicTemplate({ publishing, copying }: ShareTemplatePanelProps) {
  const { t } = useTranslation();
  const {
    onShareWorkspaceProfile: publish,
    shareWorkspaceProfileBusy: busy = false,
    shareWorkspaceProfileUrl: url = '',
    shareWorkspaceProfileError,
    shareWorkspaceProfileDisabledReason,
  } = publishing;
  // The undecided choice comes before the owner's own reason. With one warning and no mode the
  // user is asked to choose; once a mode is set, useOpenChoice returns undefined and the owner's
  // reason, if there is one, shows through.
  const disabledReason = useOpenChoice(publishing) ?? shareWorkspaceProfileDisabledReason;
  return (
    <div className="space-y-3">
      <p className="text-ink-2 text-row">{t('halden.shareModal.publicIntro')}</p>
      <Card>
        <div>
          <h3>{t('halden.shareModal.workspaceTemplate')}</h3>
          <p className="text-ink-3 text-row">{t('halden.shareModal.workspaceTemplateDesc')}</p>
        </div>
        <Notice tone="bad">{shareWorkspaceProfileError}</Notice>
        <Reason>{disabledReason}</Reason>
        <SensitiveConfig {...publishing} />
        {url.trim() === '' ? (
          <Button look="primary" disabled={Boolean(disabledReason) || !publish || busy} onClick={() => publish?.()}>
            {t(busy ? 'halden.shareModal.publishing' : 'halden.shareModal.createLink')}
          </Button>
        ) : (
          <>
            <div className="flex gap-2">
              <Input readOnly aria-label={t('halden.shareModal.publicTemplate')} value={url} />
              <Button title={t('halden.shareModal.copyLink')} onClick={() => void copying.copy(url.trim(), LINK_KEY)}>
                {t(copying.copiedKey === LINK_KEY ? 'common.copied' : 'common.copy')}
              </Button>
            </div>
            <Button disabled={busy} onClick={() => publish?.()}>
              {t(busy ? 'halden.shareModal.publishing' : 'halden.shareModal.regenerateLink')}
            </Button>
          </>
        )}
        <TemplateContentList summary={publishing.templateContentSummary} />
      </Card>
    </div>
  );
}

/**
 * The name is held by the caller, so it outlives a move to another view. The save handler receives
 * it exactly as typed: trim only tests for a blank name, so '  ' disables the button while ' a '
 * is passed on with its spaces.
 */
function TeamTemplate({ publishing, templateName, defaultTemplateName, onTemplateName }: ShareTemplatePanelProps) {
  const { t } = useTranslation();
  const {
    onShareWorkspaceProfileToTeam: save,
    shareWorkspaceProfileToTeamBusy: busy = false,
    shareWorkspaceProfileToTeamError,
    shareWorkspaceProfileToTeamSuccess,
    shareWorkspaceProfileToTeamDisabledReason,
    shareWorkspaceProfileToTeamOrgName: organization = '',
    shareWorkspaceProfileToTeamNeedsSignIn: needsSignIn = false,
    onShareWorkspaceProfileToTeamSignIn: signIn,
  } = publishing;
  // Shown and applied only when no sign-in is needed, because the save button that it explains is
  // absent until then.
  const disabledReason = useOpenChoice(publishing) ?? shareWorkspaceProfileToTeamDisabledReason;
  // Ties the label to its input with an id that doesn't clash with other elements on the page.
  // Clicking the label focuses the input, and the label becomes the input's accessible name.
  const nameField = useId();
  return (
    <div className="space-y-3">
      <p className="text-ink-2 text-row">{t('halden.shareModal.teamIntro')}</p>
      <Card>
        <div className="flex">
          <Badge tone="neutral">{organization.trim() || t('halden.shareModal.activeOrg')}</Badge>
        </div>
        <div>
          <label htmlFor={nameField} className="mb-1 block text-ink-2 text-row">
            {t('halden.shareModal.templateName')}
          </label>
          <Input
            id={nameField}
            value={templateName}
            placeholder={defaultTemplateName}
            onChange={({ target }) => onTemplateName(target.value)}
          />
        </div>
        <Notice tone="bad">{shareWorkspaceProfileToTeamError}</Notice>
        <Notice tone="ok">{shareWorkspaceProfileToTeamSuccess}</Notice>
        {!needsSignIn && <Reason>{disabledReason}</Reason>}
        <SensitiveConfig {...publishing} />
        {needsSignIn ? (
          <>
            <Button look="primary" disabled={!signIn} onClick={() => signIn?.()}>
              {t('halden.shareModal.signIn')}
            </Button>
            <p className="text-cap text-ink-3">{t('halden.shareModal.signInNote')}</p>
          </>
        ) : (
          <Button
            look="primary"
            disabled={Boolean(disabledReason) || !save || busy || templateName.trim() === ''}
            onClick={() => save?.(templateName)}
          >
            {t(busy ? 'halden.shareModal.saving' : 'halden.shareModal.saveToTeam')}
          </Button>
        )}
        <TemplateContentList summary={publishing.templateContentSummary} />
      </Card>
    </div>
  );
}

/** Why nothing can be published before the user has decided about sensitive configuration. */
function useOpenChoice(publishing: TemplatePublishing): string | undefined {
  const { t } = useTranslation();
  const { shareWorkspaceProfileSensitiveWarnings: warnings = [], shareWorkspaceProfileSensitiveMode: mode } =
    publishing;
  // Returns a text and not a flag, so that callers can both show it and disable their button with
  // it. One warning without a mode gives the text; no warnings, or a mode of either kind, gives
  // undefined.
  return warnings.length > 0 && !mode ? t('halden.shareModal.chooseSensitive') : undefined;
}

/**
 * Stays on screen after a choice, so the user can still change it. The component keeps no mode
 * itself: a press is reported to the owner, and the button looks pressed only when the new mode
 * comes back in the props.
 */
function SensitiveConfig(publishing: TemplatePublishing) {
  const { t } = useTranslation();
  const { shareWorkspaceProfileSensitiveWarnings: warnings = [], shareWorkspaceProfileSensitiveMode: mode } =
    publishing;
  if (warnings.length === 0) return null;
  // Builds one of the two buttons. aria-pressed tells assistive technology which mode is chosen
  // and also switches on the accent classes, so the look and the announced state can't drift
  // apart.
  const choice = (offered: SensitiveMode, label: string) => (
    <Button
      size="small"
      aria-pressed={mode === offered}
      className="aria-pressed:border-accent-line aria-pressed:bg-accent-soft aria-pressed:text-accent-ink"
      onClick={() => publishing.onShareWorkspaceProfileSensitiveModeChange?.(offered)}
    >
      {label}
    </Button>
  );
  return (
    <Notice tone="warn">
      <h4 className="font-medium">{t('halden.shareModal.sensitiveTitle')}</h4>
      <p>{t('halden.shareModal.sensitiveDesc')}</p>
      <ul className="my-2 list-disc pl-4 text-ink-1">
        {warnings.map(({ id, label, detail }) => (
          <li key={id}>
            {label}: {detail}
          </li>
        ))}
      </ul>
      <div className="flex flex-wrap gap-2">
        {choice('exclude', t('halden.shareModal.excludeSensitive'))}
        {choice('include', t('halden.shareModal.includeEverything'))}
      </div>
    </Notice>
  );
}

function TemplateContentList({ summary }: { summary?: TemplateContentSummary }) {
  const { t } = useTranslation();
  const { skillNames = [], commandNames = [], configFiles = [] } = summary ?? {};
  // Empty lists are dropped, so no heading appears with a count of 0. Two skills, no commands and
  // one config file give two sections, with the counts 2 and 1.
  const sections = [
    { title: t('halden.shareModal.skills'), names: skillNames },
    { title: t('halden.shareModal.commands'), names: commandNames },
    { title: t('halden.shareModal.configFiles'), names: configFiles },
  ].filter(({ names }) => names.length > 0);
  // Without this return an empty summary would still draw the dividing line and the heading.
  if (sections.length === 0) return null;
  return (
    <div className="space-y-3 border-line border-t pt-3">
      <h4 className="text-ink-2 text-row">{t('halden.shareModal.included')}</h4>
      {sections.map(({ title, names }) => (
        <section key={title}>
          <h5 className="mb-1 text-cap text-ink-3">
            {title} <span className="tabular-nums">{names.length}</span>
          </h5>
          <ul className="flex flex-wrap gap-1.5">
            {names.map((name) => (
              <li key={name} className="max-w-full">
                <Badge tone="neutral">{name}</Badge>
              </li>
            ))}
          </ul>
        </section>
      ))}
    </div>
  );
}

function Card({ children }: { children: ReactNode }) {
  return <section className="space-y-3 rounded-12 border border-line p-4">{children}</section>;
}

/**
 * An undefined or empty reason draws nothing, so callers can pass an optional text without a
 * check.
 */
function Reason({ children }: { children?: string }) {
  return children ? <p className="text-row text-warn">{children}</p> : null;
}
