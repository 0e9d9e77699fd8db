/*
 * Finds an office app's command-line program, installing the app first if it is absent. macOS is
 * handed over as a whole; on Windows and Linux the known folders are searched, and if they hold
 * nothing, the release package is looked up, downloaded to a temporary folder and given to the
 * system's installer. The folders are then searched again, since a successful exit does not prove
 * where the program went. Before the path is returned, the program must show that it can be
 * confined where the setup demands it.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, win32 } from 'node:path';
import { messageOf } from '../../core/base/error-message.ts';
import { ensureMacOfficeApp, type MacInstallerNeeds } from './mac-office-installer.ts';
import { type OfficeApp, type OfficeSetup, officeApps } from './office-apps.ts';
import { assertOfficeMcpScopeSupport, type OfficeMachine } from './office-machine.ts';
import { downloadOfficePackage, fetchOfficeReleasePackage, type PackageTarget } from './office-release.ts';

const INSTALL_LIMIT_MS = 600_000;
const MAX_REASON_CHARACTERS = 500;
/** The Windows installer has succeeded, and would like a restart. */
const RESTART_WANTED = 3010;
const PKEXEC = '/usr/bin/pkexec';
/**
 * When several folders hold the program, the first one wins.
 */
const LINUX_FOLDERS = ['/usr/bin', '/usr/local/bin', '/opt/quenby/usr/bin'];
/**
 * Matches whole words only, so a derived system qualifies through its ID_LIKE.
 */
const DEB_SYSTEMS = /^(debian|ubuntu)$/;
const RPM_SYSTEMS = /^(fedora|rhel|centos|suse|opensuse(-leap|-tumbleweed)?|rocky|almalinux)$/;

export interface InstallerNeeds extends MacInstallerNeeds {
  /** Where the user is sent when the app cannot be installed from here. */
  downloadPage: string;
}

/** The path of the app's command-line program. An installed app is used, whatever its version. */
export async function ensureOfficeAppInstalled(needs: InstallerNeeds, setup: OfficeSetup): Promise<string> {
  const { machine } = needs;
  if (machine.platform === 'darwin') return ensureMacOfficeApp(needs, setup);
  if (machine.platform !== 'win32' && machine.platform !== 'linux') throw new Error('此系统暂不支持自动安装 Quenby。');

  const find = () => knownProgramPaths(machine, setup.app).find(machine.isExecutable);
  if (!find()) await install(needs, setup);
  const program = find();
  if (!program) {
    const file = programName(machine.platform, setup.app);
    throw new Error(`${officeApps[setup.app]} 安装器已退出，Velmor未在默认安装目录找到 ${file}。请检查安装结果。`);
  }
  // Also applies to an app that was already there: one that lacks the options is refused, not
  // replaced.
  await assertOfficeMcpScopeSupport(machine, setup, program);
  return program;
}

/** Every place where the app's command-line program may be after an installation or an update of its package. */
export function knownProgramPaths({ platform, env, home }: OfficeMachine, app: OfficeApp): string[] {
  const file = programName(platform, app);
  if (platform === 'linux') return LINUX_FOLDERS.map((folder) => `${folder}/${file}`);
  if (platform !== 'win32') return [];
  const userPrograms = win32.join(env.LOCALAPPDATA || win32.join(home, 'AppData', 'Local'), 'Programs');
  // The user's own installation comes before those for all users. Unset variables are skipped and
  // relative results dropped. "D:\Apps" in ProgramFiles gives
  // "D:\Apps\Korvane\Fennor\fennor-cli.exe".
  return [userPrograms, env.ProgramFiles, env.ProgramW6432, env['ProgramFiles(x86)']]
    .flatMap((folder) => (folder ? win32.join(folder, 'Korvane', officeApps[app], file) : []))
    .filter(win32.isAbsolute);
}

const programName = (platform: NodeJS.Platform, app: OfficeApp) => `${app}-cli${platform === 'win32' ? '.exe' : ''}`;

async function install(needs: InstallerNeeds, { app, signal }: OfficeSetup): Promise<void> {
  const { machine, updateOrigin } = needs;
  const target: PackageTarget =
    machine.platform === 'win32'
      ? { app, arch: machine.arch, platform: 'windows', format: 'msi' }
      : { app, arch: machine.arch, platform: 'linux', format: linuxFormat(needs, app) };
  // Comes before the folder is made, so a refusal here leaves nothing to remove.
  const release = await fetchOfficeReleasePackage(updateOrigin, target, signal);
  const folder = await mkdtemp(join(tmpdir(), 'velmor-office-'));
  try {
    const file = join(folder, release.filename);
    // Built before the download, so that a missing package manager or pkexec is reported without
    // fetching a large file.
    const [program, ...args] = installerCommand(machine, target, file, release.url);
    await downloadOfficePackage(release, file, signal);
    // The last point at which a cancelled setup can still leave the system untouched.
    signal.throwIfAborted();
    // Without the signal: an installer that is stopped halfway leaves the system's package database broken.
    const accepted = target.format === 'msi' ? [RESTART_WANTED] : [];
    await machine.run(program, args, { timeout: INSTALL_LIMIT_MS, accepted }).catch((error) => {
      throw new Error(`${officeApps[app]} 安装失败：${reasonOf(error)}`, { cause: error });
    });
    // A cancellation during the installer's run takes effect only here, when the installer has
    // ended.
    signal.throwIfAborted();
  } finally {
    // Runs after success, failure and cancellation alike, and also removes a partial download.
    await rm(folder, { recursive: true, force: true });
  }
}

/** What the installer has printed stands below the line with its command. The agent gets one line. */
function reasonOf(error: unknown): string {
  // Blank lines are dropped. "Command failed: x", followed by "E: held packages", gives "E: held
  // packages"; if nothing was printed, the command line itself is the reason. Of a long output the
  // end is kept.
  const [command = '', ...printed] = messageOf(error)
    .split('\n')
    .flatMap((line) => line.trim() || []);
  return printed.join(' ').slice(-MAX_REASON_CHARACTERS) || command;
}

function linuxFormat({ machine, downloadPage }: InstallerNeeds, app: OfficeApp): 'deb' | 'rpm' {
  // The anchor keeps out VERSION_ID and similar keys. ID_LIKE="Ubuntu debian" is split into
  // "ubuntu" and "debian", plus empty strings that match no system.
  const lines = [...machine.osRelease().matchAll(/^ID(?:_LIKE)?=(.*)$/gm)];
  const systems = lines.flatMap(([, value = '']) => value.toLowerCase().split(/["'\s]+/));
  if (systems.some((system) => DEB_SYSTEMS.test(system))) return 'deb';
  if (systems.some((system) => RPM_SYSTEMS.test(system))) return 'rpm';
  throw new Error(`此 Linux 发行版无法自动安装 ${officeApps[app]}，请访问官方下载页：${downloadPage}`);
}

function installerCommand(
  { env, isExecutable, isSuperuser }: OfficeMachine,
  { app, format }: PackageTarget,
  file: string,
  url: string,
): [string, ...string[]] {
  if (format === 'msi') {
    return [
      win32.join(env.SystemRoot || 'C:\\Windows', 'System32', 'msiexec.exe'),
      '/i',
      file,
      '/passive',
      '/norestart',
    ];
  }
  // The order is a preference: a machine with both zypper and yum uses zypper.
  const managers = format === 'deb' ? ['/usr/bin/apt-get'] : ['/usr/bin/dnf', '/usr/bin/zypper', '/usr/bin/yum'];
  const manager = managers.find(isExecutable);
  if (!manager) throw new Error(`此 Linux 发行版无法自动安装 ${officeApps[app]}，请使用官方安装包：${url}`);
  // For zypper the option that suppresses questions stands before the subcommand.
  const args = manager.endsWith('zypper') ? ['--non-interactive', 'install', file] : ['install', '-y', file];
  if (isSuperuser) return [manager, ...args];
  if (!isExecutable(PKEXEC)) throw new Error(`自动安装 ${officeApps[app]} 需要系统授权。请先安装官方包：${url}`);
  // pkexec asks the user for authorization and then runs the package manager as superuser.
  return [PKEXEC, manager, ...args];
}
