/*
 * Serves reading from a workspace's files in two ways. A client opens a session under a workspace,
 * then renews, reads or closes it by its id alone. The search needs no session and takes its
 * folder from the call.
 */
import { join, relative } from 'node:path';
import * as z from 'zod';
import { FileSessions } from '../files/file-sessions.ts';
import { findFiles } from '../files/find-files.ts';
import { readFiles } from '../files/read-files.ts';
import { bodyOf, countOf, folderOf, type Routes } from './call.ts';
import type { ServerParts } from './server-parts.ts';

const FOUND_FILES = 50;

const Lifetime = z.object({ ttlSeconds: z.number().positive().optional() });
const Batch = z.object({ paths: z.array(z.string()) });

export function addFileRoutes(routes: Routes, { workspaces }: ServerParts): void {
  // Shared by the four session handlers below, so an id opened by one is known to the others.
  const sessions = new FileSessions();

  routes.post('/workspace/:ws/files/sessions', async (call) => {
    const { ttlSeconds } = await bodyOf(call, Lifetime);
    return call.json({ session: { id: sessions.open(call.var.workspace.id, ttlSeconds) } });
  });

  routes.post('/files/sessions/:fs/renew', async (call) => {
    sessions.renew(call.req.param('fs'), (await bodyOf(call, Lifetime)).ttlSeconds);
    return call.body(null, 204);
  });

  routes.delete('/files/sessions/:fs', (call) => {
    sessions.close(call.req.param('fs'));
    return call.body(null, 204);
  });

  routes.post('/files/sessions/:fs/read-batch', async (call) => {
    const { paths } = await bodyOf(call, Batch);
    // This address names no workspace: the session decides whose folder is read, and the lookup
    // comes before any file is touched.
    const workspace = workspaces.get(sessions.workspaceOf(call.req.param('fs')));
    return call.json({ items: await readFiles(workspace.path, paths) });
  });

  routes.get('/w/:ws/zarn/find/file', async (call) => {
    const { workspace, run } = folderOf(call);
    const found = await findFiles(run, {
      text: call.req.query('query') ?? '',
      withFolders: call.req.query('dirs') === 'true',
      limit: countOf(call, 'limit') ?? FOUND_FILES,
    });
    // Found paths start at the searched folder, the answer's at the workspace: for a run folder
    // "src", "deep/Plan.md" becomes "src/deep/Plan.md".
    return call.json(found.map((path) => join(relative(workspace, run), path)));
  });
}
