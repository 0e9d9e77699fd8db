import { join } from 'node:path';

// A test must neither depend on the developer's language, proxy and git settings, nor write into the repository whose
// hook runs it.
for (const name of Object.keys(process.env)) {
  if (/^(GIT_|LC_|LANGUAGE$|(https?|all|no)_proxy$)/i.test(name)) delete process.env[name];
}
const gitSettings = join(import.meta.dirname, 'own.gitconfig');
Object.assign(process.env, { LANG: 'C.UTF-8', GIT_CONFIG_GLOBAL: gitSettings, GIT_CONFIG_NOSYSTEM: '1' });
