import { useCallback, useEffect, useRef, useState } from 'react';
import { messageOf } from '../../shell/base/error-message.ts';
import { i18n } from '../../shell/base/translation.ts';
import { onWindowEvent } from '../../shell/base/window-events.ts';
import { callHost } from '../../shell/host/page-bridge.ts';
import { useHalden } from '../../shell/state/halden-context.ts';
import {
  applyFileChanges,
  buildCatalogTree,
  type CatalogNode,
  type FileChangeEvent,
} from '../model/files/catalog-tree.ts';
import { onFileChanges } from '../model/files/file-changes.ts';
import { IGNORE_FILE } from '../model/files/ignore-rules.ts';

const KEPT_EVENTS = 200;
/** A command that changes many files at once reports only some of them. */
const INCOMPLETE_FROM = 20;

interface Catalog {
  tree: CatalogNode | null;
  /** The oldest first. */
  events: readonly FileChangeEvent[];
  loading: boolean;
  error: string | null;
}

const EMPTY: Catalog = { tree: null, events: [], loading: false, error: null };

/**
 * The files of a folder: listed each time they are `shown` and after each run, and kept current by the changes that the
 * open session reports. Nothing reports what the user and other programs change.
 */
export function useCatalogTree(root: string, shown: boolean) {
  const workspaceId = useHalden(({ selectedWsId }) => selectedWsId);
  const [catalog, setCatalog] = useState({ ...EMPTY, loading: root !== '' });
  const lastRequest = useRef(0);

  const refresh = useCallback(async () => {
    const request = ++lastRequest.current;
    if (!root) return setCatalog(EMPTY);
    const startedAt = Date.now();
    setCatalog((old) => ({ ...old, loading: true, error: null }));
    const { tree, error = null } = await listFolder(root);
    if (request !== lastRequest.current) return;
    setCatalog((old) => ({ ...old, tree: tree ? caughtUp(tree, old, startedAt) : old.tree, error, loading: false }));
  }, [root]);
  useEffect(() => {
    if (!shown) return;
    void refresh();
    // In a large folder, the changes of commands are not reported.
    return onWindowEvent('session:idle', () => void refresh());
  }, [refresh, shown]);

  useEffect(() => {
    if (!root || !workspaceId) return;
    return onFileChanges(workspaceId, (changes) => {
      setCatalog((old) => ({
        ...old,
        tree: old.tree && applyFileChanges(old.tree, changes),
        events: [...old.events, ...changes].slice(-KEPT_EVENTS),
      }));
      if (shown && changes.length >= INCOMPLETE_FROM) void refresh();
    });
  }, [root, workspaceId, shown, refresh]);

  return { ...catalog, refresh };
}

/** Adds to a new listing what has changed since it started. */
function caughtUp(listed: CatalogNode, { tree, events }: Catalog, startedAt: number): CatalogNode {
  // A listing has no hidden files, but the ignore rules that the agent has written stay in force.
  const ignoreFile = tree?.children?.get(IGNORE_FILE);
  if (ignoreFile) listed.children?.set(IGNORE_FILE, ignoreFile);
  return applyFileChanges(
    listed,
    events.filter(({ timestamp }) => timestamp >= startedAt),
  );
}

async function listFolder(path: string): Promise<Partial<Catalog>> {
  try {
    const answer = await callHost('readDirectory', { path, pathsOnly: true });
    if ('paths' in answer && answer.paths) return { tree: buildCatalogTree(answer.paths) };
    return { error: answer.msg || i18n.t('halden.catalog.readFailed') };
  } catch (error) {
    return { error: messageOf(error) || i18n.t('halden.catalog.loadFailed') };
  }
}
