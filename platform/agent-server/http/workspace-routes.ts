import { isAbsolute } from 'node:path';
import { isFolder } from '@velmor/shared/away-folder';
import * as z from 'zod';
import { Refusal } from '../refusal.ts';
import { bodyOf, type Routes } from './call.ts';
import type { ServerParts } from './server-parts.ts';

const Registration = z.object({ folderPath: z.string(), name: z.string().nullish(), preset: z.string().nullish() });
const Naming = z.object({ displayName: z.string().nullable() });

export function addWorkspaceRoutes(routes: Routes, { workspaces, store, engine }: ServerParts): void {
  routes.get('/workspaces', (call) => call.json({ items: workspaces.list() }));

  routes.post('/workspaces/local', async (call) => {
    const { folderPath, name, preset } = await bodyOf(call, Registration);
    if (!isAbsolute(folderPath) || !isFolder(folderPath)) {
      throw new Refusal('invalid_request', `The folder does not exist: ${folderPath}`);
    }
    const workspace = workspaces.register(folderPath, { name: name?.trim(), preset: preset ?? undefined });
    // The host registers all workspaces one after another, and the whole list in each answer would cost the most.
    return call.json(call.req.query('list') === 'false' ? { workspace } : { workspace, workspaces: workspaces.list() });
  });

  // All workspaces are served alike, so there is nothing to switch.
  routes.post('/workspaces/:ws/activate', (call) => call.json({ ok: true }));

  routes.patch('/workspaces/:ws/display-name', async (call) => {
    const { displayName } = await bodyOf(call, Naming);
    workspaces.setDisplayName(call.var.workspace.id, displayName?.trim() || undefined);
    return call.body(null, 204);
  });

  // Nothing shows a removed workspace's runs any more, and nothing could end them.
  routes.delete('/workspaces/:ws', async (call) => {
    const { id, path } = workspaces.get(call.req.param('ws'));
    const { runs, mcp } = await engine();
    const endRuns = () => Promise.all(store.busySessions(id).map((sessionID) => runs.abort(sessionID)));
    await endRuns();
    workspaces.remove(id);
    // A prompt may have arrived while the others ended.
    await endRuns();
    await mcp.closeWorkspace(path);
    return call.body(null, 204);
  });
}
