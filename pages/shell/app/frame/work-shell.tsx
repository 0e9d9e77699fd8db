/*
 * Fills the work area with a greeting, or with an error and a retry button when the agent service
 * reports a failure. The service is handed in by the caller, and this code keeps no state of its
 * own.
 */
import { CircleX } from 'lucide-react';
import { useTranslation } from '../../base/translation.ts';
import { BrandWordmark } from '../../kit/brand.tsx';
import { Button } from '../../kit/button.tsx';
import { EmptyState } from '../../kit/empty-state.tsx';
import type { AgentService } from '../../state/agent-service.ts';

/** The place of the work area. Until there is one it greets the user, and says when the agent server will not start. */
export function WorkspaceShell({ agentService: { failure, retry } }: { agentService: AgentService }) {
  const { t } = useTranslation();
  // Tests the object and not its text, because a failure may carry an empty message. The greeting
  // returns once `failure` is null again.
  if (failure) return <ServiceStartError message={failure.message} onRetry={retry} />;
  return (
    <div className="flex h-full flex-col items-center justify-center-safe overflow-y-auto p-6 text-center">
      <BrandWordmark className="shrink-0 text-ink-3" />
      <h1 className="mt-3 text-hero">{t('halden.welcomeTitle')}</h1>
      <p className="mt-2 mb-12 text-balance text-ink-3">{t('frame.workNotBuiltYet')}</p>
    </div>
  );
}

/**
 * Shows the message as it comes, untranslated; only the title and the button are translated.
 */
function ServiceStartError({ message, onRetry }: { message: string; onRetry: () => void }) {
  const { t } = useTranslation();
  return (
    <EmptyState failed icon={CircleX} title={t('halden.serviceStartFailed')} description={message}>
      <Button size="small" onClick={onRetry}>
        {t('common.retry')}
      </Button>
    </EmptyState>
  );
}
