/*
 * Serves the configuration both as the raw text of its files and as the agents, skills and
 * commands found in it. Reading and writing are left to `configuration`; the handlers choose the
 * scope and the folder. Sync and reload make it forget what it holds before they load it again,
 * and differ in what they then do with the engine.
 */
import * as z from 'zod';
import { Refusal } from '../refusal.ts';
import { bodyOf, type Call, folderOf, type Routes } from './call.ts';
import type { ServerParts } from './server-parts.ts';

/**
 * A missing scope means the project. Any other word fails, which leaves `data` undefined where the
 * query is read.
 */
const Scope = z.enum(['project', 'global']).default('project');
const FileText = z.object({ scope: Scope, content: z.string() });
const Plugin = z.object({ spec: z.string() });

/** The routes of the configuration files and their contents: agents, skills, commands. */
export function addConfigurationRoutes(routes: Routes, { configuration, engine, workspaces }: ServerParts): void {
  // Picks the fields one by one because a phone can read this list too, and the rest of an agent's
  // settings should not go out with it.
  const agentsOf = async (call: Call) => {
    const { agents } = await configuration.load(folderOf(call));
    return [...agents.values()].map(({ name, mode, description, native, hidden }) => ({
      name,
      mode,
      description,
      native,
      hidden,
    }));
  };

  routes.get('/w/:ws/zarn/agent', async (call) => call.json(await agentsOf(call)));

  routes.get('/workspace/:ws/zarn2/api/agent', async (call) =>
    call.json({ data: (await agentsOf(call)).map((agent) => ({ id: agent.name, ...agent })) }),
  );

  routes.post('/workspace/:ws/engine/sync', async (call) => {
    // Comes before the forgetting, so that a refused folder changes nothing.
    const folder = folderOf(call);
    configuration.forget();
    // If loading fails, the call ends here and the MCP servers are left as they are.
    await configuration.load(folder);
    await (await engine()).mcp.sync(folder);
    return call.body(null, 204);
  });

  routes.post('/workspace/:ws/engine/reload', async (call) => {
    // Only reload does this, and for this workspace alone. In turn it does not sync the MCP
    // servers.
    (await engine()).runs.forgetAnswers(call.var.workspace.id);
    configuration.forget();
    await configuration.load(folderOf(call));
    return call.body(null, 204);
  });

  routes.get('/workspace/:ws/zarn-config', async (call) => {
    const scope = Scope.safeParse(call.req.query('scope')).data;
    if (!scope) throw new Refusal('invalid_request', 'scope must be "project" or "global"');
    // An editor that shows nothing would replace the file as soon as the folder is back.
    if (scope === 'project') workspaces.requireFolder(call.var.workspace.id);
    return call.json({ content: await configuration.readFile(scope, call.var.workspace.path) });
  });

  routes.post('/workspace/:ws/zarn-config', async (call) => {
    const { scope, content } = await bodyOf(call, FileText);
    // The global file does not depend on the workspace, so it can be written while the folder is
    // missing.
    if (scope === 'project') workspaces.requireFolder(call.var.workspace.id);
    await configuration.writeFile(scope, call.var.workspace.path, content);
    return call.body(null, 204);
  });

  routes.get('/workspace/:ws/skills', async (call) => {
    const includeGlobal = call.req.query('includeGlobal') === 'true';
    return call.json({ items: await configuration.skills(call.var.workspace.path, includeGlobal) });
  });

  // Without a workspace there are only the global skills.
  routes.get('/skills/global', async (call) => call.json({ items: await configuration.skills(undefined, true) }));

  routes.get('/workspace/:ws/commands', async (call) => {
    // Commands exist only in workspaces. A page that requests both scopes must not get them twice.
    const items = call.req.query('scope') === 'global' ? [] : await configuration.commands(call.var.workspace.path);
    return call.json({ items });
  });

  routes.post('/workspace/:ws/plugins', async (call) => {
    await configuration.addPlugin((await bodyOf(call, Plugin)).spec);
    return call.body(null, 204);
  });
}
