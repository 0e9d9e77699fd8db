import { join } from 'node:path';
import { isRecord } from '@velmor/shared/is-record';
import { stripJsonComments } from '@velmor/shared/strip-json-comments';
import type * as z from 'zod';
import { jsonOf } from '../json-text.ts';
import { ConfigurationInvalid } from './configuration-invalid.ts';
import {
  agentEntrySchema,
  type GlobalFile,
  globalFileSchema,
  mcpEntrySchema,
  type PermissionMap,
  type WorkspaceFile,
  workspaceFileSchema,
  workspacePermissionsSchema,
} from './configuration-schema.ts';
import { FileCache } from './file-cache.ts';

interface Fault {
  message: string;
  path: readonly PropertyKey[];
}

/** The host finds a key path with this pattern and splits it at dots; any other key would make it repair the wrong one. */
const PLAIN_KEY = /^[\w-]+$/;
const ENTRY_SCHEMAS = { agent: agentEntrySchema, mcp: mcpEntrySchema };

/** The global "zarn.jsonc" and those of the workspaces, checked. A missing file is an empty one. */
export class ConfigurationFiles {
  readonly globalPath: string;
  private readonly globals = new FileCache((text, path) => parseFile(globalFileSchema, text, path));
  private readonly workspaces = new FileCache((text, path) => parseFile(workspaceFileSchema, text, path));
  private readonly permissionsPath: string;
  private readonly permissions = new FileCache((text) => workspacePermissionsSchema.parse(JSON.parse(text)));

  constructor(configurationFolder: string) {
    this.permissionsPath = join(configurationFolder, 'workspace-permissions.json');
    this.globalPath = join(configurationFolder, 'zarn.jsonc');
  }

  /** @throws ConfigurationInvalid about one file only: the host takes every line of the report for the same file */
  read(workspace: string): { global: GlobalFile; local: WorkspaceFile } {
    return {
      global: readOrReport(this.globals, this.globalPath) ?? globalFileSchema.parse({}),
      local: readOrReport(this.workspaces, workspaceFilePath(workspace)) ?? workspaceFileSchema.parse({}),
    };
  }

  /** The rules of the mode that the user chose, kept by the host outside the workspace. Nothing for full access. */
  chosenPermission(workspace: string): PermissionMap | undefined {
    try {
      return this.permissions.read(this.permissionsPath)?.[workspace];
    } catch {
      // The mode is unknown until the host rewrites the damaged file, so the user is asked for everything.
      return { '*': 'ask' };
    }
  }

  forget(): void {
    this.permissions.clear();
    this.globals.clear();
    this.workspaces.clear();
  }
}

export function workspaceFilePath(workspace: string): string {
  return join(workspace, '.zarn', 'zarn.jsonc');
}

/** Nothing when the text is no JSON object. */
export function parseJsonObject(text: string): Record<string, unknown> | undefined {
  const value = jsonOf(stripJsonComments(text));
  return isRecord(value) ? value : undefined;
}

export function notJson(path: string, reason = 'expected one object; comments and trailing commas are allowed') {
  return new ConfigurationInvalid(`Config file at ${path} is not valid JSON: ${reason}`);
}

function readOrReport<File>(cache: FileCache<File>, path: string): File | undefined {
  try {
    return cache.read(path);
  } catch (error) {
    if (error instanceof ConfigurationInvalid || !(error instanceof Error)) throw error;
    throw notJson(path, error.message);
  }
}

function parseFile<Schema extends z.ZodType>(schema: Schema, text: string, path: string): z.output<Schema> {
  const document = parseJsonObject(text);
  if (!document) throw notJson(path);
  const parsed = schema.safeParse(document);
  const faults = [...(parsed.error?.issues ?? []), ...entryFaults(document)];
  if (parsed.success && faults.length === 0) return parsed.data;
  throw new ConfigurationInvalid([`Configuration is invalid at ${path}`, ...new Set(faults.map(faultLine))].join('\n'));
}

/** A bad entry whose name the host could not take apart is not reported: such a server fails, such an agent is absent. */
function entryFaults(document: Record<string, unknown>): Fault[] {
  return Object.entries(ENTRY_SCHEMAS).flatMap(([key, schema]) => {
    const entries = document[key];
    if (!isRecord(entries)) return [];
    return Object.entries(entries)
      .filter(([name]) => PLAIN_KEY.test(name))
      .flatMap(([name, entry]) =>
        (schema.safeParse(entry).error?.issues ?? []).map(({ message, path }) => ({
          message,
          path: [key, name, ...path],
        })),
      );
  });
}

/** The host's repair removes what the path at the end of the line names. */
function faultLine({ message, path }: Fault): string {
  const end = path.findIndex((key) => typeof key !== 'string' || !PLAIN_KEY.test(key));
  const keys = end < 0 ? path : path.slice(0, end);
  // An employee goes as a whole: without its list of rules it would be allowed everything.
  const named = (keys[0] === 'agents' ? keys.slice(0, 2) : keys).join('.');
  // These two must never stand alone as a path, so their line ends with a full stop.
  return named === 'mcp' || named === 'agent' ? `↳ Expected a map of entries in "${named}".` : `↳ ${message} ${named}`;
}
