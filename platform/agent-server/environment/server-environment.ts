import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

export type Variables = Readonly<Record<string, string | undefined>>;

/** The folders that both programs use, from the variables that the host sets for them. */
export interface AgentFolders {
  /** The separate home folder, which contains the global skills. */
  home: string;
  /** The user's real home folder: for shell commands and "~" in paths. */
  userHome: string;
  /** Folder of the global "zarn.jsonc". */
  configuration: string;
  /** `zarn` below the XDG data folder: credential database, session store, logs. */
  data: string;
  /** The server's own files: workspace registry, MCP trust list, children. */
  server: string;
}

export function agentFolders(variables: Variables): AgentFolders {
  const home = resolve(variables.ZARN_TEST_HOME || variables.HOME || homedir());
  const data = join(resolve(variables.XDG_DATA_HOME || join(home, '.local', 'share')), 'zarn');
  return {
    home,
    userHome: resolve(variables.HALDEN_USER_HOME || home),
    configuration: resolve(
      variables.ZARN_CONFIG_DIR || join(variables.XDG_CONFIG_HOME || join(home, '.config'), 'zarn'),
    ),
    data,
    server: resolve(variables.HALDEN_DATA_DIR || join(data, 'server')),
  };
}
