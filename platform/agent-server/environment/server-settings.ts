import { resolve } from 'node:path';
import { parseArgs } from 'node:util';
import type { Variables } from './server-environment.ts';

/** The settings that the host passes at the start of the server. */
export interface ServerSettings {
  host: string;
  port: number;
  /** The folder that is registered at the start and listed first. */
  workspace: string;
  /** The program's own workspace, the only one whose folder is made anew when it is missing. */
  defaultFolder?: string;
  /** Only reported: the server never answers a permission request itself. */
  approval: { mode: string; timeoutMs: number };
  tokens: { client: string; host: string };
}

/** @throws with a text for the person who started the server */
export function readServerSettings(args: string[], variables: Variables): ServerSettings {
  const { values } = parseArgs({
    args,
    options: {
      host: { type: 'string', default: '127.0.0.1' },
      port: { type: 'string', default: '' },
      workspace: { type: 'string', default: '.' },
      approval: { type: 'string', default: 'auto' },
      'approval-timeout': { type: 'string', default: '30000' },
      'zarn-directory': { type: 'string' },
      'log-format': { type: 'string' },
    },
  });
  const { HALDEN_TOKEN: client, HALDEN_HOST_TOKEN: host, HALDEN_DEFAULT_FOLDER: defaultFolder } = variables;
  if (!client || !host) throw new Error('HALDEN_TOKEN and HALDEN_HOST_TOKEN must both be set');
  if (!/^\d+$/.test(values.port) || Number(values.port) > 65_535) throw new Error('--port must be a port number');
  return {
    host: values.host,
    port: Number(values.port),
    workspace: resolve(values.workspace),
    defaultFolder,
    approval: { mode: values.approval, timeoutMs: Number(values['approval-timeout']) },
    tokens: { client, host },
  };
}
