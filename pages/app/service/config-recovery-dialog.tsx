/*
 * Shows a broken configuration file with its error and offers the ways to go on. The request comes
 * from outside, and each choice goes back through `onResolve` together with the request's id.
 * Opening the file is not a choice: it leaves the dialog open and adds the button for a retry.
 */
import type { ConfigRecoveryChoice } from '@velmor/shared/actions/halden';
import { SquareArrowOutUpRight, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { sendToHost } from '../../shell/host/page-bridge.ts';
import { Button } from '../../shell/kit/button.tsx';
import { Dialog } from '../../shell/kit/dialog.tsx';
import type { ConfigPrompts } from './config-prompts.ts';

/** Long English labels wrap in a narrow window. */
const CHOICE = 'h-auto min-h-8 whitespace-normal py-1';

interface ConfigRecoveryDialogProps {
  /**
   * Null renders nothing, so the owner closes the dialog by clearing the request.
   */
  request: ConfigPrompts['configRecoveryRequest'];
  onResolve(requestId: string, choice: ConfigRecoveryChoice): void;
}

/** Asks how to repair a configuration that prevents the start of the agent server. Only a choice closes the dialog. */
export function ConfigRecoveryDialog({ request, onResolve }: ConfigRecoveryDialogProps) {
  const { t, i18n } = useTranslation();
  // Belongs to one request. The owner keys the dialog by the request's id, so the next request
  // starts with false and again without the retry button.
  const [fileOpened, setFileOpened] = useState(false);
  if (!request) return null;

  const { requestId, attempt, maxAttempts, filePath, fieldPaths, canSurgical } = request;
  // Returns a handler rather than acting at once, so that it can be called while rendering:
  // `choose('retry')` sends nothing until the click.
  const choose = (choice: ConfigRecoveryChoice) => () => onResolve(requestId, choice);
  // Only asks the host to open the file. The agent server's start still waits for a choice, which
  // the user can make after editing.
  const openFile = () => {
    sendToHost('halden:openConfigFile', { filePath });
    setFileOpened(true);
  };
  // The label and the suffix are separate translations. English needs a space between them; for
  // other languages they are joined directly.
  const title = (
    <span className="flex items-center gap-2">
      <TriangleAlert size={20} className="shrink-0 text-dot-run" />
      {t(request.isGlobal ? 'configRecovery.globalLabel' : 'configRecovery.workspaceLabel')}
      {i18n.language === 'en' && ' '}
      {t('configRecovery.titleSuffix')}
    </span>
  );

  // With `canSurgical` the targeted repair is the primary button and the full reset a plain one.
  // Without it the reset becomes primary, but in the colour for bad outcomes, as it discards more.
  // The focus mark sits on the button that opens the file, so that it is not on a choice that
  // changes the configuration. Field paths are joined for display: [["mcp", "files"], ["model"]]
  // reads "mcp.files, model".
  return (
    <Dialog title={title} width={560}>
      <p className="text-ink-2">{t('configRecovery.attemptHint', { attempt, maxAttempts })}</p>
      <p className="mt-3 rounded-8 bg-code px-3 py-2 text-ink-3 text-row">
        {t('configRecovery.fileLabel')} <code className="select-text break-all text-cap text-ink-1">{filePath}</code>
      </p>
      <div className="mt-2 select-text rounded-8 border border-warn-line bg-warn-soft px-3 py-2 text-row">
        <p className="wrap-anywhere flex flex-wrap items-baseline gap-x-2">
          <span className="font-semibold text-warn">
            {t(request.isSyntaxError ? 'configRecovery.syntaxError' : 'configRecovery.fieldError')}
          </span>
          {fieldPaths.length > 0 && (
            <code className="text-cap">{fieldPaths.map((keys) => keys.join('.')).join(', ')}</code>
          )}
        </p>
        <pre className="wrap-anywhere mt-1 max-h-32 overflow-y-auto whitespace-pre-wrap text-cap text-ink-2">
          {request.message}
        </pre>
      </div>

      <div className="mt-4 flex flex-col gap-2">
        {canSurgical && (
          <Button look="primary" className={CHOICE} onClick={choose('surgical')}>
            {t('configRecovery.surgicalAction')}
          </Button>
        )}
        <Button data-autofocus className={CHOICE} icon={<SquareArrowOutUpRight size={14} />} onClick={openFile}>
          {t('configRecovery.openFileAction')}
        </Button>
        {fileOpened && (
          <Button look="primary" className={CHOICE} onClick={choose('retry')}>
            {t('configRecovery.retryAction')}
          </Button>
        )}
        <Button
          look={canSurgical ? 'plain' : 'primary'}
          className={cn(CHOICE, !canSurgical && 'bg-bad-solid enabled:hover:bg-bad-solid/90')}
          onClick={choose('full-reset')}
        >
          {t('configRecovery.fullResetAction')}
        </Button>
        <Button look="text" className={CHOICE} onClick={choose('cancel')}>
          {t('configRecovery.cancelAction')}
        </Button>
      </div>
      <p className="mt-4 text-cap text-ink-3">
        {t('configRecovery.hintPrefix')} <code>{t('configRecovery.hintCode')}</code> {t('configRecovery.hintSuffix')}
      </p>
    </Dialog>
  );
}
