import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { hostname } from 'node:os';
import { promisify } from 'node:util';

const QUERY_LIMIT_MS = 5000;

interface Query {
  program: string;
  args: string[];
  /** Extracts the id from the program's output. */
  id: RegExp;
}

const QUERIES: Partial<Record<NodeJS.Platform, Query>> = {
  darwin: { program: 'ioreg', args: ['-rd1', '-c', 'IOPlatformExpertDevice'], id: /"IOPlatformUUID" = "([^"]+)"/ },
  win32: {
    program: 'reg.exe',
    args: ['query', 'HKLM\\SOFTWARE\\Microsoft\\Cryptography', '/v', 'MachineGuid', '/reg:64'],
    id: /MachineGuid\s+REG_SZ\s+(\S+)/,
  },
};

/** The system's own id of this machine. The registry uses it to tell two computers apart. */
export async function desktopFingerprint(): Promise<string> {
  // A container may have none.
  return (await machineId().catch(() => '')) || hostname();
}

async function machineId(): Promise<string> {
  const query = QUERIES[process.platform];
  if (!query) return (await readFile('/etc/machine-id', 'utf8')).trim();
  const options = { timeout: QUERY_LIMIT_MS, windowsHide: true };
  const { stdout } = await promisify(execFile)(query.program, query.args, options);
  return query.id.exec(stdout)?.[1] ?? '';
}
