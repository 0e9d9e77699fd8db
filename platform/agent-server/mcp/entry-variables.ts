import type { McpEntry } from '../configuration/configuration-contract.ts';
import { resolveReferences } from '../configuration/variable-references.ts';
import { childEnvironment, withoutSecrets } from '../environment/child-environment.ts';
import { agentFolders, type Variables } from '../environment/server-environment.ts';

const FOR_NOBODY = /^(HALDEN_|ZARN_|PLEXA_|VELMOR_PROVIDER_KEY_)/i;

/** Variables of the app's own servers. Only an entry of the global file is one of those, whatever its name. */
const RESERVED = [
  { names: /^VELMOR_BROWSER_/i, owners: ['velmor-browser'] },
  { names: /^BRANTLE_SSO_TOKEN$/i, owners: ['brantle-forge', 'pellum'] },
];

/** The host starts the same programs in the isolated home too, and a sign-in made there must be found here. */
const HOME_FOLDERS = /^XDG_\w+_HOME$/;

/** The variables of the server's environment that one MCP entry may use. */
export class EntryVariables {
  private readonly handedOut = new Set<string>();

  constructor(
    private readonly entry: McpEntry,
    private readonly variables: Variables,
    private readonly providerKeyNames: readonly string[],
  ) {}

  /** The environment of a local server: the harmless variables, its own reserved ones, and what the entry adds. */
  environment(added: Record<string, string> = {}): Record<string, string> {
    const environment = childEnvironment(this.variables, agentFolders(this.variables).home, this.providerKeyNames);
    for (const [name, value] of Object.entries(this.variables)) {
      if (value !== undefined && HOME_FOLDERS.test(name)) environment[name] = value;
      else if (value !== undefined && this.owns(name)) environment[name] = this.valueOf(name);
    }
    return { ...environment, ...this.resolveAll(added) };
  }

  /** @throws when the text names a variable that is not set or not meant for this entry */
  resolve(text: string): string {
    return resolveReferences(text, (name) => this.valueOf(name));
  }

  resolveAll(texts: Record<string, string> = {}): Record<string, string> {
    return Object.fromEntries(Object.entries(texts).map(([key, text]) => [key, this.resolve(text)]));
  }

  /** Notes a secret that the server gets on another way. */
  handOut(secret: string): string {
    this.handedOut.add(secret);
    return secret;
  }

  /** A server's complaint likes to repeat what it was given. */
  withoutSecrets(text: string): string {
    return withoutSecrets(text, this.handedOut);
  }

  private valueOf(name: string): string {
    const reserved = RESERVED.some(({ names }) => names.test(name));
    if (FOR_NOBODY.test(name) || this.providerKeyNames.includes(name) || (reserved && !this.owns(name))) {
      throw new Error(`The variable ${name} is not handed to this MCP server`);
    }
    const value = this.variables[name];
    if (typeof value !== 'string') throw new Error(`The variable ${name} is not set`);
    return this.handOut(value);
  }

  private owns(name: string): boolean {
    const { source, name: server } = this.entry;
    return (
      source === 'config.global' && RESERVED.some(({ names, owners }) => names.test(name) && owners.includes(server))
    );
  }
}
