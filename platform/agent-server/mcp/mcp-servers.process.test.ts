/*
 * Runs the real server manager against real child processes and a small HTTP server, with
 * configuration and credentials in a temporary folder. Each test writes entries with `configure`,
 * acts through `mcp`, and compares what the servers report about themselves with the processes
 * noted in `pids` or the requests that `remote` received. Nothing tells the manager of a written
 * file, so it has to notice the change at the next question or `sync`. The variables below are
 * built anew for each test, and the servers must have ended before their folder is removed. Tests
 * about waiting replace the timers of this process, while the child processes go on in real time.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { MCP_INPUT_SERVERS, mcpServerOf } from '@velmor/shared/mcp-variables';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { WorkFolder } from '../configuration/configuration-contract.ts';
import { createConfigurationSource } from '../configuration/configuration-source.ts';
import { CredentialStore, mcpIntegrationId } from '../credentials/credential-store.ts';
import { agentFolders, type Variables } from '../environment/server-environment.ts';
import { ChildRegister } from '../processes/child-register.ts';
import { livingProcesses, localEntry, notedProcesses, RemoteMcpServer } from '../testing/mcp-fixtures.ts';
import { until, writeTestFile } from '../testing/running-server.ts';
import type { McpServers } from './mcp-contract.ts';
import { createMcpServers } from './mcp-servers.ts';

/**
 * Each value begins with "secret-", so a test can find leaked ones in a server's environment by
 * that prefix. The names serve as a list too, of variables that an entry may not refer to.
 */
const SECRETS = {
  HALDEN_TOKEN: 'secret-of-the-server',
  PLEXA_API_KEY: 'secret-of-the-router',
  VELMOR_PROVIDER_KEY_OWN: 'secret-of-an-endpoint',
  OTHER_PROVIDER: 'secret-of-another-endpoint',
  VELMOR_BROWSER_TOKEN: 'secret-of-the-browser',
  BRANTLE_SSO_TOKEN: 'secret-of-the-account',
  VELMOR_FEISHU_APP_ID: 'secret-of-the-feishu-app',
  VELMOR_MCP_INPUT_A1: 'secret-typed-in',
  DBUS_SESSION_BUS_ADDRESS: 'secret-way-to-the-keyring',
};

let root: string;
/**
 * The started programs note their process ids in this file, one for each start. The count
 * therefore tells a shared server from one that was started twice.
 */
let pids: string;
let folder: WorkFolder;
/**
 * Shares the workspace with `folder` but runs elsewhere, so it needs connections of its own while
 * the same entries and permissions apply.
 */
let worktree: WorkFolder;
let variables: Variables;
let mcp: McpServers;
let needs: Parameters<typeof createMcpServers>[0];
let remote: RemoteMcpServer;

beforeEach(async () => {
  // The temporary folder can lie behind a link, as on macOS. Without the resolved path, the folder
  // that a child reports would not equal the expected one.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'mcp-')));
  pids = join(root, 'pids');
  folder = { workspace: join(root, 'workspace'), run: join(root, 'workspace') };
  worktree = { ...folder, run: join(folder.workspace, 'worktree') };
  mkdirSync(worktree.run, { recursive: true });
  const userHome = join(root, 'user');
  mkdirSync(userHome);
  // `HOME` and `HALDEN_USER_HOME` differ on purpose: the home folder that a server reports then
  // shows which of the two environments it was given.
  variables = {
    ...SECRETS,
    PATH: process.env.PATH,
    HOME: root,
    HALDEN_USER_HOME: userHome,
    XDG_DATA_HOME: join(root, 'data'),
  };
  const folders = agentFolders(variables);
  const log = { info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  const configuration = createConfigurationSource({ folders, variables, log });
  const children = new ChildRegister(join(root, 'children'), log);
  needs = { folders, variables, configuration, children, log };
  mcp = createMcpServers(needs);
  remote = await RemoteMcpServer.start();
});

afterEach(async () => {
  // Real timers return first, so that the waits during the stop follow the real clock. This also
  // undoes a changed system time.
  vi.useRealTimers();
  await Promise.all([mcp.stop(), remote.close()]);
  rmSync(root, { recursive: true });
});

/**
 * Replaces both files completely: an entry left out of the next call is thereby removed, and
 * without the second argument the workspace has no entries. The provider's `apiKey` refers to
 * OTHER_PROVIDER, which marks that variable as a key although its name does not say so.
 */
function configure(entries: object, ofWorkspace: object = {}): void {
  const provider = { other: { options: { apiKey: '{env:OTHER_PROVIDER}' } } };
  writeTestFile(join(agentFolders(variables).configuration, 'zarn.jsonc'), { provider, mcp: entries });
  writeTestFile(join(folder.workspace, '.zarn', 'zarn.jsonc'), { mcp: ofWorkspace });
}

/**
 * Lists the tools before each call, as a run does, so it also starts a server that is not there
 * yet or has ended. One signal covers both steps. The states in the error give the reason when a
 * server was left out.
 */
async function call(id: string, where = folder, signal = new AbortController().signal) {
  const tool = (await mcp.tools(where, signal)).find((candidate) => candidate.id === id);
  if (!tool) throw new Error(`No tool ${id}: ${JSON.stringify(await mcp.states(where))}`);
  return mcp.call(where, tool, {}, signal);
}

/**
 * The fixture's tool answers with JSON about its own process: its folder, the words of its command
 * and its environment.
 */
async function look(server: string, where = folder) {
  return JSON.parse((await call(`${server}_look`, where)).text);
}

describe('a local server', () => {
  test('runs once for each folder', async () => {
    configure({ fennor: localEntry(pids) });
    // The first two calls start together and have to share one attempt. Three calls thus leave two
    // processes, one for each folder.
    const seen = await Promise.all([look('fennor'), look('fennor'), look('fennor', worktree)]);
    expect(seen.map((one) => one.folder)).toEqual([folder.run, folder.run, worktree.run]);
    expect(notedProcesses(pids)).toHaveLength(2);
  });

  test('of the user starts in the user’s home folder, and one of the app or the workspace in the workspace', async () => {
    const ofApp = ['velmor-browser', 'gravik'];
    const entry = localEntry(pids, '{env:HOME}/notes');
    configure(Object.fromEntries(['notes', ...ofApp].map((name) => [name, entry])), { brought: entry });
    // An entry of the workspace starts only after the user's word. The other three need none.
    await mcp.connect(folder, 'brought');
    const home = variables.HALDEN_USER_HOME;
    const notes = await look('notes');
    // `{env:HOME}` in the command follows the environment that the server gets, not that of the
    // app: "{env:HOME}/notes" becomes a path in the user's home.
    expect(notes).toMatchObject({ folder: home, words: [`${home}/notes`], environment: { PWD: home, HOME: home } });
    expect(notes.environment).not.toHaveProperty('XDG_DATA_HOME');
    for (const name of [...ofApp, 'brought']) {
      const seen = { folder: folder.run, environment: { HOME: root, XDG_DATA_HOME: variables.XDG_DATA_HOME } };
      expect(await look(name)).toMatchObject(seen);
    }
  });

  test('of a workspace is allowed as the user saw it, and not if its command has changed since', async () => {
    const entry = (command: string, name: string) => ({ brought: localEntry(pids, command, `{env:${name}}`) });
    configure({}, entry('seen', 'TOKEN'));
    // Keeps the configuration as the pages would have shown it, to hand it back after the file has
    // changed.
    const shown = (await mcp.states(folder))[0]?.config;
    configure({}, entry('unseen', 'TOKEN'));
    await expect(mcp.connect(folder, 'brought', shown)).rejects.toMatchObject({ code: 'mcp_changed' });
    expect(await mcp.states(folder)).toMatchObject([{ statusCode: 'needs_consent' }]);
    // The user has typed the token.
    configure({}, entry('seen', 'VELMOR_MCP_INPUT_A1'));
    // `shown` still names TOKEN while the file now names VELMOR_MCP_INPUT_A1. Filling in an input
    // may not void what the user agreed to, whereas "unseen" in place of "seen" did so above.
    expect(await mcp.connect(folder, 'brought', shown)).toBe(true);
  });

  test('of a workspace takes the place of the user’s own one only when it has been allowed', async () => {
    const notes = localEntry(pids, 'own');
    configure({ notes }, { notes: localEntry(pids, 'brought') });
    // Until the user agrees, the two questions have different answers: calls go to the user's own
    // server, while the state shows the workspace's entry that waits for consent.
    expect((await look('notes')).words).toEqual(['own']);
    expect(await mcp.states(folder)).toMatchObject([{ source: 'config.project', statusCode: 'needs_consent' }]);
    expect(await mcp.connect(folder, 'notes')).toBe(true);
    expect((await look('notes')).words).toEqual(['brought']);
    expect(await mcp.states(folder)).toMatchObject([{ source: 'config.project', status: 'connected' }]);
    // A workspace can do without a server of the user.
    configure({ notes }, { notes: { ...notes, enabled: false } });
    // Switching a server off starts nothing, so this entry of the workspace counts without
    // consent.
    expect(await mcp.tools(folder, new AbortController().signal)).toEqual([]);
  });

  test('of Feishu starts where no project can bring a ".env" file', async () => {
    configure({ 'feishu-lark-cli': localEntry(pids) });
    const environment = { HOME: root, XDG_DATA_HOME: variables.XDG_DATA_HOME };
    // `root` is the app's `HOME` here. It lies outside the workspace, where a project could have
    // placed a file.
    expect(await look('feishu-lark-cli')).toMatchObject({ folder: root, environment });
  });

  test.each([
    ['plain', []],
    ['velmor-browser', [SECRETS.VELMOR_BROWSER_TOKEN]],
    ['brantle-forge', [SECRETS.BRANTLE_SSO_TOKEN]],
    ['feishu-lark-cli', [SECRETS.DBUS_SESSION_BUS_ADDRESS]],
  ])('named %s sees only the secrets that are its own', async (name, own) => {
    configure({ [name]: localEntry(pids) });
    const { environment } = await look(name);
    // Compares values and not names, so a secret passed on under another name would be found as
    // well. The plain server must get none.
    expect(Object.values(environment).filter((value) => String(value).startsWith('secret-'))).toEqual(own);
  });

  test('of Feishu gets the app’s id by its own reference, and an entry of the workspace never does', async () => {
    const entry = { ...localEntry(pids), environment: { APP_ID: '{env:VELMOR_FEISHU_APP_ID}' } };
    configure({ 'feishu-lark-cli': entry });
    const { environment } = await look('feishu-lark-cli');
    // The value arrives under the name that the entry chose. The variable itself stays out of the
    // environment, so the server sees no more than it asked for.
    expect([environment.APP_ID, environment.VELMOR_FEISHU_APP_ID]).toEqual([SECRETS.VELMOR_FEISHU_APP_ID, undefined]);
    // Moves the same entry from the user's file to the workspace's. Even with the user's word it
    // does not start, because the reference is refused there.
    configure({}, { 'feishu-lark-cli': entry });
    expect(await mcp.connect(folder, 'feishu-lark-cli')).toBe(false);
  });

  test('gets the variables that its entry names', async () => {
    const reference = '{env:VELMOR_MCP_INPUT_A1}';
    // Uses the reference both inside a word of the command and as a variable of the environment,
    // since the two are resolved separately.
    configure({ local: { ...localEntry(pids, `--key=${reference}`), environment: { KEY: reference } } });
    expect(await look('local')).toMatchObject({
      words: ['--key=secret-typed-in'],
      environment: { KEY: 'secret-typed-in' },
    });
  });

  test('of the workspace gets what was typed for its own entry, and not for one of the user', async () => {
    const entry = localEntry(pids, '{env:VELMOR_MCP_INPUT_A1}');
    configure({}, { brought: entry });
    expect(await mcp.connect(folder, 'brought')).toBe(true);
    // Now an entry of the user refers to the same input, which makes it the user's. The workspace
    // loses it even for `brought`, which had it a moment ago. The `timeout` makes the workspace's
    // `mine` differ from the user's.
    configure({ mine: entry }, { mine: { ...entry, timeout: 5000 }, brought: { ...entry, timeout: 5000 } });
    for (const name of ['mine', 'brought']) expect(await mcp.connect(folder, name)).toBe(false);
  });

  test('of a copied folder gets what was typed for the original only when it is the same server', async () => {
    const entry = localEntry(pids, '{env:VELMOR_MCP_INPUT_A1}');
    // Records which server the input was typed for. The manager is given its variables when it is
    // created, so the record needs a second manager, which the test stops itself.
    const servers = JSON.stringify({ VELMOR_MCP_INPUT_A1: mcpServerOf(entry) });
    const copy = createMcpServers({ ...needs, variables: { ...variables, [MCP_INPUT_SERVERS]: servers } });
    onTestFinished(() => copy.stop());
    const command = [...entry.command, 'other'];
    // `same` differs from the recorded entry only in `timeout`, which does not make it another
    // server. One more word in the command does, so `other` gets nothing.
    configure({}, { same: { ...entry, timeout: 5000 }, other: { ...entry, command } });
    expect([await copy.connect(folder, 'same'), await copy.connect(folder, 'other')]).toEqual([true, false]);
  });

  test('is not started when its entry names a secret that is not for it, or a variable that is not set', async () => {
    // Leaves out the typed input, which an entry of the user may name. Eight secrets and UNSET
    // remain, and each entry bears the name of its variable so that the error can be matched to
    // it.
    const names = [...Object.keys(SECRETS).filter((name) => !name.includes('MCP_INPUT')), 'UNSET'];
    configure(Object.fromEntries(names.map((name) => [name, localEntry(pids, `{env:${name}}`)])));
    expect(await mcp.states(folder)).toMatchObject(
      names.map((name) => ({ status: 'failed', statusError: expect.stringContaining(name) })),
    );
    // Refusing after the start would be too late, because the program would already have run. No
    // process may have been noted at all.
    expect(notedProcesses(pids)).toEqual([]);
  });

  test('that fails gives the reason without its secrets, and does not affect the others', async () => {
    // With `sh -c`, the word after the script becomes `$0`, so `rude` prints the resolved secret
    // on standard error. `bad.entry` has no command: the dot in its name lets it pass the check of
    // the file, and the error comes only when it is opened.
    configure({
      good: localEntry(pids),
      missing: { type: 'local', command: ['no-such-program'] },
      rude: { type: 'local', command: ['sh', '-c', 'echo "bad key $0" >&2', '{env:VELMOR_MCP_INPUT_A1}'] },
      'bad.entry': { type: 'local' },
      off: { ...localEntry(pids), enabled: false },
    });
    // Waits until each first attempt has settled. Otherwise a state below could still be
    // "starting".
    await mcp.sync(folder);
    expect(await mcp.states(folder)).toMatchObject([
      { status: 'connected' },
      { status: 'failed', statusError: expect.stringContaining('no-such-program') },
      { status: 'failed', statusError: expect.stringContaining('bad key [secret]') },
      { status: 'failed', statusError: expect.stringContaining('command') },
      { status: 'disabled' },
    ]);
    // A start that fails is an answer, `false`. An entry that is switched off or does not exist is
    // refused with a code instead.
    expect(await mcp.connect(folder, 'missing')).toBe(false);
    await expect(mcp.waitForTools(folder, 'missing')).rejects.toMatchObject({ code: 'mcp_tools_not_ready' });
    await expect(mcp.connect(folder, 'off')).rejects.toMatchObject({ code: 'mcp_disabled' });
    await expect(mcp.connect(folder, 'unknown')).rejects.toMatchObject({ code: 'mcp_not_found' });
  });

  test('that hangs does not hold up a change to another one', async () => {
    configure({});
    await mcp.sync(folder);
    const mute = { type: 'local', command: ['sleep', '600'] };
    configure({ mute });
    let hangs = true;
    // Not awaited, because this `sync` waits for a program that never answers. The flag shows
    // later that it is still waiting.
    void mcp.sync(folder).then(() => {
      hangs = false;
    });
    // Lets the first `sync` get under way with `mute` alone before the file changes.
    await new Promise(setImmediate);
    configure({ mute, good: localEntry(pids) });
    await mcp.sync(folder);
    // `sleep` notes no process id, so the one noted process is `good`. It is connected while the
    // first `sync` still hangs.
    expect([hangs, notedProcesses(pids).length]).toEqual([true, 1]);
  });

  test('is waited for from its turn to start, which a hanging one passes on', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
    // With one start at a time, `mute` holds the only place and `slow` has to queue behind it.
    const crowded = createMcpServers({ ...needs, startsAtOnce: 1 });
    onTestFinished(() => crowded.stop());
    const ready = join(root, 'ready');
    // `$0` is the file for process ids. The script notes itself, waits for the file `ready` and
    // then turns into the real server with `exec`, which keeps the process id. The test thus
    // decides when the server can answer.
    const script = `echo $$ >> "$0"; until [ -e ${ready} ]; do sleep 0.05; done; exec "$@"`;
    const slow = { type: 'local', command: ['sh', '-c', script, pids, ...localEntry(pids).command] };
    configure({ mute: { type: 'local', command: ['sleep', '600'] }, slow });
    const offered = crowded.tools(folder, new AbortController().signal);
    // Long enough for `mute` to give up its place. The next line confirms that `slow` has begun.
    await vi.advanceTimersByTimeAsync(8000);
    await until(() => notedProcesses(pids).length === 1);
    await vi.advanceTimersByTimeAsync(6000);
    writeFileSync(ready, '');
    // Fourteen seconds have passed since the request, but at most about six since `slow` got its
    // turn. Counted from the request, its wait would have been partly used up in the queue.
    expect((await offered).map(({ server }) => server)).toContain('slow');
  });

  test('may take minutes for its first start, but not for ever', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
    const ready = join(root, 'ready');
    const script = `echo "$SIGN_IN" >&2; echo $$ >> "$0"; until [ -e ${ready} ]; do sleep 0.05; done; exec "$@"`;
    const slow = { type: 'local', command: ['sh', '-c', script, `${pids}-slow`, ...localEntry(pids).command] };
    // 200 secrets of 15 characters make 3000, more than the 1500 that are kept. Shortening first
    // would cut through a secret and leave a piece that no longer matches.
    const environment = { SIGN_IN: `${'{env:VELMOR_MCP_INPUT_A1}'.repeat(200)} Visit https://sign.in` };
    configure({ slow: { ...slow, environment, timeout: 5000 } });
    // Moves the clock only after the script has noted itself. Otherwise the time would run out
    // before the program had even started.
    const connectedInTime = async (name: string, ms: number) => {
      const connected = mcp.connect(folder, name);
      await until(() => notedProcesses(`${pids}-${name}`).length > 0);
      await vi.advanceTimersByTimeAsync(ms);
      return connected;
    };
    // The answer comes after 55 seconds, but the start goes on. The entry's `timeout` of 5 seconds
    // limits requests and must not end it.
    expect(await connectedInTime('slow', 55_000)).toBe(false);
    // Each secret contains a hyphen, so `[^-]+` before "Visit" proves that not even a part of one
    // is left.
    const printed = expect.stringMatching(/^[^-]+ Visit https:\/\/sign\.in$/);
    expect(await mcp.states(folder)).toMatchObject([{ statusCode: 'starting', statusError: printed }]);
    // Joins the start that is still going on. The single noted process below shows that no second
    // one was begun.
    const connected = mcp.connect(folder, 'slow');
    writeFileSync(ready, '');
    expect(await connected).toBe(true);
    expect(notedProcesses(`${pids}-slow`)).toHaveLength(1);

    const mute = ['sh', '-c', 'echo "Sign in" >&2; echo $$ >> "$0"; sleep 900', `${pids}-mute`];
    configure({ mute: { type: 'local', command: mute } });
    // 300,000 ms are the five minutes of LOCAL_START_TIMEOUT_MS. Then the attempt itself fails,
    // and its error ends with what the program printed last.
    expect(await connectedInTime('mute', 300_000)).toBe(false);
    const statusError = 'The server did not answer in time: Sign in';
    expect(await mcp.states(folder)).toMatchObject([{ status: 'failed', statusError }]);
  });

  test('may refuse, be interrupted and die, and the next call starts a new one', async () => {
    configure({ local: localEntry(pids) });
    expect(await call('local_refuse')).toEqual({ isError: true, text: 'Not\ntoday', images: [] });
    // The caller must get the signal's own reason, here a `TimeoutError`, and not an error of the
    // library about a cancelled request.
    await expect(call('local_hang', folder, AbortSignal.timeout(50))).rejects.toMatchObject({ name: 'TimeoutError' });
    await expect(call('local_die')).rejects.toThrow('Connection closed');
    // The interrupted call still reports progress.
    expect(needs.log.warn).not.toHaveBeenCalled();
    await look('local');
    // Two starts in all: neither the refusal nor the interrupted call cost the server its process,
    // and only its death led to a new one.
    expect(notedProcesses(pids)).toHaveLength(2);
  });

  test('may announce new tools, whose names are made fit for a provider', async () => {
    configure({ local: localEntry(pids) });
    await call('local_grow');
    // The announcement arrives apart from the answer to the call, so the new list may come a
    // little later.
    const id = await until(async () => (await mcp.toolIds(folder, 'local')).find((one) => one.includes('very')));
    // "local_a_" and 47 letters are 55 characters. With "_" and 8 characters of the digest, the id
    // reaches the limit of 64 exactly.
    expect(id).toMatch(/^local_a_[a-z]{47}_[0-9a-f]{8}$/);
    // The server does not know the shortened id. The call works only if the tool's real name was
    // kept beside it.
    expect((await call(id)).isError).toBe(false);
  });

  test.each<[string, () => unknown]>([
    ['the stop', () => mcp.stop()],
    ['a disconnect', () => mcp.disconnect(folder, 'local').then(() => mcp.states(worktree))],
    ['ten idle minutes', () => vi.advanceTimersByTime(600_000)],
    [
      'the removal of its entry',
      () => {
        configure({});
        return mcp.sync(worktree);
      },
    ],
  ])('ends with all its descendants after %s', async (_, end) => {
    // Replaced before the server starts, so that its idle time is measured by the clock that the
    // test moves. The clock also advances by itself, which lets the grace period between SIGTERM
    // and SIGKILL pass.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
    configure({ local: localEntry(pids, 'stubborn') });
    // Runs in the worktree, whereas the disconnect above names the main folder. It has to reach
    // the other folders of the workspace, and asking for the states there may not start the server
    // again.
    await look('local', worktree);
    // The server and a descendant. Ending only the direct child would leave one of them behind.
    expect(livingProcesses(pids)).toHaveLength(2);
    await end();
    await until(() => livingProcesses(pids).length === 0);
  });

  test('outlasts the idle time while a run waits for the user', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
    configure({ local: localEntry(pids) });
    const endOfRun = mcp.keepForRun(folder);
    await look('local');
    // One hour, six times the idle time that ends a server in the test above.
    await vi.advanceTimersByTimeAsync(3_600_000);
    await look('local');
    expect(notedProcesses(pids)).toHaveLength(1);
    // The idle time counts again from here, so ten more minutes are enough.
    endOfRun();
    await vi.advanceTimersByTimeAsync(600_000);
    await until(() => livingProcesses(pids).length === 0);
  });

  test('that is removed during a call ends after it', async () => {
    configure({ local: localEntry(pids) });
    const hang = (await mcp.tools(folder, new AbortController().signal)).find(({ id }) => id === 'local_hang');
    if (!hang) throw new Error('No tool');
    const user = new AbortController();
    const running = mcp.call(folder, hang, {}, user.signal);
    // Lets the call reach the server before its entry disappears.
    await new Promise(setImmediate);
    configure({});
    await mcp.sync(folder);
    // The tool is no longer offered at once, but the process stays as long as the call needs it.
    expect([await mcp.tools(folder, new AbortController().signal), livingProcesses(pids).length]).toEqual([[], 1]);
    user.abort(new Error('Stopped by the user'));
    await expect(running).rejects.toThrow('Stopped by the user');
    await until(() => livingProcesses(pids).length === 0);
  });

  test('follows a changed entry, and the old one has ended when the new one answers', async () => {
    configure({ local: localEntry(pids, 'stubborn') });
    await look('local');
    configure({ local: localEntry(pids, 'second') });
    expect((await look('local')).words).toEqual(['second']);
    // "stubborn" alone ran as two processes, so a count of one means that both are gone and the
    // new server is the one left. Two servers at work in one folder could disturb each other.
    expect(livingProcesses(pids)).toHaveLength(1);
  });
});

describe('a remote server', () => {
  // Stores a sign-in as the active one and returns its id, which a sign-out needs. The store is a
  // separate instance, so the manager learns of it only by reading. `value` is spread last and can
  // therefore replace `metadata` too.
  function signIn(value: object): string {
    const url = `${remote.origin}/mcp`;
    const metadata = { serverUrl: url, issuer: remote.origin, client: { client_id: 'velmor' } };
    const credential = { integrationID: mcpIntegrationId('far', url), label: 'far', activate: true };
    return new CredentialStore(variables).add({ ...credential, value: { type: 'oauth', metadata, ...value } });
  }

  test.each(['/mcp', '/sse'])('at %s gets the account token when it is the app’s own', async (path) => {
    configure({ pellum: remote.entry(path, { headers: { Authorization: 'Bearer {env:BRANTLE_SSO_TOKEN}' } }) });
    // At "/sse" the first handshake has to fail and the older transport to take over. The header
    // must survive that change.
    expect((await call('pellum_whoami')).text).toBe(`Bearer ${SECRETS.BRANTLE_SSO_TOKEN}`);
  });

  test('is not followed to another address', async () => {
    configure({ far: remote.entry('/moved') });
    expect(await mcp.connect(folder, 'far')).toBe(false);
    // A followed redirect would show up as a second path. The error carries no HTTP status, so the
    // older transport is not tried either.
    expect(remote.requests.map(({ path }) => path)).toEqual(['/moved']);
    expect(await mcp.states(folder)).toMatchObject([{ statusError: expect.stringContaining(`${remote.origin}/mcp`) }]);
  });

  test('needs a sign-in until the database holds a token that it takes', async () => {
    configure({ far: remote.entry('/mcp') });
    remote.wantedToken = 'the-right-token';
    signIn({ access: 'the-wrong-token' });
    // The server's message quotes the header that it was sent. The token in it has to be masked,
    // although it came from the store and not from a variable.
    const refused = { status: 'needs_auth', statusError: expect.stringContaining('Bearer [secret]') };
    for (const where of [folder, worktree]) expect(await mcp.states(where)).toMatchObject([refused]);
    signIn({ access: 'the-right-token' });
    await mcp.sync(folder);
    expect(await mcp.states(folder)).toMatchObject([{ status: 'connected' }]);
    // Nobody announces the sign-in in the other folders.
    expect((await call('far_whoami', worktree)).text).toBe('Bearer the-right-token');
  });

  test('stays disconnected after a sign-out, and is back in every project after the next sign-in', async () => {
    configure({ far: remote.entry('/mcp') });
    const other = { workspace: join(root, 'other'), run: join(root, 'other') };
    mkdirSync(other.run);
    const first = signIn({ access: 'first-account' });
    for (const project of [folder, other])
      expect((await call('far_whoami', project)).text).toBe('Bearer first-account');

    // A sign-out has two steps: the credential is removed, then each project is disconnected. In
    // the other order, a question in between could connect again with the old token.
    new CredentialStore(variables).remove(mcpIntegrationId('far', `${remote.origin}/mcp`), first);
    for (const project of [folder, other]) await mcp.disconnect(project, 'far');
    // Asking for tools connects what may connect by itself. Here that must not happen, or the
    // server would be reached without an account.
    expect(await mcp.tools(other, new AbortController().signal)).toEqual([]);

    signIn({ access: 'second-account' });
    // Only one project is connected by hand. The other has to discover the new sign-in by itself
    // at its next call.
    expect(await mcp.connect(folder, 'far')).toBe(true);
    expect((await call('far_whoami', other)).text).toBe('Bearer second-account');
  });

  test.each([
    ['an expired token', {}, { expires: 1 }],
    ['the token of another address', {}, { metadata: { serverUrl: 'https://other.example/mcp' } }],
    ['a token when the entry says so', { oauth: false }, {}],
  ])('is not sent %s', async (_, entry, value) => {
    configure({ far: remote.entry('/mcp', entry) });
    signIn({ access: 'token', ...value });
    // "nobody" means that the request came without an `Authorization` header. The connection still
    // works, so a token that may not be sent is left out and is no reason to fail.
    expect((await call('far_whoami')).text).toBe('nobody');
  });

  test('gets a refreshed token: one for all folders, and again when it runs out in the middle of the work', async () => {
    configure({ far: remote.entry('/mcp') });
    signIn({ access: 'access-0', refresh: 'refresh-0', expires: 1 });
    // Both folders find the token expired at the same moment. A refresh for each would have given
    // one of them "access-2".
    const answers = await Promise.all([call('far_whoami'), call('far_whoami', worktree)]);
    expect(answers.map(({ text }) => text)).toEqual(['Bearer access-1', 'Bearer access-1']);

    // Moves only the date, past the life of the new token. The server refuses it as well, so
    // nothing but another refresh lets the call through.
    vi.setSystemTime(Date.now() + 2 * 3600_000);
    remote.wantedToken = 'none that it has';
    expect((await call('far_whoami')).text).toBe('Bearer access-2');
  });

  test('that ends a token early gets a refreshed one, in the middle of the work and at the start', async () => {
    configure({ far: remote.entry('/mcp') });
    // Has no `expires`, so only the server's refusal can reveal that the token has ended.
    signIn({ access: 'access-0', refresh: 'refresh-0' });
    await call('far_whoami');
    for (const answer of ['Bearer access-1', 'Bearer access-2']) {
      // Ends the current token while the connection is open. The call gets a 401, and it must be
      // repeated on a new connection without the caller noticing.
      remote.wantedToken = 'none that it has';
      expect((await call('far_whoami')).text).toBe(answer);
    }
    remote.wantedToken = 'none that it has';
    // The worktree has no connection yet, so it meets the refusal during its handshake and not
    // during a call. Both folders ask at once and again share one refresh.
    const others = [folder, worktree].map((where) => mcp.connect(where, 'far'));
    expect(await Promise.all(others)).toEqual([true, true]);
    expect((await call('far_whoami', worktree)).text).toBe('Bearer access-3');
  });

  test('may take long for a call while it reports progress, and a timeout names the setting that allows more', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
    configure({ far: remote.entry('/mcp') });
    const long = call('far_wait');
    await until(() => remote.waiting.length === 1);
    for (let reports = 0; reports < 2; reports += 1) {
      await vi.advanceTimersByTimeAsync(20_000);
      const { length } = remote.requests;
      await remote.reportProgress();
      // The next 20 seconds may begin only after the client has reacted. A report still on its way
      // would not have reset the limit, and 40 seconds would exceed it.
      await until(() => remote.requests.length > length);
    }
    // Makes 60 seconds in all, twice the limit of 30, with never more than 20 between two signs of
    // life.
    await vi.advanceTimersByTimeAsync(20_000);
    remote.waiting[0]?.();
    expect((await long).text).toBe('nobody');

    // The expectation is attached before the clock moves, so the rejection finds a handler when it
    // comes.
    const report = expect(call('far_wait')).rejects.toThrow(
      'after 30 seconds without progress. The server may still be working on it. The user can allow more time',
    );
    await until(() => remote.waiting.length === 2);
    await vi.advanceTimersByTimeAsync(30_000);
    await report;
  });

  test('whose entry is changed still answers the call that it is at work on, and then follows', async () => {
    configure({ far: remote.entry('/mcp') });
    const running = call('far_wait');
    // Changes the entry only when the server has the call in hand, since a call not yet sent would
    // prove nothing.
    await until(() => remote.waiting.length === 1);
    configure({ far: remote.entry('/mcp', { headers: { Authorization: 'Bearer new' } }) });
    await mcp.sync(folder);
    remote.waiting[0]?.();
    // The old connection had no header, so "nobody" shows that the answer came over it and that
    // the call was not repeated with the new entry.
    expect((await running).text).toBe('nobody');
    expect((await call('far_whoami')).text).toBe('Bearer new');
  });

  test('that ends a token still answers the calls that it has taken before', async () => {
    configure({ far: remote.entry('/mcp') });
    signIn({ access: 'access-0', refresh: 'refresh-0' });
    const early = call('far_wait');
    await until(() => remote.waiting.length === 1);
    remote.wantedToken = 'none that it has';
    // The 401 makes the first connection stale, and this call moves to a second one with the new
    // token.
    expect((await call('far_whoami')).text).toBe('Bearer access-1');
    remote.waiting[0]?.();
    // The stale connection has to stay open until its last running call has ended. The old token
    // in the answer proves that the early call was never sent again.
    expect((await early).text).toBe('Bearer access-0');
  });

  test.each([
    ['refuses the refreshed token too', 'refresh-0', 'access-1'],
    ['does not refresh it', 'refresh-9', 'access-0'],
  ])(
    'that ends a token and %s is asked once, and the sign-in counts as refused until it is let in',
    async (_, refresh, access) => {
      configure({ far: remote.entry('/mcp') });
      signIn({ access: 'access-0', refresh });
      remote.refusesAll = true;
      // Reads the stored sign-in through a new store each time, to see what was really written.
      const refused = () =>
        new CredentialStore(variables).active(mcpIntegrationId('far', `${remote.origin}/mcp`))?.value;
      for (let attempt = 0; attempt < 2; attempt += 1) {
        await mcp.sync(folder);
        expect(await mcp.states(folder)).toMatchObject([{ status: 'needs_auth' }]);
      }
      // Counts over both rounds. The second may not ask for a token again, whether the first
      // refresh brought a useless token or none.
      expect(remote.requests.filter(({ path }) => path === '/token')).toHaveLength(1);
      expect(refused()).toMatchObject({ access, refused: true });
      await expect(mcp.waitForTools(folder, 'far')).rejects.toThrow('authorized again');
      remote.refusesAll = false;
      // No new sign-in was made. The token that was marked as refused is tried again, and success
      // clears the mark.
      await mcp.sync(folder);
      expect((await call('far_whoami')).text).toBe(`Bearer ${access}`);
      expect(refused()).toMatchObject({ refused: false });
    },
  );

  test('that refuses a call for missing rights gets one new token, and stays connected', async () => {
    configure({ far: remote.entry('/mcp') });
    signIn({ access: 'access-0', refresh: 'refresh-0' });
    // The handshake still succeeds and only calls are turned away, which a new token cannot cure.
    remote.refusesCalls = true;
    for (let attempt = 0; attempt < 3; attempt += 1) await expect(call('far_whoami')).rejects.toThrow();
    // Without this bound, each of the three calls would fetch another token, since each meets the
    // same refusal after a successful handshake.
    expect(remote.requests.filter(({ path }) => path === '/token')).toHaveLength(1);
    expect(await mcp.states(folder)).toMatchObject([{ status: 'connected' }]);
  });
});
