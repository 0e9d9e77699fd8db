import { writeSync } from 'node:fs';
import { ActionDispatcher } from '../../../core/channel/action-dispatcher.ts';
import { openSecureStorage } from '../../../core/storage/secure-storage.ts';
import { OstrelClient } from '../../hub/hub-client.ts';
import { registerMcpInputActions } from '../actions/mcp-input-actions.ts';
import { registerMcpMarketActions } from '../actions/mcp-market.ts';
import { removeMcpEntry, upsertMcpEntry } from '../agent-config-file.ts';
import { McpCredentialInputs } from '../mcp-credential-inputs.ts';

// Adds an entry of the given name with a credential and prints "ready". Until it is killed, it then stores that
// credential again, and removes and installs the hub's package "clock". Every failure goes to the standard error.

const [home = '', configDir = '', name = ''] = process.argv.slice(2);
const complain = (...values: unknown[]) => writeSync(2, `${values.join(' ')}\n`);
const log = { info() {}, debug() {}, warn: complain, error: complain };
const actions = new ActionDispatcher();
const paths = { app: home, home, userData: home, executable: process.execPath };
const hub = new OstrelClient({ packaged: false, version: '1.0.0', paths }, process.env);
const inputs = new McpCredentialInputs(openSecureStorage(home, log), configDir);
const noServer = {
  isRunning: () => false,
  waitForReady: async () => null,
  restartZarnForEnvRefresh: async () => false,
};
registerMcpMarketActions(actions, { configDir, hub, marketplaceOrigin: '', log });
registerMcpInputActions(actions, { configDir, inputs, service: noServer, log });

const save = (values: Record<string, string>) =>
  actions.emitWithReturn('mcp:saveInputs', { workspacePath: home, name, values });

upsertMcpEntry(configDir, name, { type: 'local', command: ['server'], environment: { KEY: '{env:KEY}' } });
await save({ KEY: `secret of ${name}` });
for (let turn = 0; ; turn += 1) {
  removeMcpEntry(configDir, 'clock');
  await actions.emitWithReturn('mcp:installMarket', { slug: 'clock', version: '1.0.0' });
  if (turn === 0) writeSync(1, 'ready\n');
  await save({});
}
