import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { proxySettingsOf } from '@velmor/shared/proxy-settings';
import { type Environment, inheritedEnvironment } from '../../agent-config/programs/sidecar-env.ts';
import { defaultWorkspaceFolder } from '../../agent-config/workspaces/default-workspace.ts';

/** The agent program's own folders, which keep it away from the user's settings of other programs. */
export interface EngineLayout {
  /** Holds the global configuration. */
  configDir: string;
  env: Environment;
}

/** Supplies variables for the server's process. Variables without a value are left out. */
export type VariableSource = () => Variables | Promise<Variables>;
type Variables = Record<string, string | null | undefined>;

/** Builds the environment of the agent server. It contains secrets, so it is never logged or stored. */
export class ServerEnvironment {
  private readonly dataFolder: string;
  private readonly rootDir: string;
  private readonly sources: VariableSource[] = [];

  constructor(private readonly paths: { userData: string; home: string }) {
    this.dataFolder = join(paths.userData, 'velmor-data');
    this.rootDir = join(this.dataFolder, 'velmor-dev-data');
  }

  /** Sources are called at every start. A later source overrides an earlier one. If a source fails, the start fails. */
  addSource(source: VariableSource): void {
    this.sources.push(source);
  }

  getEngineLayout(): EngineLayout {
    const configDir = join(this.rootDir, 'config', 'zarn');
    const folders = this.systemFolders();
    const home = { ZARN_TEST_HOME: folders.HOME, ...(process.platform === 'win32' && { USERPROFILE: folders.HOME }) };
    return { configDir, env: { HALDEN_DEV_MODE: '1', ...folders, ...home, ZARN_CONFIG_DIR: configDir } };
  }

  /** Also creates the folders that the variables name. */
  async buildBaseEnv(): Promise<Environment> {
    const folders = this.systemFolders();
    for (const folder of Object.values(folders)) mkdirSync(folder, { recursive: true });
    const env: Environment = {
      ...inheritedEnvironment(),
      ...networkVariables(process.env),
      HALDEN_DATA_DIR: this.dataFolder,
      HALDEN_USER_HOME: this.paths.home,
      HALDEN_DEFAULT_FOLDER: defaultWorkspaceFolder(this.paths.home),
      HALDEN_TOKEN_STORE: join(folders.XDG_CONFIG_HOME, 'halden', 'tokens.json'),
      HALDEN_APPROVAL_MODE: 'auto',
      LOG_LEVEL: 'info',
      ...this.getEngineLayout().env,
    };
    for (const source of this.sources) {
      for (const [name, value] of Object.entries(await source())) if (value) env[name] = value;
    }
    return env;
  }

  private systemFolders() {
    const xdg = (name: string) => join(this.rootDir, 'xdg', name);
    return {
      HOME: join(this.rootDir, 'home'),
      XDG_CONFIG_HOME: xdg('config'),
      XDG_DATA_HOME: xdg('data'),
      XDG_CACHE_HOME: xdg('cache'),
      XDG_STATE_HOME: xdg('state'),
    };
  }
}

const PROXIES = ['http_proxy', 'HTTP_PROXY', 'https_proxy', 'HTTPS_PROXY'];

/** Node.js, and the programs that the agent's commands run, each read their own. */
const CERTIFICATE_AUTHORITIES = [
  ...['NODE_EXTRA_CA_CERTS', 'SSL_CERT_FILE', 'SSL_CERT_DIR'],
  ...['CURL_CA_BUNDLE', 'REQUESTS_CA_BUNDLE', 'PIP_CERT', 'GIT_SSL_CAINFO'],
];

/**
 * The user's proxy and certificate authorities. In some networks they are the only way to the model, and for the agent's
 * commands to any server.
 */
export function networkVariables(env: NodeJS.ProcessEnv): Environment {
  const given = (names: string[]) => names.flatMap((name) => (env[name] ? [[name, env[name]]] : []));
  const proxies = given(PROXIES);
  const variables = Object.fromEntries([...proxies, ...given(CERTIFICATE_AUTHORITIES)]);
  if (proxies.length === 0) return variables;
  // The exceptions include this machine, where the agent's commands test what they build.
  const { noProxy } = proxySettingsOf(env, () => {});
  return { ...variables, no_proxy: noProxy, NO_PROXY: noProxy };
}
