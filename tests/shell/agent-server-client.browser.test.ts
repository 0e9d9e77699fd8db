/*
 * Bundles the pages' client from its source and runs it inside a real page against a running
 * server. The page gets the client with the connection facts of the started agent server, and the
 * test then drives it through sessions, a wrong token and a server that stops answering. The steps
 * build on each other: the list checks expect just the fork that outlives its deleted original,
 * and the server is killed last because nothing can call it afterwards.
 */
import { fileURLToPath } from 'node:url';
import type { AgentSession, SessionSnapshot } from '@velmor/shared/agent-server/session';
import { build } from 'rolldown';
import { expect, it } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { signedInUser } from '../testing/new-user.ts';
import { kill } from '../testing/test-home.ts';

const CLIENT = fileURLToPath(new URL('../../pages/shell/agent-server/agent-server-client.ts', import.meta.url));

it("the pages' client works with the real server in a real page", async () => {
  const { home, cloud, program, agent } = await signedInUser();
  const { page } = program;
  const { output } = await build({
    input: CLIENT,
    write: false,
    platform: 'browser',
    logLevel: 'silent',
    transform: { define: { 'process.env.NODE_ENV': '"production"' } },
    output: { format: 'iife', name: 'bundle', codeSplitting: false },
  });
  const info = await agent.ensureStarted();
  // The bundle is a plain script, so its exports are reached through the global bundle. changes is
  // spread last, which lets a caller replace the token alone.
  await page.evaluate(`${output[0].code}
    globalThis.connect = (changes) => bundle.createAgentServerClient({ ...${JSON.stringify(info)}, ...changes });
    globalThis.client = connect();`);
  const call = <Result>(operation: string, ...values: unknown[]) =>
    page.evaluate<Result>(`client.${operation}(...${JSON.stringify(values)})`);
  const ws = (await agent.defaultWorkspace()).id;
  const snapshotOf = async (id: string) => (await call<{ item: SessionSnapshot }>('getSessionSnapshot', ws, id)).item;

  await cloud.control('POST', 'replies', { text: 'Hello.' });
  const selected = (await program.request('work:getSelectedModel')).data?.model;
  // Drops the first segment only: 'a/b/c' becomes 'b/c'.
  const model = { providerID: selected?.provider, modelID: selected?.model.replace(/^[^/]+\//, '') };
  const { id } = await call<AgentSession>('createZarnSession', ws, { title: '你好' });
  await call(
    'sessionPromptAsync',
    ws,
    id,
    { parts: [{ type: 'text', text: 'Hi' }], model },
    { directory: home.defaultWorkspace },
  );
  await until('the answer', async () => (await snapshotOf(id)).session.outcome === 'completed');
  const fork = await call<AgentSession>('forkZarnSession', ws, id);
  // The original goes first, so the answer read next must belong to the fork itself.
  await call('deleteSession', ws, id);
  expect((await snapshotOf(fork.id)).messages.at(-1)?.parts).toMatchObject([{ text: 'Hello.' }]);
  expect(await call('listSessions', ws, { roots: false })).toMatchObject({ items: [{ id: fork.id }] });
  // A project's digital employees may have had thousands of sessions.
  const includeSessionIds = Array.from({ length: 3000 }, (_, number) => `ses_${String(number).padStart(26, '0')}`);
  expect(await call('listSessions', ws, { includeSessionIds })).toMatchObject({ items: [{ id: fork.id }] });

  // The error is reduced to a plain object, whose two fields reach the test intact.
  const refusal = `connect({ token: 'wrong' }).listWorkspaces().catch(({ status, code }) => ({ status, code }))`;
  expect(await page.evaluate(refusal)).toEqual({ status: 401, code: 'unauthorized' });

  // A suspended process accepts connections, but never answers.
  const server = await until('the server', () => home.servers()[0]);
  process.kill(server, 'SIGSTOP');
  // The promise is stored, not returned, because evaluate would otherwise wait for it. Of five
  // calls three are in flight and two queue.
  const queueFive = `globalThis.five = Promise.allSettled([1, 2, 3, 4, 5].map(() => client.listSessions('${ws}'))); __hdDiag.inflight()`;
  expect(await page.evaluate(queueFive)).toBe(3);
  kill(server);
  // The queued calls must fail too, not hang.
  expect(await page.evaluate('five.then((all) => all.map(({ reason }) => reason.name))')).toEqual(
    Array(5).fill('TypeError'),
  );
  expect(await page.evaluate('__hdDiag.inflight()')).toBe(0);
});
