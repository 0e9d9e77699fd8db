import { inheritedEnvironment } from '../../agent-config/programs/sidecar-env.ts';

/**
 * Adds the usual tool folders at the end of the search path. A host that was started from the desktop has not read the
 * user's shell profile, and on macOS finds neither `gh` nor `npm` without them.
 */
export function withToolFolders<Env extends NodeJS.ProcessEnv>(env: Env): Env {
  if (process.platform === 'win32') return env;
  return { ...env, PATH: [env.PATH, inheritedEnvironment().PATH].filter(Boolean).join(':') };
}
