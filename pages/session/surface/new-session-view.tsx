/*
 * Shows the start page of a session that doesn't exist yet: a title bar, the welcome, and a
 * composer whose first prompt creates the session. It keeps no state of its own. The choices come
 * from `setup` and the progress from `creation`, both held by the surface around it, so they
 * survive when this view is replaced by an open session. Sending and aborting go straight to
 * `creation`.
 */
import { Check, TriangleAlert, Users } from 'lucide-react';
import { WelcomeScreen } from '../../conversation/list/welcome-screen.tsx';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { TitleBar } from '../../shell/state/title-bar.tsx';
import { useHaldenApp } from '../../shell/state/work-page-state.tsx';
import { Composer } from '../composer/composer.tsx';
import type { PromptSetup } from './state/use-prompt-setup.ts';
import type { SessionCreation } from './state/use-session-creation.ts';

interface NewSessionViewProps {
  setup: PromptSetup;
  creation: SessionCreation;
}

/** The welcome and the composer for the first prompt of a session. */
export function NewSessionView({ setup, creation }: NewSessionViewProps) {
  const { target, composerProps } = setup;
  const { preset } = target;
  // While `preparing` is true, the welcome and the composer both show the wait, and aborting
  // cancels the creation instead of a run.
  const { preparing, draft, teamConnectionIssue } = creation;
  const { t } = useTranslation();
  const { openExtensionsPage } = useHaldenApp();
  // Spread into the composer after its other workspace and agent properties, so a team draft
  // replaces them; without a draft nothing is spread. An empty display name also falls back to the
  // general one, hence `||`.
  const teamProps = draft && {
    selectedAgent: draft.slug,
    agentDisplayName: draft.displayName || t('halden.agentTeams.sessionNameFallback'),
    workspaceSelection: { value: draft.workspaceId, onChange: creation.changeDraftWorkspace, localOnly: true },
  };
  // The idle badge is fixed, since there is no session whose status it could follow.
  return (
    <>
      <TitleBar>
        <h1 className="truncate font-semibold text-ui">{t('halden.newSession')}</h1>
        <span className="flex h-5.5 shrink-0 items-center gap-1 rounded-full bg-ok-soft px-2 text-cap text-ok">
          <Check size={12} strokeWidth={2.25} />
          {t('halden.idle')}
        </span>
        <Button
          size="small"
          icon={<Users size={14} />}
          className="no-drag ml-auto"
          onClick={() => openExtensionsPage('agents')}
        >
          {t('halden.agentTeams.openMarket')}
        </Button>
      </TitleBar>

      <div className="flex min-h-0 flex-1 flex-col items-center justify-center gap-9 pb-24">
        <WelcomeScreen preparing={preparing} preset={preset} />
        <div className="w-9/10 max-w-180">
          {teamConnectionIssue && (
            <div
              role="alert"
              className="mb-2 flex min-h-9 items-center gap-2 rounded-8 border border-warn-line bg-warn-soft py-1 pr-1 pl-3 text-row"
            >
              <TriangleAlert size={14} className="shrink-0 text-warn" />
              <span className="min-w-0 flex-1 select-text wrap-anywhere">{teamConnectionIssue.message}</span>
              <Button look="text" size="small" className="text-accent-ink" onClick={teamConnectionIssue.onManage}>
                {t('halden.agentTeams.manageConnections')}
              </Button>
            </div>
          )}
          <Composer
            {...composerProps}
            workspaceSelection={{
              value: target.workspaceId,
              // Takes effect only without a team draft; with one, its own workspace selection,
              // which changes the draft instead, has replaced this one.
              onChange: (workspaceId) => setup.drafts.choose(null, { workspaceId }),
            }}
            {...teamProps}
            onSend={creation.createSessionAndSend}
            onAbort={creation.cancel}
            busy={preparing}
            warming={preparing}
            showWelcomeIcon
            welcomePreparing={preparing}
            preset={preset}
          />
        </div>
      </div>
    </>
  );
}
