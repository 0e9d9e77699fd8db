/*
 * Finds or installs an office app on macOS and gives the path of its command-line program. An
 * installed bundle is verified and reused; otherwise a disk image is downloaded, mounted and
 * copied into the applications folder by way of a staging folder. The same verification runs on an
 * installed bundle, on the mounted one and on the staged copy, and a failure ends the setup with
 * an error. Temporary folders and the mount are cleaned up on success and failure alike.
 */
import { constants, existsSync } from 'node:fs';
import { mkdtemp, realpath, rename, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mayAccess } from '@velmor/shared/may-access';
import type { Logger } from '../../core/base/host-logger.ts';
import { isTaken } from '../files/agent-folder.ts';
import { type OfficeApp, type OfficeSetup, officeApps } from './office-apps.ts';
import { assertOfficeMcpScopeSupport, type OfficeMachine } from './office-machine.ts';
import { downloadOfficePackage, fetchOfficeReleasePackage } from './office-release.ts';

const HDIUTIL = '/usr/bin/hdiutil';
const LIMITS_MS = { attach: 60_000, copy: 120_000, detach: 20_000, force: 15_000, signature: 30_000, assess: 60_000 };
/**
 * The exit code with which spctl reports that the assessment was refused, as opposed to a failure
 * of the tool itself.
 */
const GATEKEEPER_REFUSED = 3;

export interface MacInstallerNeeds {
  machine: OfficeMachine;
  updateOrigin: string;
  /** The Apple developer team that signs the apps. Without it no app can be verified. */
  appleTeamId: string | undefined;
  log: Logger;
}

export async function ensureMacOfficeApp(needs: MacInstallerNeeds, setup: OfficeSetup): Promise<string> {
  const { applicationsFolder, home, arch } = needs.machine;
  const { app, signal } = setup;
  // The shared folder comes before the user's own, and within each the usual name before the one
  // with a blank. The first hit decides: if it fails verification, the error goes to the caller
  // and nothing is downloaded in its place.
  const installed = [applicationsFolder, join(home, 'Applications')]
    .flatMap((each) => bundlesIn(each, app))
    .find(isTaken);
  if (installed) return verifyMacOfficeApp(needs, setup, installed);
  // Checked before the download, because the staging folder and the final rename both need to
  // write here.
  if (!mayAccess(applicationsFolder, constants.W_OK | constants.X_OK)) {
    throw new Error(
      `Velmor没有写入 /Applications 的权限。请通过 Finder 将 ${officeApps[app]} 安装到「应用程序」，再回到Velmor配置。`,
    );
  }

  const target = { app, arch, platform: 'macos', format: 'dmg' } as const;
  const release = await fetchOfficeReleasePackage(needs.updateOrigin, target, signal);
  const folder = await mkdtemp(join(tmpdir(), `velmor-${app}-`));
  const [image, volume] = [join(folder, 'installer.dmg'), join(folder, 'volume')];
  try {
    await downloadOfficePackage(release, image, signal);
    const attach = ['attach', '-readonly', '-nobrowse', '-mountpoint', volume, image];
    await needs.machine.run(HDIUTIL, attach, { timeout: LIMITS_MS.attach, signal });
    const [usualName, otherName] = bundlesIn(volume, app);
    // The await is needed: without it the finally block would detach the volume while the copy
    // still reads from it. The name with a blank is used only when it alone exists.
    return await copyIntoApplications(needs, setup, isTaken(otherName) && !isTaken(usualName) ? otherName : usualName);
  } finally {
    // Nothing here creates the volume folder itself, so its existence is the sign of a mount, even
    // after an attach that failed halfway.
    if (existsSync(volume)) await detach(needs, volume);
    // While the image is still mounted the folder stays, since a recursive removal would descend
    // into the volume.
    if (!existsSync(volume)) await rm(folder, { recursive: true, force: true });
  }
}

/** Through a staging folder, so that the final place never holds half a bundle or an unverified one. */
async function copyIntoApplications(needs: MacInstallerNeeds, setup: OfficeSetup, source: string): Promise<string> {
  const { applicationsFolder, run } = needs.machine;
  const { app, signal } = setup;
  await verifyMacOfficeApp(needs, setup, source);
  // Staging lies inside the applications folder so that the rename stays on one file system, where
  // it moves the bundle in one step.
  const staging = await mkdtemp(join(applicationsFolder, `.${app}-`));
  try {
    const [staged] = bundlesIn(staging, app);
    const [bundle] = bundlesIn(applicationsFolder, app);
    await run('/usr/bin/ditto', [source, staged], { timeout: LIMITS_MS.copy, signal });
    // The copy is verified as well as its source, because the copy is what goes into place.
    await verifyMacOfficeApp(needs, setup, staged);
    // Another installer may have finished during the download and copy; its bundle is left alone.
    if (isTaken(bundle)) throw new Error(`${officeApps[app]} was installed by another process. Retry to reuse it.`);
    await rename(staged, bundle);
    // Built anew, because the path that the verification returned lies in the staging folder and
    // is gone after the rename.
    return programIn(bundle, app);
  } finally {
    await rm(staging, { recursive: true, force: true });
  }
}

/** Checks the signature and the notarisation before anything of the bundle runs. Gives the program's path. */
async function verifyMacOfficeApp(needs: MacInstallerNeeds, setup: OfficeSetup, bundle: string): Promise<string> {
  const { machine, appleTeamId } = needs;
  const { app, signal } = setup;
  const name = officeApps[app];
  if (!appleTeamId) throw new Error(`无法验证 ${name} 的签名：未设置 VELMOR_APPLE_TEAM_ID。`);
  // All three must hold: a certificate chain from Apple, the bundle identifier of this very app,
  // and the team id in the signing certificate.
  const requirement = `anchor apple generic and identifier "com.brisko.${app}" and certificate leaf[subject.OU] = "${appleTeamId}"`;
  await machine.run('/usr/bin/codesign', ['--verify', '--deep', '--strict', `-R=${requirement}`, bundle], {
    timeout: LIMITS_MS.signature,
    signal,
  });
  // Code 3 is accepted as a result so that a refusal gets its own message below.
  const { code } = await machine.run('/usr/sbin/spctl', ['--assess', '--type', 'execute', bundle], {
    timeout: LIMITS_MS.assess,
    signal,
    accepted: [GATEKEEPER_REFUSED],
  });
  if (code === GATEKEEPER_REFUSED) throw new Error(`macOS 拒绝验证此 ${name} 安装包。请使用通过 Apple 公证的版本。`);

  const program = programIn(bundle, app);
  // Catches a program that is a link to somewhere else. The bundle's path is resolved too, since a
  // link above it, such as /var to /private/var, would otherwise make the two paths differ.
  const isInPlace =
    machine.isExecutable(program) && (await realpath(program)) === programIn(await realpath(bundle), app);
  if (!isInPlace) throw new Error(`${name} CLI path is invalid`);
  await assertOfficeMcpScopeSupport(machine, setup, program);
  return program;
}

/**
 * Never rejects, so a failed unmount cannot replace the error that ended the setup. It also passes
 * no abort signal, so a cancelled setup still unmounts.
 */
async function detach({ machine, log }: MacInstallerNeeds, volume: string): Promise<void> {
  await machine
    .run(HDIUTIL, ['detach', volume], { timeout: LIMITS_MS.detach })
    .catch(() => machine.run(HDIUTIL, ['detach', '-force', volume], { timeout: LIMITS_MS.force }))
    .catch((error) => log.warn(`[OfficeSetup] ${volume} stays mounted:`, error));
}

/** Some releases have a blank after the first two letters of the bundle's name. */
function bundlesIn(folder: string, app: OfficeApp): [string, string] {
  // A name like "AbCdef" gives "AbCdef.app" and "Ab Cdef.app". Callers rely on the usual name
  // being first; the copy is stored under it whatever the source was called.
  const name = officeApps[app];
  return [join(folder, `${name}.app`), join(folder, `${name.slice(0, 2)} ${name.slice(2)}.app`)];
}

function programIn(bundle: string, app: OfficeApp): string {
  return join(bundle, 'Contents', 'MacOS', `${app}-cli`);
}
