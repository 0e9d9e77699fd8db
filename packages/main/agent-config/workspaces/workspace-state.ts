import { createHash } from 'node:crypto';
import { copyFileSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type {
  ListedWorkspace,
  PermissionMode,
  PinnedSession,
  WorkspaceListResult,
  WorkspacePreset,
  WorkspaceRecord,
} from '@velmor/shared/actions/workspace';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { JsonDocument } from '../../core/storage/json-document.ts';
import { agentFile } from '../files/agent-folder.ts';
import { createMetadata, METADATA_NAME, resetToDefaultPreset } from '../files/workspace-metadata.ts';
import { isPermissionMode } from './permission-mode.ts';
import { workspacesToRecover } from './plan-recovery.ts';

/** The file also keeps what an earlier or later version wrote beside these. */
interface WorkspaceStateFile {
  version: 1;
  selectedWorkspaceId: string;
  watchedWorkspaceId: string | null;
  workspaces: WorkspaceRecord[];
  hasCreatedWorkspace?: boolean;
  scienceProvisioned?: unknown;
}

export type PresetState = Pick<WorkspaceRecord, 'presetVersion' | 'presetResourceHash' | 'presetLastPromptedVersion'>;

interface ListListener {
  onAdded(record: WorkspaceRecord): void;
  onRemoved(id: string): void;
}

/** The name of the default workspace, which the program creates itself, and of its folder. */
export const DEFAULT_WORKSPACE = 'defaultTask';

const LIST_NAME = 'velmor-workspaces.json';
const MAX_PINS = 5;

/** The user's workspaces: which there are, which one the pages show, which one the agent watches, what is pinned. */
export class WorkspaceState {
  private readonly document: JsonDocument<WorkspaceStateFile>;
  private state: WorkspaceStateFile;
  private readonly newIds = new Set<string>();
  private readonly listeners: ListListener[] = [];
  /** The stored list was damaged as a whole, and nobody has been told. */
  private isListLost = false;

  constructor(
    private readonly listFile: string,
    private readonly log: Logger,
  ) {
    this.document = new JsonDocument(listFile, { accept: stateOrNull, log });
    const stored = this.document.read();
    this.isListLost = stored === null && existsSync(listFile);
    this.state = { ...emptyList(), ...stored };
    this.applyPendingPlanRecovery();
  }

  /** Two spellings of one folder give one id. The agent server follows the same rule. */
  static generateId(folder: string): string {
    return `ws_${createHash('sha256').update(resolve(folder)).digest('hex').slice(0, 12)}`;
  }

  addListListener(listener: ListListener): void {
    this.listeners.push(listener);
  }

  /**
   * Reads the list again, since other programs may write it, and puts it in order. A record stays until the user removes
   * the workspace: its folder may be on a drive that is away for a moment. A file that has been damaged since the last
   * reading is replaced by what it held then.
   */
  bootstrap(): WorkspaceListResult {
    const stored = this.document.read();
    if (stored) this.state = { ...emptyList(), ...stored };
    this.repair();
    return this.saved();
  }

  /** The copy of a stored list that could not be read when the program started. Gives it once. */
  takeLostList(): string | null {
    const copy = this.isListLost ? this.document.keptCopy : null;
    if (copy) this.isListLost = false;
    return copy;
  }

  hasCreatedWorkspace(): boolean {
    return this.state.hasCreatedWorkspace === true;
  }

  markHasCreatedWorkspace(): void {
    if (this.hasCreatedWorkspace()) return;
    this.state.hasCreatedWorkspace = true;
    this.save();
  }

  /** A folder that is in the list already is only selected: it keeps its name, preset and mode. */
  createWorkspace(
    folder: string,
    name: string,
    preset = 'default',
    permissionMode: PermissionMode = 'allow',
  ): WorkspaceListResult & { workspace: ListedWorkspace } {
    const id = WorkspaceState.generateId(folder);
    const isNew = !this.find(id);
    if (isNew) {
      const path = resolve(folder);
      const record = { id, name, path, preset: normalizePreset(preset), workspaceType: 'local', permissionMode };
      this.makeFolder(record);
      this.state.workspaces.push(record);
      this.newIds.add(id);
      this.state.hasCreatedWorkspace = true;
    }
    this.state.selectedWorkspaceId = id;
    this.save();
    const workspace = this.listed(this.require(id));
    if (isNew) for (const listener of this.listeners) listener.onAdded(workspace);
    return { ...this.toResult(), workspace };
  }

  /** Makes the folder of a workspace anew. */
  makeFolder(record: WorkspaceRecord): void {
    mkdirSync(record.path, { recursive: true });
    this.writeMetadata(record);
  }

  /** Gives a workspace that has lost its record a new one. Unlike `createWorkspace`, this is no choice of the user. */
  takeUp(folder: string, name: string, permissionMode: PermissionMode): void {
    const id = WorkspaceState.generateId(folder);
    if (this.find(id)) return;
    const path = resolve(folder);
    this.state.workspaces.push({ id, name, path, preset: 'default', workspaceType: 'local', permissionMode });
    this.save();
  }

  setSelected(id: string): WorkspaceListResult {
    this.state.selectedWorkspaceId = this.require(id).id;
    return this.saved();
  }

  setRuntimeActive(id: string | null): WorkspaceListResult {
    this.state.watchedWorkspaceId = id === null ? null : this.require(id).id;
    return this.saved();
  }

  updateDisplayName(id: string, name: string | null): WorkspaceListResult {
    const record = this.require(id);
    if (hasPreset(record)) throw new Error(`Preset workspace cannot be renamed: ${record.preset}`);
    record.displayName = name?.trim() || null;
    return this.saved();
  }

  updatePermissionMode(id: string, mode: PermissionMode): WorkspaceListResult {
    this.require(id).permissionMode = mode;
    return this.saved();
  }

  /** Missing fields are not changed. */
  updatePresetState(id: string, preset: PresetState): WorkspaceListResult {
    const given = Object.entries(preset).filter(([, value]) => value !== undefined);
    Object.assign(this.require(id), Object.fromEntries(given));
    return this.saved();
  }

  /** A session that is pinned already keeps its place and gets the new title and time. */
  pinSession(id: string, session: Omit<PinnedSession, 'pinnedAt'>): WorkspaceListResult {
    const record = this.require(id);
    const { sessionId, title, timeUpdated } = session;
    const pins = record.pinnedSessions ?? [];
    const pinned = pins.find((pin) => pin.sessionId === sessionId);
    if (pinned) {
      Object.assign(pinned, { title, timeUpdated });
    } else {
      if (pins.length >= MAX_PINS) throw new Error(`Pin limit reached (${MAX_PINS}); cannot pin more sessions`);
      record.pinnedSessions = [...pins, { sessionId, title, timeUpdated, pinnedAt: Date.now() }];
    }
    return this.saved();
  }

  unpinSession(id: string, sessionId: string): WorkspaceListResult {
    this.require(id);
    this.removePinnedSession(id, sessionId);
    return this.toResult();
  }

  /** As `unpinSession`, for sessions that are gone: an unknown workspace is no failure. */
  removePinnedSession(id: string, sessionId: string): void {
    const record = this.find(id);
    // Most sessions that are deleted were never pinned, and there may be thousands.
    if (!record?.pinnedSessions?.some((pin) => pin.sessionId === sessionId)) return;
    const others = record.pinnedSessions.filter((pin) => pin.sessionId !== sessionId);
    if (others.length > 0) record.pinnedSessions = others;
    else delete record.pinnedSessions;
    this.save();
  }

  /** Follows a pinned session's new title or time. */
  patchPinnedSnapshot(id: string, sessionId: string, patch: { title?: string; timeUpdated?: number }): void {
    const pin = this.find(id)?.pinnedSessions?.find((candidate) => candidate.sessionId === sessionId);
    if (!pin) return;
    pin.title = patch.title ?? pin.title;
    pin.timeUpdated = patch.timeUpdated ?? pin.timeUpdated;
    this.save();
  }

  getPinnedSessions(id: string): PinnedSession[] {
    return structuredClone(this.find(id)?.pinnedSessions ?? []);
  }

  /** Takes a workspace off the list. Its folder stays untouched. */
  forget(id: string): WorkspaceListResult {
    const record = this.find(id);
    if (record && hasPreset(record)) throw new Error(`Preset workspace cannot be removed: ${record.preset}`);
    this.state.workspaces = this.state.workspaces.filter((other) => other.id !== id);
    this.repairSelection();
    this.save();
    for (const listener of this.listeners) listener.onRemoved(id);
    return this.toResult();
  }

  /** The stored records. Unlike `bootstrap`, this repairs and saves nothing. */
  listWorkspaces(): ListedWorkspace[] {
    return this.state.workspaces.map((record) => this.listed(record));
  }

  getWorkspace(id: string): ListedWorkspace | undefined {
    const record = this.find(id);
    return record && this.listed(record);
  }

  getWorkspaceByPath(folder: string): ListedWorkspace | undefined {
    const wanted = resolve(folder);
    const record = this.state.workspaces.find(({ path }) => path && resolve(path) === wanted);
    return record && this.listed(record);
  }

  /** The workspace at this folder, else any other that bears the default workspace's name. */
  getDefaultLocalWorkspace(folder: string): ListedWorkspace | undefined {
    const candidates = this.state.workspaces.filter(
      (record) => record.workspaceType === 'local' && record.name === DEFAULT_WORKSPACE && record.path,
    );
    const record = candidates.find(({ path }) => resolve(path) === resolve(folder)) ?? candidates[0];
    return record && this.listed(record);
  }

  /** Takes the change back if it cannot be written. Otherwise the next one would store what the user was told has failed. */
  private save(): void {
    try {
      this.document.write(this.state);
    } catch (error) {
      const stored = this.document.read();
      if (stored) this.state = { ...emptyList(), ...stored };
      throw error;
    }
  }

  private saved(): WorkspaceListResult {
    this.save();
    return this.toResult();
  }

  private toResult(): WorkspaceListResult {
    return {
      workspaces: this.state.workspaces.map((record) => this.listed(record)),
      selectedId: this.state.selectedWorkspaceId,
      watchedId: this.state.watchedWorkspaceId,
    };
  }

  private listed(record: WorkspaceRecord): ListedWorkspace {
    return { ...structuredClone(record), ...(this.newIds.has(record.id) && { isNew: true }) };
  }

  private find(id: string): WorkspaceRecord | undefined {
    return this.state.workspaces.find((record) => record.id === id);
  }

  private require(id: string): WorkspaceRecord {
    const record = this.find(id);
    if (!record) throw new Error(`Workspace not found: ${id}`);
    return record;
  }

  private repair(): void {
    for (const record of this.state.workspaces) {
      if (hasPreset(record)) this.convertToDefault(record);
    }
    delete this.state.scienceProvisioned;
    this.repairSelection();
  }

  /** If the selected or watched workspace no longer exists, the first one in the list replaces it. */
  private repairSelection(): void {
    const { state } = this;
    if (state.selectedWorkspaceId && !this.find(state.selectedWorkspaceId)) {
      state.selectedWorkspaceId = state.workspaces[0]?.id ?? '';
    }
    if (state.watchedWorkspaceId && !this.find(state.watchedWorkspaceId)) {
      state.watchedWorkspaceId = state.selectedWorkspaceId || null;
    }
  }

  private convertToDefault(record: WorkspaceRecord): void {
    const { preset, name } = record;
    record.preset = 'default';
    delete record.presetVersion;
    delete record.presetResourceHash;
    delete record.presetLastPromptedVersion;
    this.normalizeWorkspaceMetadata(record);
    this.log.info(`[WorkspaceState] Converted ${preset} workspace "${name}" to default`);
  }

  private normalizeWorkspaceMetadata({ workspaceType, path }: WorkspaceRecord): void {
    if (workspaceType !== 'local' || !path) return;
    try {
      resetToDefaultPreset(path);
    } catch (error) {
      this.log.warn(`[WorkspaceState] Failed to normalize metadata for ${path}:`, error);
    }
  }

  private writeMetadata(record: WorkspaceRecord): void {
    if (!agentFile(record.path, METADATA_NAME)) {
      this.log.warn(`[WorkspaceState] No metadata written, the agent folder is a symbolic link: ${record.path}`);
      return;
    }
    const file = createMetadata(record);
    if (file) this.log.info(`[WorkspaceState] Created workspace metadata: ${file}`);
  }

  /** Takes in the workspaces that a recovery tool has put beside the list. What cannot be taken waits for the next start. */
  private applyPendingPlanRecovery(): void {
    const requestFile = `${this.listFile}.pending-plan-recovery.json`;
    if (!existsSync(requestFile)) return;
    const before = this.state;
    try {
      const added = workspacesToRecover(JSON.parse(readFileSync(requestFile, 'utf8')), before.workspaces);
      if (added.length > 0) {
        if (existsSync(this.listFile)) {
          copyFileSync(this.listFile, `${this.listFile}.before-plan-import-${Date.now()}.bak`);
        }
        this.state = { ...before, workspaces: [...before.workspaces, ...added], hasCreatedWorkspace: true };
        this.save();
      }
      rmSync(requestFile);
      this.log.info(`[WorkspaceState] Imported ${added.length} recovered plan workspace(s)`);
    } catch (error) {
      this.state = before;
      this.log.warn('[WorkspaceState] Plan recovery deferred; request retained:', error);
    }
  }
}

/** Opens the list in the user-data folder. Earlier versions kept it in the home folder, from where it moves once. */
export function openWorkspaceState(userDataFolder: string, homeFolder: string, log: Logger): WorkspaceState {
  const folder = join(userDataFolder, 'config');
  const file = join(folder, LIST_NAME);
  const earlierFile = join(homeFolder, LIST_NAME);
  if (existsSync(file) || !existsSync(earlierFile)) return new WorkspaceState(file, log);
  try {
    mkdirSync(folder, { recursive: true });
    renameSync(earlierFile, file);
    log.info(`[getWorkspaceState] Migrated state from ${earlierFile} to ${file}`);
    return new WorkspaceState(file, log);
  } catch (error) {
    log.warn(`[getWorkspaceState] Migration failed (${messageOf(error)}), falling back to old path`);
    return new WorkspaceState(earlierFile, log);
  }
}

export function normalizePreset(preset: unknown): WorkspacePreset {
  return preset === 'science' || preset === 'design' ? preset : 'default';
}

export function hasPreset(record: WorkspaceRecord): boolean {
  return normalizePreset(record.preset) !== 'default';
}

function emptyList(): WorkspaceStateFile {
  return { version: 1, selectedWorkspaceId: '', watchedWorkspaceId: null, workspaces: [] };
}

/** Damaged records are left out, and damaged fields replaced: one of them must not keep the whole program from work. */
function stateOrNull(value: unknown, leaveOut: (part: string) => void): WorkspaceStateFile | null {
  const { workspaces, selectedWorkspaceId, watchedWorkspaceId, ...others } = fieldsOf(value);
  if (!Array.isArray(workspaces)) return null;
  return {
    ...(others as Pick<WorkspaceStateFile, 'version'>),
    selectedWorkspaceId: typeof selectedWorkspaceId === 'string' ? selectedWorkspaceId : '',
    watchedWorkspaceId: typeof watchedWorkspaceId === 'string' ? watchedWorkspaceId : null,
    workspaces: workspaces.flatMap((entry) => recordOrNothing(fieldsOf(entry), leaveOut)),
  };
}

function recordOrNothing(entry: Record<string, unknown>, leaveOut: (part: string) => void): WorkspaceRecord | [] {
  const { id, name, path = '', permissionMode = 'allow' } = entry;
  if (!id || [id, name, path].some((text) => typeof text !== 'string')) {
    leaveOut('a workspace without id, name or folder');
    return [];
  }
  const fields = Object.entries({ ...entry, path, permissionMode });
  const repaired = fields.map(([field, value]) => {
    const accept = FIELDS.get(field);
    const accepted = accept ? accept(value) : value;
    if (!isDeepStrictEqual(accepted, value)) leaveOut(`the field "${field}" of the workspace "${name}"`);
    return [field, accepted];
  });
  return Object.fromEntries(repaired);
}

/** What each field of a record becomes when it has a wrong type. No damage may give the agent full access. */
const FIELDS = new Map<string, (value: unknown) => unknown>([
  ['preset', (value) => (typeof value === 'string' ? value : 'default')],
  ['workspaceType', (value) => (typeof value === 'string' ? value : 'local')],
  ['permissionMode', (value) => (isPermissionMode(value) ? value : 'smart')],
  ['displayName', (value) => (typeof value === 'string' ? value : null)],
  ['pinnedSessions', (value) => [value].flat().filter(isPin)],
]);

function isPin(value: unknown): boolean {
  const { sessionId, title, timeUpdated } = fieldsOf(value);
  return typeof sessionId === 'string' && typeof title === 'string' && typeof timeUpdated === 'number';
}
