/*
 * Runs the installer against a local HTTP server with a generated manifest and package, and
 * against a described computer that records commands without executing them. The recorded commands
 * are the main evidence: which installer was chosen, how often it ran, and that nothing ran after
 * a refusal. The cases go from successful installations through refusals before the installer and
 * failures after it to the macOS bundle, whose disk image is imitated with real files.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { cpSync, existsSync, readdirSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { basename, dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { testLog, writeFiles } from '../testing/test-host.ts';
import { ensureOfficeAppInstalled } from './office-installer.ts';
import type { OfficeMachine } from './office-machine.ts';

/**
 * The manifest's size and digest are computed from this text, so a case that serves something else
 * breaks the match.
 */
const CONTENT = 'the package';
/**
 * Names both options, which the check after an installation looks for.
 */
const HELP = '--automation-read-root --automation-write-root';
/**
 * Lies in the last of the folders that are searched on Linux.
 */
const LINUX_PROGRAM = '/opt/quenby/usr/bin/fennor-cli';
const INVALID_ENTRY = '版本、地址或校验信息无效';

interface Case {
  machine?: Partial<OfficeMachine>;
  /** The programs that the machine has at first. */
  programs?: string[];
  /** The file that exists after the installer has run. */
  installs?: string;
  /** Overrides fields of each entry in the manifest. "ORIGIN" stands for the server's origin. */
  entry?: object;
  /**
   * How often the package list is repeated in the manifest: 0 leaves no match, 2 makes each entry
   * a duplicate.
   */
  copies?: number;
  /**
   * The body of the download, while the manifest goes on describing CONTENT.
   */
  served?: string;
  /**
   * What each command prints, the help call included.
   */
  help?: string;
  /**
   * Replaces the address of the local server.
   */
  updateOrigin?: string;
  /**
   * Gives the exit code of a command, where undefined means 0, and may change files as the real
   * command would.
   */
  onRun?(command: string[]): number | undefined;
}

/** A described computer whose commands are only recorded, and a real release server. */
async function computer(given: Case) {
  const {
    programs = ['/usr/bin/apt-get'],
    installs = LINUX_PROGRAM,
    copies = 1,
    served = CONTENT,
    help = HELP,
  } = given;
  // The handler reads the manifest only when a request arrives, so it can be built later, once the
  // port is known.
  const server = createServer((request, response) => response.end(request.url?.endsWith('.json') ? manifest : served));
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => server.close().closeAllConnections());
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Four formats for one architecture, so the installer has to pick by platform and format. The
  // digest is in upper case to show that its case does not matter.
  const packages = Object.entries({ deb: 'linux', rpm: 'linux', msi: 'windows', dmg: 'macos' }).map(
    ([format, platform]) => ({
      ...{ app: 'fennor', platform, arch: 'x64', format, version: '1.2.3', size: CONTENT.length },
      url: `ORIGIN/release/quenby/fennor-1.2.3-x64.${format}`,
      sha256: createHash('sha256').update(CONTENT).digest('hex').toUpperCase(),
      ...given.entry,
    }),
  );
  // The origin is filled in after serializing, so that it also reaches the addresses that a case
  // overrides.
  const manifest = JSON.stringify({ schemaVersion: 1, packages: Array(copies).fill(packages).flat() }).replaceAll(
    'ORIGIN',
    origin,
  );

  const commands: string[][] = [];
  // Starts with the case's programs and gains the installed one when a command runs.
  const present = new Set(programs);
  const machine: OfficeMachine = {
    ...{ platform: 'linux', arch: 'x64', env: {}, home: testFolder(), applicationsFolder: testFolder() },
    isSuperuser: true,
    // Programs inside a macOS bundle are looked up on the disk, because the macOS cases really
    // create and copy them.
    isExecutable: (path) => present.has(path) || (path.includes('.app/') && existsSync(path)),
    // The ID alone is unknown to the installer. It is "Ubuntu" in ID_LIKE, quoted and capitalized,
    // that leads to the deb format.
    osRelease: () => 'ID=linuxmint\nID_LIKE="Ubuntu debian"\n',
    async run(program, args, { accepted = [] }) {
      commands.push([program, ...args]);
      // Happens before the exit code is looked at, so even a failing command leaves the file
      // present.
      present.add(installs);
      const code = given.onRun?.([program, ...args]) ?? 0;
      // The first line holds the command and the next what it printed, which is the shape the
      // installer shortens to "E: held packages".
      if (code !== 0 && !accepted.includes(code)) throw new Error(`Command failed: ${program}\nE: held packages\n`);
      return { code, output: help };
    },
    ...given.machine,
  };
  const needs = {
    machine,
    updateOrigin: given.updateOrigin ?? origin,
    downloadPage: 'PAGE',
    appleTeamId: 'TEAM',
    log: testLog(),
  };
  // This app is confined in the global scope too, so the help check takes place.
  const setup = { app: 'fennor', scope: 'global', signal: new AbortController().signal } as const;
  return { machine, commands, install: () => ensureOfficeAppInstalled(needs, setup) };
}

test.for<Case & { command: string }>([
  { command: '/usr/bin/apt-get install -y FILE.deb' },
  {
    command: '/usr/bin/pkexec /usr/bin/zypper --non-interactive install FILE.rpm',
    machine: { isSuperuser: false, osRelease: () => "ID='opensuse-leap'" },
    programs: ['/usr/bin/pkexec', '/usr/bin/yum', '/usr/bin/zypper'],
  },
  {
    command: 'C:\\Windows\\System32\\msiexec.exe /i FILE.msi /passive /norestart',
    machine: { platform: 'win32', env: { ProgramFiles: 'D:\\Apps' } },
    installs: 'D:\\Apps\\Korvane\\Fennor\\fennor-cli.exe',
    // 3010 passes only for the msi format, and the 2 of the help call is among the codes that the
    // help check accepts.
    onRun: ([program]) => (program?.endsWith('msiexec.exe') ? 3010 : 2),
  },
])('installs once by $command', async (given) => {
  const { commands, install } = await computer(given);
  const program = await install();
  await install();
  const help = `${given.installs ?? LINUX_PROGRAM} mcp --help`;
  // The temporary folder has a random name, so the path up to the architecture is replaced by
  // FILE.
  const shown = commands.map((words) => words.map((word) => word.replace(/.*fennor-1\.2\.3-x64/, 'FILE')).join(' '));
  // One installation and two help calls: the second run finds the program and only repeats the
  // check.
  expect([`${program} mcp --help`, ...shown]).toEqual([help, given.command, help, help]);
  // The folder of the downloaded package is gone afterwards.
  expect(existsSync(dirname(commands[0]?.find((word) => word.includes('1.2.3')) ?? ''))).toBe(false);
});

// The addresses fail for different reasons: a query is no part of a file name even if it ends in
// .deb, ".." leaves the release folder once resolved, and another host does not share its prefix.
// The size is one byte above the limit of 2 ** 29. CONTENT has 11 bytes, so the served bodies have
// 12, then 10, then 11 with another digest.
test.for<[string, Case]>([
  ['必须使用 https', { updateOrigin: 'http://updates.example' }],
  ['此架构暂无', { machine: { arch: 'ia32' } }],
  ['此系统暂不支持', { machine: { platform: 'freebsd' } }],
  ['请访问官方下载页：PAGE', { machine: { osRelease: () => 'ID=arch' } }],
  ['请使用官方安装包：http', { programs: [] }],
  ['需要系统授权', { machine: { isSuperuser: false } }],
  ['没有适用于此系统和架构的 Fennor', { copies: 0 }],
  ['重复的安装包条目', { copies: 2 }],
  [INVALID_ENTRY, { entry: { url: 'ORIGIN/release/quenby/fennor-1.2.3-x64.deb?a=.deb' } }],
  [INVALID_ENTRY, { entry: { url: 'ORIGIN/release/quenby/../fennor-1.2.3-x64.deb' } }],
  [INVALID_ENTRY, { entry: { url: 'https://other.example/release/quenby/fennor-1.2.3-x64.deb' } }],
  [INVALID_ENTRY, { entry: { version: '1.2.4' } }],
  [INVALID_ENTRY, { entry: { size: 2 ** 29 + 1 } }],
  ['超出预期大小', { served: `${CONTENT}!` }],
  ['大小与发布清单不符', { served: CONTENT.slice(1) }],
  ['SHA-256 校验失败', { served: CONTENT.toUpperCase() }],
])('runs nothing and says "%s"', async ([message, given]) => {
  const { commands, install } = await computer(given);
  await expect(install()).rejects.toThrow(message);
  // Not even the help call may have run.
  expect(commands).toEqual([]);
});

// In turn: a file outside the searched folders, an exit code that is not accepted, and a help text
// with only one of the two options.
test.for<[string, Case]>([
  ['未在默认安装目录找到 fennor-cli', { installs: '/elsewhere' }],
  ['Fennor 安装失败：E: held packages', { onRun: () => 100 }],
  ['不支持限制工作区读写范围', { help: '--automation-read-root' }],
])('after the installer, says "%s"', async ([message, given]) => {
  await expect((await computer(given)).install()).rejects.toThrow(message);
});

// With assessment 0 the bundle is checked and run from the image, copied, then checked and run
// again at its destination. With 3 the work stops at the first assessment, yet the image is still
// detached.
test.for([
  {
    gatekeeper: 0,
    steps: 'hdiutil codesign spctl fennor-cli ditto codesign spctl fennor-cli hdiutil',
    apps: ['Fennor.app'],
  },
  { gatekeeper: 3, steps: 'hdiutil codesign spctl hdiutil', apps: [] },
])('on macOS a bundle is verified before it runs or is installed (assessment $gatekeeper)', async (expected) => {
  const { machine, commands, install } = await computer({
    machine: { platform: 'darwin' },
    // The sixth word of the attach command is the folder where the image is mounted. The bundle
    // there has a space in its name, while the installed one must be called Fennor.app.
    onRun([program = '', first = '', second = '', , , volume = '']) {
      if (first === 'attach') writeFiles(volume, { 'Fe nnor.app/Contents/MacOS/fennor-cli': '' });
      if (first === 'detach') rmSync(second, { recursive: true });
      if (program.endsWith('ditto')) cpSync(first, second, { recursive: true });
      return program.endsWith('spctl') ? expected.gatekeeper : 0;
    },
  });
  const program = join(machine.applicationsFolder, 'Fennor.app/Contents/MacOS/fennor-cli');
  // A rejection is turned into text, so that one expectation covers both the returned path and the
  // error message.
  expect(await install().catch(String)).toContain(expected.gatekeeper ? 'macOS 拒绝验证此 Fennor' : program);
  expect(commands.map(([name = '']) => basename(name)).join(' ')).toBe(expected.steps);
  // The second command is the first codesign call, and its fifth word is the requirement, which
  // must name the bundle identifier and the team.
  expect(commands[1]?.[4]).toMatch(/^-R=anchor apple generic .*"com\.brisko\.fennor".*"TEAM"$/);
  expect(readdirSync(machine.applicationsFolder)).toEqual(expected.apps);
});
