import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type Installation, resolveResourcesDir } from '../../core/base/resource-folders.ts';

export type PlatformKey = `${'windows' | 'darwin' | 'linux'}-${'x64' | 'arm64'}`;

export function sidecarPlatformKey(platform: string = process.platform, arch: string = process.arch): PlatformKey {
  const system = platform === 'win32' ? 'windows' : platform === 'darwin' ? 'darwin' : 'linux';
  return `${system}-${arch === 'arm64' ? 'arm64' : 'x64'}`;
}

/** The file name of one of our executables on a platform. */
export function sidecarBinaryName(name: string, key = sidecarPlatformKey()): string {
  if (key === 'windows-arm64') return `${name}-windows-arm64.exe`;
  return key === 'windows-x64' ? `${name}.exe` : name;
}

/** In the order of their look-up: a "baseline" package also runs on older processors. @public */
export function zarnPackageNames(key = sidecarPlatformKey()): string[] {
  return key === 'windows-x64' || key === 'linux-x64' ? [`zarn-${key}-baseline`, `zarn-${key}`] : [`zarn-${key}`];
}

export function getHaldenServerBinPath(installation: Installation): string | null {
  const path = join(resolveResourcesDir(installation), sidecarBinaryName('halden-server'));
  return existsSync(path) ? path : null;
}

export function getZarnBinPath(installation: Installation, key = sidecarPlatformKey()): string | null {
  return zarnBinCandidates(installation, key).find((path) => existsSync(path)) ?? null;
}

export function zarnBinCandidates(installation: Installation, key: PlatformKey): string[] {
  const program = key.startsWith('windows-') ? 'zarn.exe' : 'zarn';
  return packageFolders(installation).flatMap((folder) =>
    zarnPackageNames(key).map((name) => join(folder, name, 'bin', program)),
  );
}

/** The agent program is an installed package: the app's own, or that of the checkout two levels above it. */
export function packageFolders({ paths }: Installation): string[] {
  return [paths.app, join(paths.app, '..', '..')].map((root) => join(root, 'node_modules'));
}
