import { existsSync, readFileSync, realpathSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { parseArgs } from 'node:util';
import { agentFolders } from './environment/server-environment.ts';

const USAGE = `Usage:
  zarn --version
  zarn debug config
  zarn serve --hostname <address> --port <number>
  zarn auth logout --standalone <integration id> <credential id>`;

// The host takes any output on standard error for a broken configuration, a warning of Node's included.
process.removeAllListeners('warning');

try {
  await run();
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exitCode = 1;
}

/** Each job loads only what it needs: the host waits for some of them while the app starts. */
async function run(): Promise<void> {
  const { values, positionals } = parseArgs({
    allowPositionals: true,
    options: {
      version: { type: 'boolean' },
      standalone: { type: 'boolean' },
      hostname: { type: 'string', default: '127.0.0.1' },
      port: { type: 'string', default: '0' },
    },
  });
  const [command, subcommand, integrationId, credentialId] = positionals;
  if (values.version) return printVersion();
  if (command === 'debug' && subcommand === 'config') return checkConfiguration();
  if (command === 'serve') return serve(values.hostname, Number(values.port));
  if (command === 'auth' && subcommand === 'logout' && integrationId && credentialId) {
    return (await credentialStore()).remove(integrationId, credentialId);
  }
  throw new Error(USAGE);
}

/** The built program is "bin/zarn" of its package. */
function printVersion(): void {
  console.log(JSON.parse(readFileSync(new URL('../package.json', import.meta.url), 'utf8')).version);
}

async function checkConfiguration(): Promise<void> {
  const { ConfigurationFiles } = await import('./configuration/configuration-files.ts');
  new ConfigurationFiles(agentFolders(process.env).configuration).read(workingFolder());
}

/**
 * The path as the caller wrote it, if `PWD` contains it: the host compares paths as texts, and they may contain links.
 */
function workingFolder(): string {
  const spelled = process.env.PWD;
  return spelled && existsSync(spelled) && realpathSync(spelled) === realpathSync('.') ? spelled : process.cwd();
}

async function serve(hostname: string, port: number): Promise<void> {
  const password = process.env.ZARN_PASSWORD;
  if (!password) throw new Error('ZARN_PASSWORD is not set');
  const { serveCredentials } = await import('./credentials/credential-server.ts');
  const store = await credentialStore();
  store.create();
  const server = await serveCredentials(store, { hostname, port, password });
  // Writes are synchronous, so none is in progress here.
  process.once('SIGTERM', () => process.exit(0));
  // A server on a port always has an address of this form.
  console.log(`server listening on http://${hostname}:${(server.address() as AddressInfo).port}`);
}

async function credentialStore() {
  const { CredentialStore } = await import('./credentials/credential-store.ts');
  return new CredentialStore(process.env);
}
