import { chmodSync } from 'node:fs';
import type { RolldownOptions } from 'rolldown';
import { pageScripts } from './platform/desktop-shell/page-script-plugin.ts';

const development = process.env.NODE_ENV === 'development';
const hostFolder = development ? 'build-dev' : 'build';

/** Packages that bring files of their own (a compiled module, a program) and so stay outside the bundles. */
const external = ['@photostructure/sqlite', '@vscode/ripgrep'];

export default [
  {
    ...bundle('packages/main/host.ts', ''),
    // In several files, so that the browser can be started before most of the host is read.
    output: { dir: `packages/main/${hostFolder}`, format: 'esm', cleanDir: true, sourcemap: development },
  },
  program('platform/agent-server/halden-server.ts', 'packages/main/resouces/halden-server'),
  program('platform/agent-server/zarn.ts', 'platform/zarn/bin/zarn'),
  program(
    'packages/main/agent-config/writer/velmor-artifacts-mcp.ts',
    'packages/main/resouces/velmor-artifacts/velmor-artifacts-mcp',
  ),
  program(
    'packages/main/browser/boards/agent-tools/velmor-board-mcp.ts',
    'packages/main/resouces/velmor-board/velmor-board-mcp',
  ),
  program(
    'packages/main/browser/gateway/tool-server/velmor-browser-mcp.ts',
    'packages/main/resouces/browser/velmor-browser-mcp',
  ),
  program('platform/cloud/cloud.ts', 'platform/cloud/build/velmor-cloud'),
] satisfies RolldownOptions[];

function bundle(input: string, file: string): RolldownOptions {
  return {
    input,
    platform: 'node',
    external,
    plugins: [pageScripts],
    checks: { bundlerTimings: false },
    output: { file, format: 'esm', codeSplitting: false, sourcemap: development },
  };
}

/** A bundle that the system starts by its path. */
function program(input: string, file: string): RolldownOptions {
  const options = bundle(input, file);
  return {
    ...options,
    output: { ...options.output, banner: '#!/usr/bin/env node' },
    plugins: [{ name: 'executable', writeBundle: () => chmodSync(file, 0o755) }],
  };
}
