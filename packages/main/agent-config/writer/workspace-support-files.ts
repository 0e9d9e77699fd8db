import { chmodSync, existsSync, lstatSync, readdirSync, readFileSync, renameSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { splitAtManagedBlock } from '@velmor/shared/managed-block';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { UnsuitableFile } from '../../core/local-files/regular-file.ts';
import { replaceFile } from '../../core/storage/atomic-write.ts';
import { AGENT_FOLDER, agentPath, isTaken } from '../files/agent-folder.ts';
import { keepCopy, readIfPresent, writeIfChanged } from '../files/config-file.ts';
import { createMetadata, stampInjectVersion } from '../files/workspace-metadata.ts';
import { VELMOR_AGENT_TEMPLATE } from './agent-template.ts';
import { VELMOR_APP_INSTRUCTIONS } from './app-instructions.ts';
import { APP_INSTRUCTIONS_NAME } from './workspace-config-merge.ts';

const NEUTRAL_CONFIG = '{}\n';
const READ_ONLY = 0o444;
/** What earlier versions kept at the root of a workspace. */
const LEGACY_ROOT_FILES = ['zarn.jsonc', 'zarn.json', 'velmor.jsonc', 'velmor.json', 'velmor-agent.md'];

/**
 * The files around a workspace's configuration. Each step fails by itself and only logs it: none of them may keep the
 * configuration, and with it the user's permission mode, from being written.
 */
export class WorkspaceSupportFiles {
  constructor(
    private readonly workspace: string,
    private readonly log: Logger,
  ) {}

  /** The default agent and the metadata. */
  ensureWorkspaceFiles(): void {
    const { workspace: path } = this;
    const failure = 'ensureWorkspaceFiles failed';
    this.attempt(failure, () => this.ensureDefaultAgent());
    this.attempt(failure, () => createMetadata({ path, name: basename(path) || 'Workspace', preset: 'default' }));
  }

  /** Gives the names of our instruction files that are there afterwards. */
  ensureInstructionFiles(): string[] {
    const done = this.attempt(`Failed to ensure ${APP_INSTRUCTIONS_NAME}`, () => {
      if (!writeIfChanged(this.path(APP_INSTRUCTIONS_NAME), VELMOR_APP_INSTRUCTIONS)) return;
      this.log.info(`[ConfigInjector] Updated ${APP_INSTRUCTIONS_NAME}`);
    });
    return done ? [APP_INSTRUCTIONS_NAME] : [];
  }

  /** An empty, read-only "zarn.json" prevents a second configuration beside ours. */
  neutralizePlainConfig(): void {
    this.attempt(`Failed to neutralize ${join(this.workspace, AGENT_FOLDER, 'zarn.json')}`, () => {
      const file = this.path('zarn.json');
      const text = readOrSetAside(file);
      if (text === NEUTRAL_CONFIG && (statSync(file).mode & 0o777) === READ_ONLY) return;
      // The user may have written it for the agent program on its own.
      if (text && text.trim() !== NEUTRAL_CONFIG.trim()) keepCopy(file, freeName(`${file}.legacy-backup`, '-'));
      // Windows replaces no read-only file.
      if (text !== undefined) chmodSync(file, 0o644);
      replaceFile(file, NEUTRAL_CONFIG);
      chmodSync(file, READ_ONLY);
    });
  }

  copyAgentsFrom(folder: string): void {
    if (!existsSync(folder)) return;
    for (const name of readdirSync(folder).filter((file) => file.endsWith('.md'))) {
      this.attempt(`Failed to copy agent ${name}`, () =>
        writeIfChanged(this.path('agents', name), readFileSync(join(folder, name))),
      );
    }
  }

  /**
   * Sets aside the folders without any file. Others may be collections of skills or hold what several skills use, and git
   * would report the files of a renamed folder as deleted. A submodule may be empty.
   */
  pruneEmptySkillDirs(): void {
    this.attempt('Failed to set aside empty skill folders', () => {
      const skills = this.path('skills');
      if (!existsSync(skills) || existsSync(join(this.workspace, '.gitmodules'))) return;
      for (const entry of readdirSync(skills, { withFileTypes: true })) {
        if (!entry.isDirectory() || entry.name.startsWith('.') || holdsFile(join(skills, entry.name))) continue;
        renameSync(join(skills, entry.name), freeName(join(skills, `.disabled_${entry.name}`), '_'));
      }
    });
  }

  /** They are moved and not deleted: a file of such a name may just as well belong to the user's project. */
  retireLegacyRootFiles(): void {
    for (const name of LEGACY_ROOT_FILES) {
      const file = join(this.workspace, name);
      this.attempt(`Failed to move legacy file ${file}`, () => {
        if (!lstatSync(file, { throwIfNoEntry: false })?.isFile()) return;
        // Not ".legacy-backup": that name is reserved for the copy of a legacy configuration.
        const backup = freeName(join(this.path(), `${name}.root-backup`), '-');
        renameSync(file, backup);
        this.log.info(`[ConfigInjector] Moved legacy workspace file ${file} to ${backup}`);
      });
    }
  }

  stamp(injectVersion: number): void {
    this.attempt(`stampInjectVersion failed for ${this.workspace}`, () =>
      stampInjectVersion(this.workspace, injectVersion),
    );
  }

  /** Renews our block of "velmor.md" and keeps what the user wrote around it. */
  private ensureDefaultAgent(): void {
    const file = this.path('agents', 'velmor.md');
    const text = readOrSetAside(file);
    const found = text === undefined ? null : splitAtManagedBlock(text);
    if (!found) {
      // A file without markers is one of an earlier version, or all the user's own work.
      if (text) replaceFile(freeName(`${file}.legacy-backup`, '-'), text);
      writeIfChanged(file, VELMOR_AGENT_TEMPLATE);
      if (text) this.log.info('[ConfigInjector] Migrated velmor.md to APP_MANAGED block (full overwrite from legacy)');
      return;
    }
    // If the markers are in the wrong order, our part of the file cannot be identified.
    if (!found.block) return;
    const renewed = [found.before, splitAtManagedBlock(VELMOR_AGENT_TEMPLATE)?.block, found.after].join('');
    if (writeIfChanged(file, renewed)) this.log.info('[ConfigInjector] Replaced APP_MANAGED block in velmor.md');
  }

  private path(...segments: string[]): string {
    return agentPath(this.workspace, ...segments);
  }

  private attempt(failure: string, step: () => unknown): boolean {
    try {
      step();
      return true;
    } catch (error) {
      this.log.warn(`[ConfigInjector] ${failure}: ${messageOf(error)}`);
      return false;
    }
  }
}

/** A pipe or a huge file makes room for ours: the agent could not read it either. */
function readOrSetAside(file: string): string | undefined {
  try {
    return readIfPresent(file)?.toString();
  } catch (error) {
    if (!(error instanceof UnsuitableFile)) throw error;
    renameSync(file, freeName(`${file}.legacy-backup`, '-'));
    return undefined;
  }
}

function holdsFile(folder: string): boolean {
  const entries = readdirSync(folder, { withFileTypes: true });
  return entries.some((entry) => !entry.isDirectory()) || entries.some(({ name }) => holdsFile(join(folder, name)));
}

function freeName(path: string, separator: string): string {
  return isTaken(path) ? `${path}${separator}${Date.now()}` : path;
}
