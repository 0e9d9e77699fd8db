/*
 * Installs a team version, makes its packaged MCP servers and agents ready in a workspace, and
 * opens a session that is bound to exactly that version. A summons creates the session and stores
 * its binding after the required servers have been found connected. Before a later prompt, the
 * binding leads back to the same cached folder, which is verified and applied again. The bindings
 * of all workspaces share one JSON file under the cache root, and each change rewrites that file.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AgentTeamSessionBinding, TeamSummons } from '@velmor/shared/actions/agent-team';
import type { StoredMcpEntry } from '@velmor/shared/actions/mcp';
import type { AgentSession } from '@velmor/shared/agent-server/session';
import type { HubAgentFilter, HubAgentItem, OstrelResult } from '@velmor/shared/hub';
import type { Logger } from '../../core/base/host-logger.ts';
import { trimmedText } from '../../core/base/json-texts.ts';
import type { AgentMarketClient } from '../hub/hub-client.ts';
import { resourcePermissions, writeTeamAgentsConfig } from './agent-team-config.ts';
import { AgentTeamInstaller } from './agent-team-installer.ts';
import type { AgentTeamRuntime } from './agent-team-runtime.ts';
import { readManagedJson, writeManagedJson } from './managed-json.ts';
import { MissingRequiredMcpsError } from './missing-mcps-error.ts';
import { AGENT_DIR, checkPackageMcpConfig, RUNTIME, resolvePackageMcpCommand } from './package-mcp.ts';
import { decodePackageText, isLowerSha256, isSlug } from './package-rules.ts';
import { PACKAGE_FOLDER, TEAM_FILE, TeamCache, verifyTeam } from './team-cache.ts';
import { verifyCachedTeamPackage } from './team-package.ts';
import type { AgentTeamRecord } from './team-record.ts';

type Bindings = Record<string, AgentTeamSessionBinding>;

interface AgentTeamNeeds {
  /** A real path: the cache refuses every link up to the file system's root. */
  cacheRoot: string;
  configDirectory: string;
  /** The program that runs the scripts of packaged MCP servers. */
  scriptRuntime: string;
  market: AgentMarketClient;
  runtime: AgentTeamRuntime;
  log: Logger;
}

/** Starts sessions with the hub's agent teams, and keeps each session on the version that it began with. */
export class AgentTeamService {
  private readonly sessionsFile: string;
  /**
   * The installer gets this same object, because it keeps in memory which builds are running.
   */
  private readonly cache: TeamCache;
  private readonly installer: AgentTeamInstaller;

  constructor(private readonly needs: AgentTeamNeeds) {
    this.sessionsFile = join(needs.cacheRoot, 'session-bindings.json');
    this.cache = new TeamCache(needs.cacheRoot);
    this.installer = new AgentTeamInstaller(this.cache, needs.market, needs.log);
  }

  async list(filter?: HubAgentFilter): Promise<OstrelResult<HubAgentItem[]>> {
    const answer = await this.needs.market.listAgents(filter);
    // A missing list becomes an empty one, and an item without a mode counts as a single agent.
    // The other fields of the answer pass through.
    return { ...answer, data: (answer.data ?? []).map((item) => ({ ...item, agentMode: item.agentMode ?? 'single' })) };
  }

  /**
   * Summoning goes through here too, so a plain install and a summons leave the same team
   * configuration behind.
   */
  async install(slug: string, version?: string, source?: string | null): Promise<AgentTeamRecord> {
    const record = await this.installer.install(slug, version, source);
    writeTeamAgentsConfig(record, this.needs.configDirectory);
    return record;
  }

  async summon(
    summons: TeamSummons & { workspacePath: string },
  ): Promise<{ team: AgentTeamRecord; session: AgentSession }> {
    const { market, runtime } = this.needs;
    const { workspaceId, workspacePath, slug, source } = summons;
    // An empty version text is passed on as no version at all.
    const team = await this.install(slug, summons.version || undefined, source);
    const { version, fingerprint, runtimeAgentId, entryAgentId, members } = team;
    // The packaged servers come first, so that the status check below can already see them. A
    // failure up to and including that check leaves the team installed, but with no session and no
    // binding.
    await this.ensurePackageMcps(workspaceId, workspacePath, team);
    for (const agentId of [runtimeAgentId, ...members.map((member) => member.agentId)]) {
      await runtime.ensureAgent(workspaceId, workspacePath, agentId);
    }
    await this.assertRequiredMcps(workspaceId, workspacePath, team);

    // A name in the summons saves the question to the hub. With neither, the title falls back to
    // the slug, as in "Agent · writer", while the binding stays without a name, so that
    // prepareSession can ask again.
    const teamDisplayName = trimmedText(summons.displayName) || (await market.agentDisplayName(slug, source));
    const title = teamDisplayName ?? `Agent · ${slug}`;
    const rules = resourcePermissions(team, workspacePath);
    const session = await runtime.createSession(workspaceId, title, workspacePath, 'agent-team', rules);
    // Bound before the prompt is sent, so that the session has its version on record even if
    // sending fails.
    this.bindSession({
      workspaceId,
      sessionId: session.id,
      teamSlug: slug,
      teamDisplayName,
      source,
      teamVersion: version,
      fingerprint,
      runtimeAgentId,
      entryAgentId,
      createdAt: new Date().toISOString(),
    });
    const prompt = trimmedText(summons.prompt);
    if (prompt)
      await runtime.sendPrompt(workspaceId, session.id, prompt, { directory: workspacePath, agent: runtimeAgentId });
    return { team, session };
  }

  /** Before each prompt: verifies the session's team and applies it again. Works without the hub. */
  async prepareSession(workspaceId: string, sessionId: string, workspacePath: string) {
    const binding = this.sessionBinding(workspaceId, sessionId);
    // No binding means that there is no team to apply, so nothing is verified or written.
    if (!binding) return null;
    const team = this.boundTeam(binding);
    // The lookup before this compares ids and paths alone. The files must match their digests
    // before the configuration is written from them.
    await verifyTeam(team);
    writeTeamAgentsConfig(team, this.needs.configDirectory);
    // The entries are resolved anew each time, because the script runtime may have another path
    // than at the last prompt.
    await this.ensurePackageMcps(workspaceId, workspacePath, team);
    await this.needs.runtime.ensureAgent(workspaceId, workspacePath, team.runtimeAgentId);
    await this.assertRequiredMcps(workspaceId, workspacePath, team);
    return binding.teamDisplayName ? binding : this.withDisplayName(binding, team);
  }

  /**
   * The copy stays on the same team version, with its own id and creation time. A session without
   * a binding leaves its copy without one.
   */
  copySessionBinding(workspaceId: string, sessionId: string, copyId: string): void {
    const binding = this.sessionBinding(workspaceId, sessionId);
    if (binding) this.bindSession({ ...binding, sessionId: copyId, createdAt: new Date().toISOString() });
  }

  private async ensurePackageMcps(workspaceId: string, workspacePath: string, team: AgentTeamRecord): Promise<void> {
    if (team.packageFormat !== 'zip' || !team.packageManifest) return;
    const folder = join(team.cacheDirectory, PACKAGE_FOLDER);
    // A dependency without a path is skipped. For the others, the entry is read by slug from the
    // package's "mcps" folder.
    for (const { slug, path } of verifyCachedTeamPackage(folder, team.packageManifest, team.slug).dependencies) {
      if (!path) continue;
      const entry = resolvePackageMcpCommand(carriedMcp(folder, slug), folder, workspacePath, this.needs.scriptRuntime);
      // Lists what any installed version of this team may have left in the workspace under this
      // name, so that such an entry can give way to the new one.
      const replaceable = this.ownEntries(team, slug, workspacePath);
      await this.needs.runtime.ensureMcp(workspaceId, workspacePath, slug, entry, replaceable);
    }
  }

  /**
   * An entry that names its package's folder differs from version to version, and a workspace has one entry per name.
   * Only these entries are certain to be the team's own and not the user's. They keep "{node}", because the program
   * that runs the scripts has another path after an update.
   */
  private ownEntries(team: AgentTeamRecord, name: string, workspacePath: string): StoredMcpEntry[] {
    // Goes over all installed versions, the one in use included. If two versions carry a server
    // "notes" that runs a script below "{agentDir}", the result has two entries, one for each
    // folder.
    return this.cache.versionFolders(team.slug).flatMap((versionFolder) => {
      const folder = join(versionFolder, PACKAGE_FOLDER);
      try {
        const carried = carriedMcp(folder, name);
        if (!JSON.stringify(carried).includes(AGENT_DIR)) return [];
        // RUNTIME stands in for itself here, so "{node}" survives while the folder placeholders
        // are filled. A script that is gone makes this throw, and the version then adds nothing.
        return [resolvePackageMcpCommand(carried, folder, workspacePath, RUNTIME)];
      } catch {
        // This version does not contain such a server, or its copy is damaged.
        return [];
      }
    });
  }

  /**
   * Matches by slug alone; the version of a required server serves the error message. A server
   * that is known but in a state other than "connected" counts as missing.
   */
  private async assertRequiredMcps(workspaceId: string, workspacePath: string, team: AgentTeamRecord): Promise<void> {
    if (team.requiredMcps.length === 0) return;
    const states = await this.needs.runtime.mcpStatus(workspaceId, workspacePath);
    const connected = states.filter(({ status }) => status === 'connected').map(({ name }) => name);
    const missing = team.requiredMcps.filter(({ slug }) => !connected.includes(slug));
    if (missing.length > 0) throw new MissingRequiredMcpsError(missing);
  }

  /**
   * Finds the record of the version that a session began with. Slug and fingerprint become folder
   * names, so their form is checked before the path is built. The record must name the very folder
   * that it was found in and agree with the binding on both agent ids and the version. A missing
   * record fails the same comparison, since its folder is undefined.
   */
  private boundTeam(binding: AgentTeamSessionBinding): AgentTeamRecord {
    if (!isSlug(binding.teamSlug) || !isLowerSha256(binding.fingerprint)) throw new Error('会话 Agent版本记录无效');
    const folder = this.cache.versionFolder(binding.teamSlug, binding.fingerprint);
    const team = readManagedJson<AgentTeamRecord>(join(folder, TEAM_FILE));
    const isBound =
      team?.cacheDirectory === folder &&
      team.runtimeAgentId === binding.runtimeAgentId &&
      team.entryAgentId === binding.entryAgentId &&
      team.version === binding.teamVersion;
    if (!isBound) throw new Error('会话选用的 Agent 版本缓存已缺失，请重新召唤');
    return team;
  }

  /** For a session that was summoned while the hub gave no name. */
  private async withDisplayName(binding: AgentTeamSessionBinding, team: AgentTeamRecord) {
    // Undefined means that the binding holds no source, so the team's own is used. Null is a value
    // in its own right and is passed on.
    const source = binding.source === undefined ? team.packageSource : binding.source;
    const teamDisplayName = await this.needs.market.agentDisplayName(binding.teamSlug, source);
    if (!teamDisplayName) return binding;
    // The binding may have changed while the hub was answering, so it is read again. If it is
    // gone, has another fingerprint or got a name meanwhile, the stored state wins and nothing is
    // written.
    const current = this.sessionBinding(binding.workspaceId, binding.sessionId);
    if (current?.fingerprint !== binding.fingerprint || current.teamDisplayName) return current;
    const named = { ...current, teamDisplayName };
    this.bindSession(named);
    return named;
  }

  /** Reads and writes in one synchronous step, so that no other binding gets lost. */
  private bindSession(binding: AgentTeamSessionBinding): void {
    // A missing file gives null, which spreads to nothing, so the first binding creates the file.
    // Workspace "w1" and session "s1" share the key "w1:s1", and a second binding under it
    // replaces the first.
    const bindings = readManagedJson<Bindings>(this.sessionsFile);
    writeManagedJson(this.sessionsFile, { ...bindings, [`${binding.workspaceId}:${binding.sessionId}`]: binding });
  }

  private sessionBinding(workspaceId: string, sessionId: string): AgentTeamSessionBinding | null {
    return readManagedJson<Bindings>(this.sessionsFile)?.[`${workspaceId}:${sessionId}`] ?? null;
  }
}

/**
 * Throws for a missing file, for content that is not plain text and for a configuration without
 * exactly this server. The search through older versions relies on that to pass over those that
 * lack it.
 */
function carriedMcp(packageFolder: string, name: string): StoredMcpEntry {
  const path = `mcps/${name}.json`;
  return checkPackageMcpConfig(decodePackageText(readFileSync(join(packageFolder, path)), path), name);
}
