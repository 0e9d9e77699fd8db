/*
 * Describes the agent's files for a diagnostics report: the paths where each is looked for, and
 * the version of the zarn package. The paths are listed without testing whether a file is there,
 * so the list also shows where one is missing.
 */
import { existsSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { fieldsOf } from '@velmor/shared/is-record';
import { type Installation, resolveResourcesDir } from '../../core/base/resource-folders.ts';
import type { SidecarBinary } from '../../core/maintenance/diagnostics-report.ts';
import { packageFolders, sidecarBinaryName, sidecarPlatformKey, zarnBinCandidates } from './sidecar-binaries.ts';

/** The agent's files that a diagnostics report describes. */
export function listSidecarBinaries(installation: Installation, target = sidecarPlatformKey()): SidecarBinary[] {
  const bundled = (name: string) => [
    { path: join(resolveResourcesDir(installation), name), variant: 'bundled' as const },
  ];
  // For windows-x64 these are four paths: two package folders, each with the baseline package
  // before the standard one.
  const candidates = zarnBinCandidates(installation, target).map((path) => ({
    path,
    variant: path.includes('zarn-windows-x64-baseline') ? ('baseline' as const) : ('standard' as const),
  }));
  return [
    { name: 'zarn', target, candidates },
    { name: 'halden-server', target, candidates: bundled(sidecarBinaryName('halden-server', target)) },
    { name: 'versions.json', candidates: bundled('versions.json') },
  ];
}

export function readZarnPackageVersion(installation: Installation): string {
  const name = `zarn-${sidecarPlatformKey()}`;
  try {
    // The first manifest found wins, and the node_modules folders above this module come before
    // the app's. The look-up gives null for a module built into Node.js, hence the empty list.
    const folders = [...(createRequire(import.meta.url).resolve.paths(name) ?? []), ...packageFolders(installation)];
    const manifest = folders.map((folder) => join(folder, name, 'package.json')).find(existsSync);
    return String((manifest && fieldsOf(JSON.parse(readFileSync(manifest, 'utf8'))).version) ?? 'unknown');
  } catch {
    // A damaged installation is a reason to send feedback, so it must not prevent it.
    return 'unknown';
  }
}
