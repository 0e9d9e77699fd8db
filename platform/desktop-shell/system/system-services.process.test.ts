/*
 * Runs the services against a private `dbus-daemon` process and against small shell scripts that
 * stand in for applications. Each test gets its own temporary folder, and whatever it starts adds
 * an undo step to a shared list that is worked off afterwards. Tests with a desktop start that
 * first and the services second, because the first step puts the daemon's address into the
 * environment for both buses. After that, most expectations poll, since calls and signals cross
 * between processes.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmod, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Message, type MessageBus, sessionBus, Variant } from '@jellybrick/dbus-next';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createSystemServices } from './system-services.ts';

let folder: string;
/**
 * Undo steps in the order in which things were started.
 */
let atEnd: (() => unknown)[] = [];

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'velmor-system-'));
});

afterEach(async () => {
  // Newest first: the services stop and the test's own connection closes before the daemon under
  // them is killed. Each step is awaited, so the folder is removed only after the daemon has gone.
  for (const end of atEnd.reverse()) await end();
  atEnd = [];
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, force: true });
});

/**
 * The default is the live `process.env`, so it includes the variables that `startDesktop` has
 * stubbed before this call.
 */
function start(environment = process.env) {
  const onPowerEvent = vi.fn();
  const services = createSystemServices({
    programName: 'Velmor',
    toJpeg: async (image) => image,
    onPowerEvent,
    environment,
  });
  services.start();
  // `stop` can be passed on without its object because it uses only variables of its closure, not
  // `this`.
  atEnd.push(services.stop);
  return { services, onPowerEvent };
}

/** A message bus for both the session and the system, on which the test itself acts as the desktop. */
async function startDesktop(services: Record<string, (message: Message) => [string, unknown[]]>) {
  // Without a fork the daemon stays the direct child, so `kill` reaches it. It prints its address
  // to the one stream that is piped.
  const daemon = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  atEnd.push(async () => {
    daemon.kill();
    await once(daemon, 'close');
  });
  const [address] = (await once(daemon.stdout, 'data')) as [Buffer];
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address.toString().trim());
  vi.stubEnv('DBUS_SYSTEM_BUS_ADDRESS', address.toString().trim());
  // The library takes the address from the environment, so the stubs above must come first.
  const desktop: MessageBus = sessionBus();
  atEnd.push(() => desktop.disconnect());
  const calls: { member: string; body: unknown[] }[] = [];
  // Answers are chosen by the member's name alone, whatever the path or interface. Returning false
  // leaves a call that the test did not list to the library.
  desktop.addMethodHandler((message) => {
    const answer = services[message.member];
    if (!answer) return false;
    calls.push({ member: message.member, body: message.body });
    // An answer is a signature and a body: `['u', [7]]` returns the single unsigned number 7.
    desktop.send(Message.newMethodReturn(message, ...answer(message)));
    return true;
  });
  // The names are claimed after the handler is in place, so a call to a name that has just
  // appeared already finds its answer.
  for (const name of ['Notifications', 'ScreenSaver', 'FileManager1', 'login1'])
    await desktop.requestName(`org.freedesktop.${name}`);
  return { desktop, calls };
}

describe('with a desktop', () => {
  test('shows a notification as plain text and reports the click on it', async () => {
    const { desktop, calls } = await startDesktop({
      GetCapabilities: () => ['as', [['body-markup']]],
      Notify: () => ['u', [7]],
    });
    const { services } = start();
    // `start` does not wait for the buses, so support shows up only some time later.
    await vi.waitUntil(() => services.notificationsSupported());

    const onClick = vi.fn();
    services.notify({ title: '定时任务失败', body: 'a < b && c', silent: true, onClick });
    await vi.waitFor(() => expect(calls.at(-1)?.member).toBe('Notify'));
    // The keys are positions among the arguments of `Notify`: program name, title and body. The
    // desktop announced markup, so the body arrives escaped.
    expect(calls.at(-1)?.body).toMatchObject({ 0: 'Velmor', 3: '定时任务失败', 4: 'a &lt; b &amp;&amp; c' });
    const { path, name } = { path: '/org/freedesktop/Notifications', name: 'org.freedesktop.Notifications' };
    // The call is recorded before its answer goes out, so the services may not know the id 7 yet.
    // Repeating the signal covers that gap.
    await vi.waitFor(() => {
      desktop.send(Message.newSignal(path, name, 'ActionInvoked', 'us', [7, 'default']));
      expect(onClick).toHaveBeenCalled();
    });
  });

  test('holds the display awake until the blocker is stopped', async () => {
    const { calls } = await startDesktop({ Inhibit: () => ['u', [42]], UnInhibit: () => ['', []] });
    const { services } = start();
    // Nothing is awaited between starting and stopping, so the desktop cannot have answered yet.
    // The release must still follow, with the number 42 that arrives only later.
    const id = services.startSleepBlocker('prevent-display-sleep');
    expect(services.isSleepBlockerStarted(id)).toBe(true);
    services.stopSleepBlocker(id);
    expect(services.isSleepBlockerStarted(id)).toBe(false);
    await vi.waitFor(() => expect(calls.map(({ member }) => member)).toEqual(['Inhibit', 'UnInhibit']));
    expect(calls[1]?.body).toEqual([42]);
  });

  test('reports sleep, waking up and unlocking', async () => {
    const session = '/org/freedesktop/login1/session/_32';
    const { desktop, calls } = await startDesktop({
      Get: () => ['v', [new Variant('(so)', ['2', session])]],
    });
    const { onPowerEvent } = start();
    const lock = (locked: boolean) =>
      desktop.send(
        Message.newSignal(session, 'org.freedesktop.DBus.Properties', 'PropertiesChanged', 'sa{sv}as', [
          'org.freedesktop.login1.Session',
          { LockedHint: new Variant('b', locked) },
          [],
        ]),
      );
    const sleep = (before: boolean) =>
      desktop.send(
        Message.newSignal('/org/freedesktop/login1', 'org.freedesktop.login1.Manager', 'PrepareForSleep', 'b', [
          before,
        ]),
      );
    await vi.waitUntil(() => calls.length > 0);
    // Signals sent before the shell listens are lost, so the desktop repeats itself.
    await vi.waitFor(() => {
      lock(true);
      lock(false);
      expect(onPowerEvent).toHaveBeenCalledWith('screen-unlocked');
    });
    // The screen already counts as unlocked here, so the repeated unlock between the two sleep
    // signals must add no event. Only the last two events are compared, as the number of earlier
    // repeats varies.
    sleep(true);
    lock(false);
    sleep(false);
    await vi.waitFor(() => expect(onPowerEvent.mock.calls.slice(-2)).toEqual([['suspend'], ['resume']]));
  });

  test('asks the file manager to show a file', async () => {
    const { calls } = await startDesktop({ ShowItems: () => ['', []] });
    start().services.revealInFolder('/tmp/报告 1.md');
    await vi.waitFor(() => expect(calls[0]?.body).toEqual([['file:///tmp/%E6%8A%A5%E5%91%8A%201.md'], '']));
  });
});

test('without a desktop every call succeeds and nothing happens', async () => {
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', `unix:path=${folder}/none`);
  vi.stubEnv('DBUS_SYSTEM_BUS_ADDRESS', `unix:path=${folder}/none`);
  // This environment has no `DISPLAY`, so the clipboard is asked without a display and gives null,
  // which skips the conversion to JPEG.
  const { services } = start({ PATH: process.env.PATH });
  services.notify({ title: 'a', body: 'b' });
  services.stopSleepBlocker(services.startSleepBlocker('prevent-display-sleep'));
  expect(services.notificationsSupported()).toBe(false);
  expect(await services.readClipboardImage(90)).toBeNull();
});

describe('opening', () => {
  /** A home in which one application opens plain texts and web addresses: it writes down what it was given. */
  async function homeWithApplication() {
    const application = join(folder, 'viewer');
    const opened = join(folder, 'opened');
    // The script writes to a second name and then renames it, so a reader finds either no file or
    // the complete text. `printf` adds no newline that would spoil the comparison.
    await writeFile(application, `#!/bin/sh\nprintf '%s' "$1" > '${opened}.part' && mv '${opened}.part' '${opened}'\n`);
    await chmod(application, 0o755);
    await mkdir(join(folder, 'applications'));
    await writeFile(
      join(folder, 'applications', 'viewer.desktop'),
      `[Desktop Entry]\nType=Application\nName=Viewer\nExec=${application} %u\nMimeType=text/plain;x-scheme-handler/https;\n`,
    );
    const defaults = '[Default Applications]\ntext/plain=viewer.desktop\nx-scheme-handler/https=viewer.desktop\n';
    await writeFile(join(folder, 'mimeapps.list'), defaults);
    return {
      environment: {
        PATH: process.env.PATH,
        HOME: folder,
        DISPLAY: ':none',
        XDG_DATA_HOME: folder,
        XDG_CONFIG_HOME: folder,
      },
      // The application runs on its own, so reading is retried until its file exists.
      opened: () => vi.waitFor(() => readFile(opened, 'utf8')),
    };
  }

  test('hands files and addresses to their applications', async () => {
    const home = await homeWithApplication();
    const { services } = start(home.environment);
    // The space, the percent sign and the Chinese letters would each reveal a path that was
    // encoded or decoded once too often.
    const file = join(folder, '计划 100%.txt');
    await writeFile(file, 'text');
    expect(await services.openPath(file)).toBe('');
    expect(await home.opened()).toBe(file);
    // Otherwise the next wait would end at once with the first result.
    await rm(join(folder, 'opened'));
    await services.openExternal('https://example.com/?a=1&b=2');
    expect(await home.opened()).toBe('https://example.com/?a=1&b=2');
  });

  test('says why something cannot be opened', async () => {
    const { services } = start({ PATH: process.env.PATH, HOME: folder, BROWSER: 'none' });
    // A failed `openPath` resolves to a message, while `openExternal` rejects.
    expect(await services.openPath(join(folder, 'gone.txt'))).toContain('gone.txt');
    await expect(services.openExternal('--help')).rejects.toThrow('--help');
    // Without the part that may hold a secret.
    await expect(services.openExternal('x-unknown:thing?token=1')).rejects.toThrow(/x-unknown:thing：/);
  });
});
