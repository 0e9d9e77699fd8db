import { CircleX, Compass } from 'lucide-react';
import { useEffect } from 'react';
import { useLocation, useNavigate, useRouteError } from 'react-router';
import { arrangementOf } from '../../shell/base/route-arrangement.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useHubEvent } from '../../shell/host/hub-event.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { Button } from '../../shell/kit/button.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';

export function MissingPage() {
  const { t } = useTranslation();
  return (
    <EmptyState icon={Compass} title={t('frame.notFound')}>
      <WayHome />
    </EmptyState>
  );
}

/** Shown in place of views that failed to render. */
export function FailedPage() {
  const { t } = useTranslation();
  const error = useRouteError();
  // The router has caught the error, so the page's error handlers do not get it.
  useEffect(() => rendererLogger.error('[Routes]', error), [error]);
  useHubEvent('window:newChat', () => window.location.reload());
  return (
    <EmptyState failed icon={CircleX} title={t('frame.pageFailed')}>
      <Button size="small" onClick={() => window.location.reload()}>
        {t('common.retry')}
      </Button>
    </EmptyState>
  );
}

/** Not at home itself, and not in the windows that have none. */
function WayHome() {
  const { t } = useTranslation();
  const { pathname } = useLocation();
  const navigate = useNavigate();
  if (pathname === '/' || arrangementOf(pathname) === 'bare') return null;
  return (
    <Button size="small" onClick={() => void navigate('/')}>
      {t('common.back')}
    </Button>
  );
}
