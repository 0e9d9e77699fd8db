/*
 * Shows the MCP servers that the user has installed and, on request, their configuration in a
 * dialog. The list and the setting both come from the provider's state; nothing here requests them
 * on mount. Removing a server goes through the changes hook, whose reload then takes the card out
 * of the list.
 */
import { Input } from 'antd';
import { Blocks, Folder, Plus, Settings } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from '../../../shell/base/translation.ts';
import { rendererLogger } from '../../../shell/host/page-logger.ts';
import { Button } from '../../../shell/kit/button.tsx';
import { Dialog, DialogActions } from '../../../shell/kit/dialog.tsx';
import { EmptyState } from '../../../shell/kit/empty-state.tsx';
import { Field } from '../../../shell/kit/field.tsx';
import { IconButton } from '../../../shell/kit/icon-button.tsx';
import { McpConfigEditor } from './mcp-config-editor.tsx';
import { CARD_GRID, MarketPillButton, McpMarketCard, useMyMcpChanges } from './mcp-market-card.tsx';
import { useMcp } from './mcp-provider.tsx';

/**
 * For display only: the read-only field of the dialog shows it, and no path is built from it here.
 */
const CONFIG_FOLDER = '~/.velmor/mcp';

export function MyMcpList() {
  const { t } = useTranslation();
  const { myMcpList } = useMcp();
  // Removal is enough here: each card finds its item in the same list that is being shown, so it
  // offers to uninstall and never calls for an install.
  const { remove } = useMyMcpChanges();
  // The dialog is mounted only while this is true, so every opening starts with a new editor that
  // holds the current setting, without what was typed before.
  const [settingsOpen, setSettingsOpen] = useState(false);
  return (
    <>
      <div className="flex h-15.5 shrink-0 items-center justify-end">
        <IconButton title={t('mcp.settings')} onClick={() => setSettingsOpen(true)}>
          <Settings size={16} />
        </IconButton>
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto">
        {myMcpList.length > 0 ? (
          <div className={CARD_GRID}>
            {myMcpList.map((mcp) => (
              <McpMarketCard key={mcp.id} mcp={mcp} onRemove={remove} />
            ))}
          </div>
        ) : (
          <EmptyState icon={Blocks} title={t('mcp.noInstalled')}>
            <MarketPillButton>
              <Plus size={14} />
              {t('mcp.addServer')}
            </MarketPillButton>
          </EmptyState>
        )}
      </div>
      {settingsOpen && <McpSettingsDialog onClose={() => setSettingsOpen(false)} />}
    </>
  );
}

/** Shows the configuration. No host action saves it. */
function McpSettingsDialog({ onClose }: { onClose(): void }) {
  const { t } = useTranslation();
  // An empty object until the setting has been fetched, which the editor shows as {}. A later
  // value changes the text and replaces the editor's content, whereas a render with an equal
  // setting gives the same string and leaves typed text alone.
  const { mcpSetting } = useMcp();
  return (
    <Dialog title={t('mcp.settings')} width={600} onDismiss={onClose}>
      <Field className="mt-4" label={t('mcp.localFilePath')}>
        {(id) => <Input readOnly id={id} value={CONFIG_FOLDER} suffix={<Folder size={14} className="text-ink-3" />} />}
      </Field>
      <p className="mt-4 mb-1.5 text-ink-2 text-row">{t('mcp.configContent')}</p>
      <McpConfigEditor
        label={t('mcp.configContent')}
        codeType="json"
        text={JSON.stringify(mcpSetting, null, 2)}
        // Not the text itself: a configuration holds keys.
        onChange={(text) => rendererLogger.info(`[McpMarket] configuration edited (${text.length} characters)`)}
      />
      <DialogActions>
        <Button data-autofocus onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button look="primary" disabled>
          {t('common.ok')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
