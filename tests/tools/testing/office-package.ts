import { execFileSync, spawnSync } from 'node:child_process';
import { chmodSync } from 'node:fs';
import { join } from 'node:path';
import { writeFiles } from '../../../packages/main/agent-config/testing/test-host.ts';
import { testFolder } from '../../../packages/main/core/testing/test-folder.ts';
import { ENTRY_SCRIPT } from '../../testing/running-program.ts';

const PROGRAM = 'opt/quenby/usr/bin/fennor-cli';

/** Replaces the word processor: an MCP server whose only tool returns the arguments that it was started with. */
const STAND_IN = `#!${process.execPath}
if (process.argv.includes('--help')) {
  console.error('usage: mcp [--automation-read-root DIR] [--automation-write-root DIR]');
  process.exit(2);
}
require('node:readline').createInterface(process.stdin).on('line', (line) => {
  const { id, method, params } = JSON.parse(line);
  const results = {
    initialize: { protocolVersion: params?.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'fennor', version: '1' } },
    'tools/list': { tools: [{ name: 'arguments', inputSchema: { type: 'object', properties: {} } }] },
    'tools/call': { content: [{ type: 'text', text: process.argv.slice(2).join('|') }] },
  };
  if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: results[method] ?? {} }));
});
`;

// Only a part of /var/cache is hidden: without the font cache, the browser takes long to start.
const EMPTY_SYSTEM = `for folder in /opt /etc/apt /var/lib/dpkg /var/lib/apt /var/cache/apt /var/log; do mount -t tmpfs empty "$folder" || exit 1; done
mkdir -p /var/lib/dpkg/updates /var/lib/dpkg/info /var/lib/apt/lists/partial /var/cache/apt/archives/partial /var/log/apt &&
touch /var/lib/dpkg/status && echo 'APT::Sandbox::User "root";' > /etc/apt/apt.conf &&
export PATH="$PATH:/usr/sbin:/sbin" && exec "$@"`;

/**
 * The arguments of `unshare` that run a command as root in a system without packages. What the real package manager
 * installs there is invisible to other processes, and disappears with the command.
 */
export const IN_EMPTY_SYSTEM = ['-rm', 'sh', '-c', EMPTY_SYSTEM, 'sh'];

/** Builds the ".deb" of this replacement. Undefined when this machine cannot install it in an empty system. */
export function installableOfficePackage(): string | undefined {
  if (spawnSync('dpkg-deb', ['--version']).status !== 0) return undefined;
  const tree = writeFiles(testFolder(), {
    'DEBIAN/control':
      'Package: fennor\nVersion: 1.0.0\nArchitecture: all\nMaintainer: Velmor\nDescription: A stand-in\n',
    [PROGRAM]: STAND_IN,
  });
  for (const path of ['', 'DEBIAN', PROGRAM]) chmodSync(join(tree, path), 0o755);
  const file = join(testFolder(), 'fennor.deb');
  execFileSync('dpkg-deb', ['--root-owner-group', '--build', tree, file]);
  // The empty system hides /opt, which may contain Node.js, the checkout or the browser.
  const script = '/usr/bin/apt-get install -y "$0" && "$1" --check "$2" && chromium --version';
  const trial = ['sh', '-c', script, file, process.execPath, ENTRY_SCRIPT];
  return spawnSync('unshare', [...IN_EMPTY_SYSTEM, ...trial]).status === 0 ? file : undefined;
}
