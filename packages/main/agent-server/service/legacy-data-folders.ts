/*
 * Renames the outer folder first and then looks for the inner one under the new outer name, so one
 * call carries a tree with both old names through. Each step runs in `attempt`, which turns a
 * failed rename into a warning.
 */
import { existsSync, renameSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { Logger } from '../../core/base/host-logger.ts';

/** Renames the data folders of earlier versions. Never overwrites data, and never throws. */
export function migrateLegacyDataFolders(userDataFolder: string, log: Logger): void {
  // `migrate` runs while the message is built, so success is logged only after the renames are
  // done.
  const attempt = (failure: string, migrate: () => string) => {
    try {
      log.info(`[Migration] Migrated ${migrate()}`);
    } catch (error) {
      log.warn(`[Migration] Failed to ${failure}:`, error);
    }
  };

  const oldData = join(userDataFolder, 'halden-data');
  const data = join(userDataFolder, 'velmor-data');
  if (existsSync(oldData) && !existsSync(data)) attempt('migrate halden-data', () => move(oldData, data));

  const oldRoot = join(data, 'halden-dev-data');
  const root = join(data, 'velmor-dev-data');
  if (!existsSync(oldRoot)) return;
  if (!existsSync(root)) {
    attempt('migrate halden-dev-data', () => move(oldRoot, root));
  } else if (holdsData(oldRoot) && !holdsData(root)) {
    attempt('replace empty velmor-dev-data with legacy data', () => {
      // Windows allows no colons in file names, so `03:04:05.678Z` becomes `03-04-05-678Z`.
      const backup = `${root}.stub-bak-${new Date().toISOString().replace(/[:.]/g, '-')}`;
      // The new name must be free before the old folder can take it. If the second rename fails,
      // `root` is missing, and the next call takes the plain rename above.
      move(root, backup);
      return `${move(oldRoot, root)} (stub backed up to ${basename(backup)})`;
    });
  } else if (holdsData(oldRoot)) {
    log.warn(
      '[Migration] Both halden-dev-data and velmor-dev-data contain zarn.db; skipping automatic migration to avoid data loss. Please manually resolve.',
    );
  }
}

function move(from: string, to: string): string {
  renameSync(from, to);
  return `${basename(from)} → ${basename(to)}`;
}

/**
 * Only the database counts: a folder with other files but no `zarn.db` is treated as unused.
 */
function holdsData(root: string): boolean {
  return existsSync(join(root, 'xdg', 'data', 'zarn', 'zarn.db'));
}
