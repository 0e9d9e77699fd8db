import { useCallback, useEffect, useRef, useState } from 'react';
import { messageOf } from '../../shell/base/error-message.ts';
import { i18n } from '../../shell/base/translation.ts';
import { callHost } from '../../shell/host/page-bridge.ts';
import { useHalden } from '../../shell/state/halden-context.ts';
import {
  applyFileChanges,
  buildCatalogTree,
  type CatalogNode,
  type FileChangeEvent,
} from '../model/files/catalog-tree.ts';
import { onFileChanges } from '../model/files/file-changes.ts';

const KEPT_EVENTS = 200;

interface Catalog {
  tree: CatalogNode | null;
  /** The oldest first. */
  events: readonly FileChangeEvent[];
  loading: boolean;
  error: string | null;
}

const EMPTY: Catalog = { tree: null, events: [], loading: false, error: null };

/** The files of a folder: listed once, then kept current by the changes that the open session reports. */
export function useCatalogTree(root: string) {
  const workspaceId = useHalden(({ selectedWsId }) => selectedWsId);
  const [catalog, setCatalog] = useState({ ...EMPTY, loading: root !== '' });
  const lastRequest = useRef(0);

  const refresh = useCallback(async () => {
    const request = ++lastRequest.current;
    if (!root) return setCatalog(EMPTY);
    setCatalog((old) => ({ ...old, loading: true, error: null }));
    const outcome = await listFolder(root);
    if (request === lastRequest.current) setCatalog((old) => ({ ...old, ...outcome, loading: false }));
  }, [root]);
  useEffect(() => void refresh(), [refresh]);

  useEffect(() => {
    if (!root || !workspaceId) return;
    return onFileChanges(workspaceId, (changes) =>
      setCatalog((old) => ({
        ...old,
        tree: old.tree && applyFileChanges(old.tree, changes),
        events: [...old.events, ...changes].slice(-KEPT_EVENTS),
      })),
    );
  }, [root, workspaceId]);

  return { ...catalog, refresh };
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
