/*
 * Turns the `dialog` value of `mcps` into one component: its `kind` chooses the dialog and its
 * other fields fill it. As there is a single value, setting another replaces what is open, and
 * null closes it. Saving, connecting, installing and unbinding go back to `mcps`; trying a prompt
 * is handled here.
 */
import type { HubMcpItem } from '@velmor/shared/hub';
import { flushSync } from 'react-dom';
import { dispatchWindowEvent } from '../../../shell/base/window-events.ts';
import { useHaldenApp } from '../../../shell/state/work-page-state.tsx';
import { quickPromptsOf } from '../../model/mcp/mcp-market.ts';
import { FeishuConnectDialog } from '../dialogs/feishu-connect-dialog.tsx';
import { McpAuthDialog } from '../dialogs/mcp-auth-dialog.tsx';
import { McpCredentialsDialog } from '../dialogs/mcp-credentials-dialog.tsx';
import { McpEntryDialog } from '../dialogs/mcp-entry-dialog.tsx';
import { useMcpWorkspace } from '../entries/use-mcp-workspace.ts';
import { DetailDialog, InstallDialog } from './market-dialogs.tsx';
import type { GlobalMcps } from './use-global-mcps.ts';

/** The one dialog that is open over the MCP tab, if any. */
export function PageDialog({ mcps, marketItems }: { mcps: GlobalMcps; marketItems: HubMcpItem[] }) {
  const { gotoSession } = useHaldenApp();
  const { workspacePath } = useMcpWorkspace();
  const { dialog } = mcps;
  const close = () => mcps.setDialog(null);

  // For the dialogs that connect or authorize: the list is read again however they are closed, as
  // the server's status may have changed meanwhile.
  function closeAndReload(): void {
    close();
    void mcps.reload();
  }

  function tryPrompt(prompt?: string): void {
    // The editor of the new session must exist before it can receive the text.
    flushSync(() => gotoSession(null));
    // Without a prompt the session is opened and nothing is sent to its editor.
    if (prompt) dispatchWindowEvent('composer:prefill', prompt);
  }

  switch (dialog?.kind) {
    // A closed dialog is null, for which `dialog?.kind` gives undefined.
    case undefined:
      return null;
    case 'entry':
      return <McpEntryDialog initial={dialog.form} onSave={mcps.save} onClose={close} />;
    // The key mounts a fresh dialog for another server, so no state of the previous one is carried
    // over.
    case 'auth':
      return (
        <McpAuthDialog
          key={dialog.name}
          target={{ name: dialog.name, workspacePath }}
          onSuccess={() => mcps.connectAuthorized(dialog.name)}
          onClose={closeAndReload}
        />
      );
    case 'credentials':
      return (
        <McpCredentialsDialog
          target={{ name: dialog.name, workspacePath }}
          onConnected={() => mcps.connectWithCredentials(dialog.name)}
          onClose={closeAndReload}
        />
      );
    case 'feishu':
      return <FeishuConnectDialog name={dialog.name} onSuccess={mcps.reload} onClose={closeAndReload} />;
    // `installed` is worked out on each draw, so the install button is disabled as soon as the
    // list has an entry named like the item's slug.
    case 'install':
      return (
        <InstallDialog
          item={dialog.item}
          installed={mcps.installed.data.some(({ name }) => name === dialog.item.slug)}
          installing={mcps.installing.anyRuns}
          onInstall={() => mcps.install(dialog.item)}
          onClose={close}
        />
      );
    // The prompts belong to the market item whose slug is the entry's name. A server that is not
    // among the loaded items gives undefined, which `quickPromptsOf` has to accept.
    case 'detail':
      return (
        <DetailDialog
          name={dialog.entry.name}
          quickPrompts={quickPromptsOf(marketItems.find(({ slug }) => slug === dialog.entry.name))}
          onTry={tryPrompt}
          onUnbind={() => mcps.unbind(dialog.entry)}
          onClose={close}
        />
      );
  }
}
