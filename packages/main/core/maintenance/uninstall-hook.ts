import { rm, writeFile } from 'node:fs/promises';
import { join, win32 } from 'node:path';
import { POWERSHELL_FLAGS } from './windows-queries.ts';

/** Settings, keys, history, login, the workspace list and "velmor-data" stay for a later installation. */
const DELETED = ['halden-data', 'zarn', 'zarn-xdg', 'zarn-home', 'workspaces', 'settings.txt'];

export interface Uninstallation {
  executable: string;
  temporaryFolder: string;
  userDataFolder: string;
  /** The installer of a newer version is removing this one. */
  isUpdate: boolean;
  is64Bit: boolean;
  /** Runs a program, copies its output to the uninstaller's log and gives it. Rejects when the program fails. */
  run(program: string, parameters: string[]): Promise<string>;
}

/** The steps of the Windows uninstaller. Every failure is ignored: none may keep the app installed. @public */
export async function runUninstallHook(uninstallation: Uninstallation): Promise<void> {
  await stopSidecars(uninstallation).catch(ignore);
  if (!uninstallation.isUpdate) await removeUrlScheme(uninstallation);
  for (const name of DELETED) {
    await rm(join(uninstallation.userDataFolder, name), { recursive: true, force: true }).catch(ignore);
  }
}

async function stopSidecars({ executable, temporaryFolder, run }: Uninstallation): Promise<void> {
  const script = join(temporaryFolder, 'velmor-uninstall-sidecars.ps1');
  // Windows PowerShell reads a script as UTF-8 only when it begins with a byte order mark.
  await writeFile(script, `\ufeff${stopScript(win32.dirname(executable))}`);
  await run('powershell.exe', [...POWERSHELL_FLAGS, '-ExecutionPolicy', 'Bypass', '-File', script]).catch(ignore);
  await rm(script);
}

function stopScript(installationFolder: string): string {
  // PowerShell also takes the typographic single quotes for quotes.
  const folder = installationFolder.replace(/['‘-‛]/g, '$&$&');
  return `$root = [IO.Path]::GetFullPath('${folder}').TrimEnd('\\') + '\\'
Get-CimInstance Win32_Process |
  Where-Object { $_.ExecutablePath -and $_.Name -in 'zarn.exe', 'halden-server.exe' } |
  Where-Object { [IO.Path]::GetFullPath($_.ExecutablePath).StartsWith($root, [StringComparison]::OrdinalIgnoreCase) } |
  ForEach-Object { Stop-Process -Id $_.ProcessId -Force -ErrorAction SilentlyContinue }
Start-Sleep -Milliseconds 500
`;
}

/** Only where the scheme still opens this installation: another one may have taken it over. */
async function removeUrlScheme({ executable, is64Bit, run }: Uninstallation): Promise<void> {
  const ownCommand = `"${executable}" "%1"`.toLowerCase();
  for (const view of is64Bit ? ['/reg:32', '/reg:64'] : ['/reg:32']) {
    for (const hive of ['HKLM', 'HKCU']) {
      const key = `${hive}\\Software\\Classes\\velmor`;
      const answer = await run('reg.exe', ['query', `${key}\\shell\\open\\command`, '/ve', view]).catch(() => '');
      const command = /\sREG_(?:EXPAND_)?SZ\s+(.*)/.exec(answer)?.[1];
      if (command?.toLowerCase() === ownCommand) await run('reg.exe', ['delete', key, '/f', view]).catch(ignore);
    }
  }
}

function ignore(): void {}
