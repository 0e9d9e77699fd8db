import { MCP_INPUT_PREFIX } from '@velmor/shared/mcp-variables';
import type { Variables } from './server-environment.ts';

/**
 * Everything that the host hands to this server alone: tokens, keys, the folders of the isolated home, the way to the user's
 * keyring, and how much this server logs.
 */
const OWN_VARIABLES =
  /^(HALDEN_|ZARN_|PLEXA_|BRANTLE_|VELMOR_|XDG_(CONFIG|DATA|CACHE|STATE)_HOME$|DBUS_SESSION_BUS_ADDRESS$|LOG_LEVEL$)/i;

/** Shorter values are settings such as "1", and blanking them would only garble a text. */
const MIN_SECRET_LENGTH = 8;

/**
 * The environment for programs that the agent starts: without the server's own secrets and without the provider keys
 * that the configuration names. Give shell commands the user's real home folder: git finds the user's name there.
 */
export function childEnvironment(
  variables: Variables,
  home: string,
  providerKeys: Iterable<string> = [],
): Record<string, string> {
  const secret = new Set(providerKeys);
  const kept: Record<string, string> = {};
  for (const [name, value] of Object.entries(variables)) {
    if (value !== undefined && !OWN_VARIABLES.test(name) && !secret.has(name)) kept[name] = value;
  }
  kept.HOME = home;
  return kept;
}

/** The values that must appear in no output, as far as their names give them away. */
export function secretValues(variables: Variables): string[] {
  return Object.entries(variables).flatMap(([name, value]) =>
    value && /(_TOKEN|_KEY|_SECRET|_PASSWORD)$|^VELMOR_(MCP_INPUT|PROVIDER_KEY)_/i.test(name) ? [value] : [],
  );
}

/**
 * The same for what the agent's tools return. What the user has typed for an MCP server, such as a host or a simple password,
 * also stands in their files and data, which the agent must read as they are. So it is a secret only beside the variable's
 * name.
 */
export function secretOutputs(variables: Variables): string[] {
  const entries = Object.entries(variables);
  const isTyped = ([name]: [string, unknown]) => name.startsWith(MCP_INPUT_PREFIX);
  return [
    ...secretValues(Object.fromEntries(entries.filter((entry) => !isTyped(entry)))),
    ...entries.filter(isTyped).map(([name, value]) => `${name}=${value}`),
  ];
}

/** For the text of a foreign error, which may repeat anything. */
export function withoutSecrets(text: string, secrets: Iterable<string>): string {
  return [...secrets]
    .filter((secret) => secret.length >= MIN_SECRET_LENGTH)
    .reduce((rest, secret) => rest.replaceAll(secret, '[secret]'), text);
}
