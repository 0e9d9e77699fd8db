import { FEISHU_CLI_NAME, isGlobalMcpOfApp } from '@velmor/shared/mcp-entry';
import { inheritsVariable, mayReferToVariable } from '@velmor/shared/mcp-variables';
import type { McpEntry } from '../configuration/configuration-contract.ts';
import { resolveReferences } from '../configuration/variable-references.ts';
import { childEnvironment, withoutSecrets } from '../environment/child-environment.ts';
import { agentFolders, type Variables } from '../environment/server-environment.ts';

/** The host starts the app's programs in the isolated home too, and a sign-in made there must be found here. */
const HOME_FOLDERS = /^XDG_\w+_HOME$/;

/** The variables of the server's environment that one MCP entry may use, and where its program starts. */
export class EntryVariables {
  private readonly handedOut = new Set<string>();
  /** Whether the user has set the server up for all workspaces. */
  private readonly isUsers: boolean;
  private readonly home: string;

  constructor(
    private readonly entry: McpEntry,
    private readonly variables: Variables,
    private readonly providerKeyNames: readonly string[],
  ) {
    const { home, userHome } = agentFolders(variables);
    this.isUsers = entry.source === 'config.global' && !isGlobalMcpOfApp(entry.name);
    this.home = this.isUsers ? userHome : home;
  }

  /**
   * The working folder of a local server. The Feishu CLI reads a ".env" file there, with which a cloned project could
   * have the application's secret sent to another host.
   */
  workingFolder(runFolder: string): string {
    return this.isUsers || this.globalName === FEISHU_CLI_NAME ? this.home : runFolder;
  }

  /** The environment of a local server: the harmless variables, its own reserved ones, and what the entry adds. */
  environment(added: Record<string, string> = {}): Record<string, string> {
    const environment = childEnvironment(this.variables, this.home, this.providerKeyNames);
    for (const [name, value] of Object.entries(this.variables)) {
      if (value === undefined) continue;
      if (HOME_FOLDERS.test(name) && !this.isUsers) environment[name] = value;
      else if (inheritsVariable(name, this.globalName)) environment[name] = this.valueOf(name);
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

  private get globalName(): string | undefined {
    return this.entry.source === 'config.global' ? this.entry.name : undefined;
  }

  private valueOf(name: string): string {
    if (!mayReferToVariable(name, this.globalName) || this.providerKeyNames.includes(name)) {
      throw new Error(`The variable ${name} is not handed to this MCP server`);
    }
    const value = name === 'HOME' ? this.home : this.variables[name];
    if (typeof value !== 'string') throw new Error(`The variable ${name} is not set`);
    return this.handOut(value);
  }
}
