import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { testFolder } from '../../../core/testing/test-folder.ts';

export interface RepositoryWithOrigin {
  /** The checkout, on the branch "main", which is pushed. */
  folder: string;
  /** The bare repository behind its origin. */
  bare: string;
  git(...args: string[]): string;
  /** Commits a file on a new branch, or on the current one without a name. */
  commit(file: string, branch?: string): string;
}

/**
 * A repository with the origin `git@<host>:group/project.git`. Git reaches it through a script in place of ssh, so
 * that pushing and fetching work as with a real host.
 */
export function repositoryWithOrigin(host: string): RepositoryWithOrigin {
  const root = testFolder();
  const folder = join(root, 'checkout');
  const bare = join(root, 'hosted/group/project.git');
  const ssh = join(root, 'ssh.sh');
  // Git gives the command to run on the host as the last argument.
  writeFileSync(ssh, `#!/bin/sh\ncd '${join(root, 'hosted')}' && for command; do :; done && exec sh -c "$command"\n`, {
    mode: 0o755,
  });
  mkdirSync(bare, { recursive: true });
  execFileSync('git', ['init', '--quiet', '--bare', '--initial-branch', 'main', bare]);
  execFileSync('git', ['init', '--quiet', '--initial-branch', 'main', folder]);

  const git = (...args: string[]) =>
    execFileSync('git', ['-C', folder, ...args], { encoding: 'utf8', stdio: ['ignore', 'pipe', 'pipe'] }).trim();
  const commit = (file: string, branch?: string) => {
    if (branch) git('switch', '--quiet', '--create', branch);
    writeFileSync(join(folder, file), file);
    git('add', '--all');
    git('commit', '--quiet', '--message', `Add ${file}`);
    return git('rev-parse', 'HEAD');
  };
  const settings = {
    'user.name': 'Test',
    'user.email': 'test@example.com',
    'core.sshCommand': `'${ssh}'`,
    'ssh.variant': 'simple',
  };
  for (const [name, value] of Object.entries(settings)) git('config', name, value);
  git('remote', 'add', 'origin', `git@${host}:group/project.git`);
  commit('README.md');
  git('push', '--quiet', '--set-upstream', 'origin', 'main');
  git('remote', 'set-head', 'origin', 'main');
  return { folder, bare, git, commit };
}
