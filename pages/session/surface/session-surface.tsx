import { CircleX, FolderOpen } from 'lucide-react';
import { type ReactNode, useCallback, useState } from 'react';
import { WorkingDirContext } from '../../conversation/markdown/working-dir-context.ts';
import { openSystemSettings } from '../../settings/model/open-system-settings.ts';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import { Button } from '../../shell/kit/button.tsx';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { useHaldenStore } from '../../shell/state/halden-context.ts';
import { ModelPicker } from '../pickers/model-picker.tsx';
import { useSessionRuntime } from '../runtime/use-session-runtime.ts';
import { NewSessionView } from './new-session-view.tsx';
import { SessionView } from './session-view.tsx';
import { useDeleteAllowed } from './state/use-delete-allowed.ts';
import { usePromptSetup } from './state/use-prompt-setup.ts';
import { useSelection } from './state/use-selection.ts';
import { useSessionCreation } from './state/use-session-creation.ts';
import { useSessionSending } from './state/use-session-sending.ts';

/**
 * The centre of the work area: the selected session, or the view for a new one. It stays mounted while it is not
 * `visible`, and holds what outlives a selection: the runtime, the prompt queues and each session's model and agent.
 */
export function SessionSurface({ visible = true }: { visible?: boolean }) {
  const { t } = useTranslation();
  const halden = useHaldenStore();
  const selection = useSelection();
  const runtime = useSessionRuntime();
  const [pickingModel, setPickingModel] = useState(false);
  const onPickModel = useCallback(() => setPickingModel(true), []);
  const setup = usePromptSetup(selection, runtime, onPickModel);
  const { models } = setup;
  const closePicker = useCallback(() => setPickingModel(false), []);
  const pickModel = useStableCallback((provider: string, model: string, displayName: string) => {
    models.pick(provider, model, displayName);
    closePicker();
  });
  const sending = useSessionSending(selection, runtime, setup);
  const creation = useSessionCreation(selection, setup);
  const deleteAllowed = useDeleteAllowed(selection.client);
  useWindowEvent('cron-run:open', (sessionId) => halden.getState().setSelectedSessionId(sessionId));

  function content(): ReactNode {
    if (!selection.workspaceId) return <EmptyState icon={FolderOpen} title={t('session.selectWorkspaceFirst')} />;
    if (!selection.sessionId) {
      return <NewSessionView preset={selection.preset} composerProps={setup.composerProps} creation={creation} />;
    }
    // A session that has loaded once stays on screen through every reload, and with it what is typed in it.
    if (runtime.session || runtime.messages.length > 0) {
      return <SessionView key={selection.key} {...{ visible, selection, runtime, setup, sending, deleteAllowed }} />;
    }
    if (runtime.loading || !runtime.error) return <CenteredSpinner />;
    return (
      <EmptyState failed icon={CircleX} title={t('session.loadSessionFailed')} description={runtime.error}>
        <Button size="small" onClick={() => void runtime.refresh()}>
          {t('common.retry')}
        </Button>
      </EmptyState>
    );
  }

  return (
    <WorkingDirContext value={selection.workingDir}>
      <div className="relative flex h-full min-w-0 flex-1 flex-col">{content()}</div>
      <ModelPicker
        open={pickingModel}
        currentModel={models.model}
        externalProviders={models.providers}
        externalConfiguredIds={models.configuredProviderIds}
        onClose={closePicker}
        onOpenSettings={openKeySettings}
        onPick={pickModel}
      />
    </WorkingDirContext>
  );
}

function openKeySettings(): void {
  openSystemSettings('developer');
}
