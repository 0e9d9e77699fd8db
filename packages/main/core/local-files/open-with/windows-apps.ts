/*
 * Finds the Windows programs for a file's extension in the registry, and starts one of them, both
 * through PowerShell. The list script prints JSON, which is parsed and reduced to entries with an
 * id and a name. The id is normally the program's path, and the launch script receives it again as
 * VELMOR_OPEN_APP.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import { firstText } from '../../base/json-texts.ts';
import type { AppFinder, ToolCall } from './system-tool.ts';

/**
 * String.raw keeps the backslashes of registry paths and patterns as written. The user's choice
 * comes before the extension's general class. Each id is resolved to its open command, of which
 * the first quoted part or first word is the program: "C:\pad.exe" "%1" gives C:\pad.exe, named
 * pad. The final "exit 0" matters because readToolOutput rejects on any other exit code.
 */
const LIST_SCRIPT = String.raw`
$ErrorActionPreference = 'SilentlyContinue'
[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
function Get-Value($key, $name = '(default)') { (Get-ItemProperty -LiteralPath $key).$name }
function Get-Entries($key) { (Get-ItemProperty -LiteralPath $key).PSObject.Properties | Where-Object { $_.Name -notlike 'PS*' } }
$extension = [IO.Path]::GetExtension($env:VELMOR_OPEN_FILE).ToLowerInvariant()
$classes = 'Registry::HKEY_CLASSES_ROOT\'
$userKey = 'HKCU:\Software\Microsoft\Windows\CurrentVersion\Explorer\FileExts\' + $extension
$default = Get-Value ($userKey + '\UserChoice') 'ProgId'
if (-not $default) { $default = Get-Value ($classes + $extension) }
$ids = @($default)
$ids += Get-Entries ($userKey + '\OpenWithList') | ForEach-Object { $_.Value }
$ids += Get-Entries ($userKey + '\OpenWithProgids') | ForEach-Object { $_.Name }
$apps = foreach ($id in ($ids | Where-Object { $_ } | Select-Object -Unique)) {
  $command = $null
  if ($id -like '*.exe') { $command = Get-Value ($classes + 'Applications\' + $id + '\shell\open\command') }
  if (-not $command) { $command = Get-Value ($classes + $id + '\shell\open\command') }
  $app = $id
  if ($command -match '^\s*\x22([^\x22]+)\x22' -or $command -match '^\s*(\S+)') { $app = $Matches[1] }
  else {
    $onPath = (Get-Command $id -CommandType Application | Select-Object -First 1).Source
    if ($onPath) { $app = $onPath }
  }
  if ($app -like '*.exe' -or (Test-Path -LiteralPath $app)) {
    @{ id = $app; name = [IO.Path]::GetFileNameWithoutExtension($app); isDefault = ($id -eq $default -or $app -eq $default) }
  }
}
ConvertTo-Json -InputObject @($apps) -Compress
exit 0`;

/** Start-Process joins its arguments without quoting them, so the script adds the quotes (character 34). */
const LAUNCH_SCRIPT =
  'Start-Process -FilePath $env:VELMOR_OPEN_APP -ArgumentList ([char]34 + $env:VELMOR_OPEN_FILE + [char]34)';

export const windowsApps: AppFinder = {
  async list(path, readOutput) {
    const output = (await readOutput(powershell(LIST_SCRIPT, { VELMOR_OPEN_FILE: path }))).trim();
    // Wrapping and flattening gives a list for a single object as well as for an array. Empty
    // output would make JSON.parse throw.
    const listed: unknown[] = output ? [JSON.parse(output)].flat() : [];
    return listed
      .map(fieldsOf)
      .map(({ id, name, isDefault }) => ({ id: firstText(id), name: firstText(name), isDefault: isDefault === true }))
      .filter(({ id, name }) => id && name);
  },

  launchCall: (appId, path) => powershell(LAUNCH_SCRIPT, { VELMOR_OPEN_APP: appId, VELMOR_OPEN_FILE: path }),
};

/** PowerShell parses every argument after "-Command" as script text, so values travel in the environment. */
function powershell(script: string, variables: Record<string, string>): ToolCall {
  // Without -NoProfile, the user's profile script would run first and could print text in front of
  // the JSON.
  return { program: 'powershell.exe', arguments: ['-NoProfile', '-NonInteractive', '-Command', script], variables };
}
