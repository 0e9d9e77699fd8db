/*
 * Asks Windows about its processor, recent crashes and threat detections by running PowerShell
 * scripts that print JSON. `queryWindows` picks a script by its label, runs it under limits of
 * time and output, masks the answer and only then parses it. Failures to run are left to the
 * caller.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { redactLogText } from './redact-log-text.ts';

/**
 * After this time `execFile` kills the process and the query rejects.
 */
const QUERY_TIMEOUT_MS = 8000;
const MAX_OUTPUT_BYTES = 2 * 1024 * 1024;

/**
 * Without a profile, a user's own start-up script can't add to the output; without interaction, a
 * prompt fails instead of waiting for an answer.
 */
export const POWERSHELL_FLAGS = ['-NoLogo', '-NoProfile', '-NonInteractive'];

/** By the label under which a failure is reported. */
const QUERIES = {
  processor: `
    $signature = '[DllImport("kernel32.dll")] public static extern bool IsProcessorFeaturePresent(uint feature);'
    $kernel = Add-Type -MemberDefinition $signature -Name Kernel -Namespace Velmor -PassThru
    $avx = @{ Name = 'SupportsAvx'; Expression = { $kernel::IsProcessorFeaturePresent(39) } }
    $avx2 = @{ Name = 'SupportsAvx2'; Expression = { $kernel::IsProcessorFeaturePresent(40) } }
    Get-CimInstance Win32_Processor |
      Select-Object -First 1 Name, Manufacturer, Architecture, NumberOfCores, NumberOfLogicalProcessors, $avx, $avx2 |
      ConvertTo-Json -Compress`,
  'windows-events': `
    $filter = @{ LogName = 'Application'; Id = 1000, 1001; StartTime = (Get-Date).AddMinutes(-30) }
    Get-WinEvent -FilterHashtable $filter -ErrorAction SilentlyContinue |
      Where-Object { $_.Message -match 'zarn|halden-server' } |
      Select-Object -First 20 TimeCreated, Id, ProviderName, Message |
      ConvertTo-Json -Compress -Depth 3
    exit 0`,
  'windows-security': `
    Get-MpThreatDetection -ErrorAction Stop |
      Where-Object { $_.InitialDetectionTime -ge (Get-Date).AddDays(-30) } |
      Where-Object { ($_.Resources -join ' ') -match 'Velmor|zarn\\.exe|halden-server' } |
      Select-Object -First 20 ThreatID, ActionSuccess, InitialDetectionTime, LastThreatStatusChangeTime, Resources |
      ConvertTo-Json -Compress -Depth 4`,
};

export type WindowsQuery = keyof typeof QUERIES;

/** Gives the masked answer as JSON, as text when it is no JSON, and null when there is none. */
export async function queryWindows(query: WindowsQuery): Promise<unknown> {
  // Without this PowerShell writes in the system's code page.
  const script = `[Console]::OutputEncoding = [Text.Encoding]::UTF8${QUERIES[query]}`;
  const options = { windowsHide: true, timeout: QUERY_TIMEOUT_MS, maxBuffer: MAX_OUTPUT_BYTES };
  // A non-zero exit code rejects too. The events query therefore ends in `exit 0`: finding no
  // events is an empty answer, not a failure.
  const { stdout } = await promisify(execFile)('powershell.exe', [...POWERSHELL_FLAGS, '-Command', script], options);
  // Masking comes before parsing, so an answer that turns out not to be JSON is masked as well.
  const text = redactLogText(stdout.trim());
  try {
    // `JSON.parse` would throw on empty text.
    return text === '' ? null : JSON.parse(text);
  } catch {
    return text;
  }
}
