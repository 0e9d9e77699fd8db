/** The cloud services, each with the setting that moves it elsewhere. */
const settings = {
  /** Account, files, cloud chat, the account's router keys and the registry of shared workspaces. */
  account: 'VELMOR_ACCOUNT_ORIGIN',
  /** The web chat, with the legal texts. */
  web: 'VELMOR_WEB_ORIGIN',
  router: 'VELMOR_ROUTER_ORIGIN',
  routerSite: 'VELMOR_ROUTER_SITE_ORIGIN',
  hub: 'VELMOR_HUB_ORIGIN',
  mcpMarket: 'VELMOR_MCP_MARKET_ORIGIN',
  mcpApi: 'VELMOR_MCP_API_ORIGIN',
  brantle: 'VELMOR_BRANTLE_ORIGIN',
  update: 'VELMOR_UPDATE_ORIGIN',
} as const;

export type ServiceOrigins = Record<keyof typeof settings, string>;

/** Where all of them are unless a setting says otherwise: the local cloud of a development run. */
const DEFAULT_ORIGIN = 'http://127.0.0.1:18610';

export function serviceOrigins(env: NodeJS.ProcessEnv = process.env): ServiceOrigins {
  const common = originOf('VELMOR_CLOUD_ORIGIN', env) ?? DEFAULT_ORIGIN;
  const origins = Object.entries(settings).map(([service, setting]) => [service, originOf(setting, env) ?? common]);
  return Object.fromEntries(origins);
}

/** The address of the schema of the agent's configuration. */
export function configSchemaUrl(env: NodeJS.ProcessEnv = process.env): string {
  return env.VELMOR_SCHEMA_URL || `${serviceOrigins(env).web}/schema/zarn.schema.json`;
}

/** The hub's address as it was set. Its client refuses a path or a user name instead of dropping them. */
export function hubAddress(env: NodeJS.ProcessEnv = process.env): string {
  return env[settings.hub] || serviceOrigins(env).hub;
}

function originOf(setting: string, env: NodeJS.ProcessEnv): string | undefined {
  const value = env[setting];
  if (!value) return undefined;
  if (!/^https?:\/\//i.test(value) || !URL.canParse(value)) {
    throw new Error(`${setting} must be an address such as https://example.com, not "${value}"`);
  }
  return new URL(value).origin;
}
