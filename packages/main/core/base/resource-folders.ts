import { existsSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';

/** The installed program: its version and its folders. The desktop shell has these fields. */
export interface Installation {
  readonly packaged: boolean;
  readonly version: string;
  readonly paths: Readonly<Record<'app' | 'executable' | 'userData' | 'home', string>>;
}

export function resolveResourcesDir({ paths }: Installation): string {
  return join(paths.app, 'resouces');
}

/** Holds the template of the agent's configuration. */
export function configTemplateDir({ paths }: Installation): string {
  return join(paths.app, 'config');
}

/** The program that runs our scripts. On macOS the helper does it, which shows no icon in the dock. */
export function resolveSidecarExecutable({ paths: { executable } }: Installation, platform = process.platform): string {
  if (platform !== 'darwin') return executable;
  const helper = `${basename(executable)} Helper`;
  const path = join(dirname(dirname(executable)), 'Frameworks', `${helper}.app`, 'Contents', 'MacOS', helper);
  return existsSync(path) ? path : executable;
}
