/*
 * Holds two dialogs: one shows a hub item before it is installed, the other offers prompts for a
 * server that is ready. Both only draw their props and report clicks, so installing, unbinding and
 * closing are up to the caller.
 */
import type { HubMcpItem } from '@velmor/shared/hub';
import { INSTALLABLE_MCP_PROFILE } from '@velmor/shared/mcp-entry';
import { useTranslation } from '../../../shell/base/translation.ts';
import { Button } from '../../../shell/kit/button.tsx';
import { DialogActions } from '../../../shell/kit/dialog.tsx';
import { McpDialog } from '../dialogs/mcp-dialog.tsx';

interface InstallDialogProps {
  item: HubMcpItem;
  installed: boolean;
  installing: boolean;
  onInstall(): void;
  onClose(): void;
}

/**
 * While `installing`, the dialog gets no `onDismiss` and its cancel button is disabled, so it
 * stays open until the caller takes it away or the install ends. An item that is already installed
 * can be viewed, but its install button is disabled.
 */
export function InstallDialog({ item, installed, installing, onInstall, onClose }: InstallDialogProps) {
  const { t } = useTranslation();
  // An item with another profile can still be read about: the line under the description says that
  // it does not fit, and the install button is disabled.
  const compatible = item.profile === INSTALLABLE_MCP_PROFILE;
  return (
    <McpDialog title={item.name} onDismiss={installing ? undefined : onClose}>
      <p className="max-h-72 select-text overflow-y-auto whitespace-pre-line text-ink-2 text-ui">{item.description}</p>
      <p className="mt-3 text-cap text-ink-3">
        {`Ostrel · v${item.latestVersion ?? ''} · ${compatible ? 'Velmor' : t('halden.mcp.market.incompatible')}`}
      </p>
      <DialogActions>
        <Button data-autofocus disabled={installing} onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button look="primary" busy={installing} disabled={installed || !compatible} onClick={onInstall}>
          {t('halden.mcp.market.installToApp')}
        </Button>
      </DialogActions>
    </McpDialog>
  );
}

interface DetailDialogProps {
  name: string;
  /**
   * Each text is also its React key in the list, so no two may be equal.
   */
  quickPrompts: string[];
  /**
   * Called without a prompt when there are no suggestions: the main button passes
   * `quickPrompts[0]`, which is undefined for an empty list. With ['a', 'b'] it passes 'a', and
   * the rows pass their own text.
   */
  onTry(prompt?: string): void;
  onUnbind(): void;
  onClose(): void;
}

/** The dialog of an authorised server, with suggestions for the first prompt. */
export function DetailDialog({ name, quickPrompts, onTry, onUnbind, onClose }: DetailDialogProps) {
  const { t } = useTranslation();
  return (
    <McpDialog title={name} onDismiss={onClose}>
      <p className="text-ink-2 text-ui">{t('halden.mcp.detail.ready')}</p>
      {quickPrompts.length > 0 && (
        <>
          <h3 className="mt-4 mb-1.5 text-cap text-ink-3">{t('halden.mcp.detail.examples')}</h3>
          <div className="divide-y divide-line overflow-hidden rounded-8 border border-line">
            {quickPrompts.map((prompt) => (
              <button
                key={prompt}
                type="button"
                className="block w-full px-3 py-2 text-left text-row -outline-offset-2 transition-colors wrap-anywhere hover:bg-hover"
                onClick={() => onTry(prompt)}
              >
                {prompt}
              </button>
            ))}
          </div>
        </>
      )}
      <DialogActions>
        <Button onClick={onUnbind}>{t('halden.mcp.unbind')}</Button>
        <Button data-autofocus look="primary" onClick={() => onTry(quickPrompts[0])}>
          {t('halden.mcp.detail.try')}
        </Button>
      </DialogActions>
    </McpDialog>
  );
}
