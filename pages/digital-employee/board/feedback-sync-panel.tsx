/*
 * Loads how far the feedback of a project has been read, and reads on from there at the press of a
 * button. The cursor decides whether the panel is visible and what its button and its note say. A
 * sync that the host refuses for want of consent leads to a question, and a yes starts the same
 * sync again with the reason attached. Results and failures end up in one line below the button.
 */
import { NEEDS_CONSENT } from '@velmor/shared/digital-employee/project-config';
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import { useEffect, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { messageOf } from '../../shell/base/error-message.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { digitalEmployeeClient } from '../model/digital-employee-client.ts';
import { useConsent } from '../work-items/use-consent.tsx';
import { BoardPanel } from './board-panel.tsx';

interface FeedbackSyncPanelProps {
  workspaceId: string;
  /**
   * Awaited, so the button stays busy until the caller has finished.
   */
  onSynced(): Promise<void>;
}

/** How far the feedback has been read. */
interface Cursor {
  /**
   * 0 means that nothing has been read yet.
   */
  afterId: number;
  hasMore: boolean;
}

interface Outcome {
  text: string;
  failed: boolean;
}

/** Imports the project's user feedback as work items. Renders nothing for a project without a feedback source. */
export function FeedbackSyncPanel({ workspaceId, onSynced }: FeedbackSyncPanelProps) {
  const { t } = useTranslation();
  const askToAllow = useConsent();
  // Null hides the whole panel.
  const [cursor, setCursor] = useState<Cursor | null>(null);
  const [syncing, setSyncing] = useState(false);
  const [outcome, setOutcome] = useState<Outcome | null>(null);

  useEffect(() => {
    // Turns false on unmounting or for another workspace, so that a late answer cannot set the
    // cursor of a project no longer shown.
    let shown = true;
    void digitalEmployeeClient.getFeedbackSyncState(workspaceId).then(
      ({ code, data }) => {
        if (!shown || code !== 0 || !data?.available) return;
        // A missing or non-numeric position gives NaN, which `|| 0` turns into 0.
        setCursor({ afterId: Number(data.config?.afterId) || 0, hasMore: Boolean(data.config?.hasMore) });
      },
      // The panel stays hidden until its state is loaded.
      () => {},
    );
    return () => {
      shown = false;
    };
  }, [workspaceId]);

  /** @param allowed The reason of a refusal, to which the user has said yes. */
  async function sync(name: string, allowed?: RefusalReason) {
    setSyncing(true);
    setOutcome(null);
    try {
      const { code, data, msg, reason } = await digitalEmployeeClient.syncFeedback(workspaceId, allowed);
      // Returning here still runs `finally`, so the button is not busy while the question is open.
      // `name` is the button's label at the click and is passed on unchanged.
      if (code === NEEDS_CONSENT && reason) return askToAllow(name, reason, (answered) => void sync(name, answered));
      if (code !== 0 || !data) throw new Error(msg);
      const { fetchedCount: fetched, createdCount: created, nextAfterId, hasMore } = data;
      // Set before `onSynced`, so the progress is kept even if that call fails.
      setCursor({ afterId: nextAfterId, hasMore });
      const more = hasMore ? ` · ${t('halden.digitalEmployeeSync.more')}` : '';
      setOutcome({ text: t('halden.digitalEmployeeSync.result', { fetched, created, more }), failed: false });
      await onSynced();
    } catch (error) {
      // The translated text steps in when the error yields no message.
      setOutcome({ text: messageOf(error) || t('halden.digitalEmployeeSync.failed'), failed: true });
    } finally {
      setSyncing(false);
    }
  }

  if (!cursor) return null;
  const { afterId, hasMore } = cursor;
  const action = t(hasMore ? 'halden.digitalEmployeeSync.continue' : 'halden.digitalEmployeeSync.syncNow');
  const progress =
    afterId > 0 ? t('halden.digitalEmployeeSync.cursor', { id: afterId }) : t('halden.digitalEmployeeSync.notSynced');
  return (
    <BoardPanel
      title={t('halden.digitalEmployeeSync.title')}
      note={progress}
      description={t('halden.digitalEmployeeSync.description')}
    >
      <Button size="small" className="justify-self-start" busy={syncing} onClick={() => void sync(action)}>
        {syncing ? t('halden.digitalEmployeeSync.syncing') : action}
      </Button>
      {outcome && (
        <p
          role={outcome.failed ? 'alert' : 'status'}
          className={cn('select-text wrap-anywhere', outcome.failed ? 'text-bad' : 'text-ink-3')}
        >
          {outcome.text}
        </p>
      )}
    </BoardPanel>
  );
}
