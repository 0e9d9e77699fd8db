/*
 * Lets callers list, add, connect and disconnect the MCP servers of a workspace and ask for their
 * tools. Adding an entry goes to the configuration alone, while the other routes obtain the engine
 * and work on its MCP part for the folder of the call. The handlers rely on the workspace having
 * been put into the call before they run.
 */
import * as z from 'zod';
import { bodyOf, folderOf, type Routes } from './call.ts';
import type { ServerParts } from './server-parts.ts';

const NewEntry = z.object({ name: z.string().min(1), config: z.record(z.string(), z.unknown()) });
/**
 * The config may be left out, and connecting then passes on undefined in its place.
 */
const Shown = z.object({ config: z.record(z.string(), z.unknown()).optional() });
const AboutServer = z.object({ input: z.object({ server: z.string() }) });

export function addMcpRoutes(all: Routes, { configuration, engine, workspaces }: ServerParts): void {
  const routes = all.basePath('/workspace/:ws');

  routes.get('/mcp', async (call) => {
    const { mcp } = await engine();
    return call.json({ items: await mcp.states(folderOf(call)) });
  });

  routes.post('/mcp', async (call) => {
    const { name, config } = await bodyOf(call, NewEntry);
    // Comes before the write, so that a refusal here leaves the configuration untouched.
    workspaces.requireFolder(call.var.workspace.id);
    await configuration.writeMcpEntry(call.var.workspace.path, name, config);
    return call.body(null, 204);
  });

  routes.get('/zarn2/api/mcp', async (call) => {
    const { mcp } = await engine();
    const states = await mcp.states(folderOf(call));
    // This form nests the status: { name: "a", status: "x" } turns into { name: "a", status: {
    // status: "x" } }.
    return call.json({ data: states.map(({ name, status }) => ({ name, status: { status } })) });
  });

  routes.post('/zarn2/mcp/:name/connect', async (call) => {
    // Reads the body while the engine is being obtained. If either fails, nothing is connected.
    const [{ config }, { mcp }] = await Promise.all([bodyOf(call, Shown), engine()]);
    return call.json(await mcp.connect(folderOf(call), call.req.param('name'), config));
  });

  routes.post('/zarn2/mcp/:name/disconnect', async (call) => {
    const { mcp } = await engine();
    await mcp.disconnect(folderOf(call), call.req.param('name'));
    return call.json(true);
  });

  routes.post('/zarn2/api/rpc/halden.mcp-readiness/waitForTools', async (call) => {
    const [{ input }, { mcp }] = await Promise.all([bodyOf(call, AboutServer), engine()]);
    return call.json({ output: { ready: await mcp.waitForTools(folderOf(call), input.server) } });
  });

  routes.post('/zarn2/api/rpc/halden.mcp-readiness/catalog', async (call) => {
    const [{ input }, { mcp }] = await Promise.all([bodyOf(call, AboutServer), engine()]);
    return call.json({ output: { tools: await mcp.toolIds(folderOf(call), input.server) } });
  });
}
