import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { McpInputField, StoredMcpEntry } from '@velmor/shared/actions/mcp';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import {
  envReferencesIn,
  isMcpInput,
  MCP_INPUT_PREFIX,
  mcpServerOf,
  replaceEnvReferences,
} from '@velmor/shared/mcp-variables';
import { CONFIG_NAME } from '../../agent-config/files/config-file.ts';
import { textsOf } from '../../core/base/json-texts.ts';
import { readMcpEntry } from './agent-config-file.ts';
import { isFilledLine, isSingleLine } from './entry-values.ts';
import type { SecureObjects } from './feishu-credentials.ts';

type TextMap = Record<string, string>;

/** What is stored for one entry. Both maps are keyed by managed names. */
interface McpInputEntry {
  /** The folder whose configuration holds the entry. */
  sourceDir: string;
  name: string;
  /** The variable that the entry referred to before it was managed. */
  labels: TextMap;
  values: TextMap;
  target: string;
}

type McpInputsRecord = Record<string, McpInputEntry>;

interface PreparedMcpInputs {
  /** The entry with its references turned into managed names. */
  config: StoredMcpEntry;
  commit(): void;
  rollback(): void;
}

const MAX_FIELDS = 32;
const MAPS_WITH_REFERENCES = ['environment', 'headers', 'oauth'];
const RESERVED_NAMES = new Set([
  ...['HOME', 'USERPROFILE', 'PATH', 'TMPDIR', 'TMP', 'TEMP', 'SHELL'],
  ...['USER', 'USERNAME', 'SYSTEMROOT', 'APPDATA', 'LOCALAPPDATA'],
]);

/**
 * The values that the user types for an entry's "{env:NAME}" references. They are kept encrypted and reach the agent
 * under managed variable names, so that no secret stands in a configuration file.
 */
export class McpCredentialInputs {
  private readonly recordName: string;

  constructor(
    private readonly secrets: SecureObjects,
    configDir: string,
  ) {
    this.recordName = `mcp-inputs-${shortSha256(resolve(configDir))}`;
  }

  listMcpInputFields(sourceDir: string, name: string, entry: StoredMcpEntry): McpInputField[] {
    return fieldsFor(entry, entryKey(sourceDir, name), this.load());
  }

  /** The values that were typed for this entry and the server that it names now. */
  valuesOf(sourceDir: string, name: string, entry: StoredMcpEntry): TextMap {
    const stored = this.load()[entryKey(sourceDir, name)];
    return stored && matches(stored, entry) ? stored.values : {};
  }

  /** Stores nothing yet. The caller commits, writes `config`, and rolls back when that write fails. */
  prepareMcpInputs(sourceDir: string, name: string, entry: StoredMcpEntry, given: unknown): PreparedMcpInputs {
    if (!isRecord(given)) throw new Error('凭据必须是键值对象');
    const before = this.load();
    const key = entryKey(sourceDir, name);
    const stored = before[key];
    const fields = fieldsFor(entry, key, before);
    if (fields.length === 0 || fields.length > MAX_FIELDS) throw new Error('此连接没有可填写的凭据或字段数量过多');
    if (Object.keys(given).some((givenKey) => !fields.some((field) => field.key === givenKey))) {
      throw new Error('连接配置已变化，请重新打开凭据设置');
    }

    const targetBefore = mcpInputTarget(entry, Object.fromEntries(fields.map((field) => [field.key, field.label])));
    const [labels, values, managedNames]: [TextMap, TextMap, TextMap] = [{}, {}, {}];
    for (const field of fields) {
      const entered = given[field.key] || (field.configured ? stored?.values[field.key] : undefined);
      // A pasted value often has a blank or a line break around it, which no service accepts.
      const value = typeof entered === 'string' ? entered.trim() : entered;
      if (!isFilledLine(value)) throw new Error(`请填写 ${field.label} 的有效凭据`);
      const managedName = MCP_INPUT_PREFIX + shortSha256([key, targetBefore, field.label].join('\0')).toUpperCase();
      labels[managedName] = field.label;
      values[managedName] = value;
      managedNames[field.key] = managedName;
    }

    const config = renameReferences(entry, managedNames);
    const record = { sourceDir: resolve(sourceDir), name, labels, values, target: mcpInputTarget(config, labels) };
    return { config, commit: () => this.save({ ...before, [key]: record }), rollback: () => this.save(before) };
  }

  /** The labels stay, so that the fields keep their names. */
  clearMcpInputValues(sourceDir: string, name: string): void {
    const entries = this.load();
    const stored = entries[entryKey(sourceDir, name)];
    if (stored) stored.values = {};
    this.save(entries);
  }

  /**
   * The variables for the agent. They are empty for an entry that now uses another server. The agent server keeps them
   * until its end, so they include those of projects whose drive may still be plugged in.
   */
  mcpInputEnv(): TextMap {
    const env: TextMap = {};
    for (const stored of Object.values(this.load())) {
      const entry = readEntryOf(stored);
      if (entry === 'unknown') {
        Object.assign(env, stored.values);
        continue;
      }
      if (!entry || entry.enabled === false) continue;
      const applies = matches(stored, entry);
      for (const name of referencedEnvNames(entry)) {
        if (!Object.hasOwn(stored.labels, name) || !/^VELMOR_MCP_INPUT_[A-Z0-9_]*$/.test(name)) continue;
        const value = applies ? (stored.values[name] ?? '') : '';
        if (isSingleLine(value)) env[name] = value;
      }
    }
    return env;
  }

  /** The server that each variable is for. An entry of another folder may refer to it too, in a copied project. */
  mcpInputServers(): TextMap {
    const servers: TextMap = {};
    for (const stored of Object.values(this.load())) {
      const entry = readEntryOf(stored);
      const server = entry && mcpServerOf(entry === 'unknown' ? typedFor(stored) : entry);
      if (server) for (const name of Object.keys(stored.labels)) servers[name] = server;
    }
    return servers;
  }

  private load(): McpInputsRecord {
    const { entries } = this.secrets.loadSecureObject(this.recordName) ?? {};
    // The store authenticates what it decrypts, so this is the text that `save` wrote.
    return typeof entries === 'string' ? (JSON.parse(entries) as McpInputsRecord) : {};
  }

  private save(entries: McpInputsRecord): void {
    this.secrets.saveSecureObject(this.recordName, { entries: JSON.stringify(entries) });
  }
}

function fieldsFor(entry: StoredMcpEntry, key: string, record: McpInputsRecord): McpInputField[] {
  const stored = record[key];
  // For another server the user has to type them again, and needs the names to know which is which. So it is in a copied
  // or renamed project, which still refers to what is stored for the first one.
  const labels: TextMap = Object.assign({}, ...Object.values(record).map((each) => each.labels));
  const values = stored && matches(stored, entry) ? stored.values : {};
  const places = placesOf(entry, labels);
  return referencedEnvNames(entry).map((reference) => ({
    key: reference,
    label: ownText(labels, reference) ?? ownText(places, reference) ?? reference,
    configured: Boolean(ownText(values, reference)),
    managed: isMcpInput(reference),
  }));
}

/**
 * The header or variable that each managed name stands in. It names the field when the labels are lost, or on another
 * computer. Two fields must not have one label, so a place only counts when it holds one reference and is no label yet.
 */
function placesOf(entry: StoredMcpEntry, labels: TextMap): TextMap {
  const taken = new Set(referencedEnvNames(entry).map((reference) => ownText(labels, reference) ?? reference));
  const places: TextMap = {};
  for (const [place, value] of MAPS_WITH_REFERENCES.flatMap((key) => Object.entries(fieldsOf(entry[key])))) {
    const [reference, ...others] = new Set(textsOf([value]).flatMap(envReferencesIn));
    if (!reference || others.length > 0 || !isMcpInput(reference) || taken.has(place)) continue;
    taken.add(place);
    places[reference] ??= place;
  }
  return places;
}

function referencedEnvNames(entry: StoredMcpEntry): string[] {
  const args = entry.type === 'local' && Array.isArray(entry.command) ? entry.command.slice(1) : [];
  const texts = textsOf([...args, ...MAPS_WITH_REFERENCES.flatMap((key) => Object.values(fieldsOf(entry[key])))]);
  return [...new Set(texts.flatMap(envReferencesIn))].filter(
    (name) => !RESERVED_NAMES.has(name) && (!name.startsWith('VELMOR_') || isMcpInput(name)),
  );
}

function matches(stored: McpInputEntry, entry: StoredMcpEntry): boolean {
  return stored.target === mcpInputTarget(entry, stored.labels);
}

/** The parts of an entry that decide which server the credentials belong to, with managed names turned back. */
function mcpInputTarget({ type, url, command }: StoredMcpEntry, labels: TextMap): string {
  const original = Array.isArray(command) ? command.map((element) => renamed(element, labels)) : command;
  return JSON.stringify({ type, url, command: original });
}

function renameReferences(entry: StoredMcpEntry, names: TextMap): StoredMcpEntry {
  const config = { ...entry };
  if (Array.isArray(entry.command)) {
    config.command = entry.command.map((element, index) => (index === 0 ? element : renamed(element, names)));
  }
  for (const key of MAPS_WITH_REFERENCES) {
    const map = entry[key];
    if (!isRecord(map)) continue;
    config[key] = Object.fromEntries(Object.entries(map).map(([name, value]) => [name, renamed(value, names)]));
  }
  return config;
}

function renamed(value: unknown, names: TextMap): unknown {
  if (typeof value !== 'string') return value;
  return replaceEnvReferences(value, (name) => `{env:${ownText(names, name) ?? name}}`);
}

/** Unknown while the folder is away or its file is broken. Undefined when the user has removed the entry. */
function readEntryOf({ sourceDir, name }: McpInputEntry): StoredMcpEntry | 'unknown' | undefined {
  try {
    // On a mount point without its drive, programs may have left a folder of this name.
    return existsSync(join(sourceDir, CONFIG_NAME)) ? readMcpEntry(sourceDir, name) : 'unknown';
  } catch {
    return 'unknown';
  }
}

/** The parts of the entry that name its server, as they were when its values were typed. */
function typedFor({ target, labels }: McpInputEntry): StoredMcpEntry {
  const managedNames = Object.fromEntries(Object.entries(labels).map(([managed, label]) => [label, managed]));
  // `mcpInputTarget` has written it.
  return renameReferences(JSON.parse(target) as StoredMcpEntry, managedNames);
}

function ownText(map: TextMap, key: string): string | undefined {
  return Object.hasOwn(map, key) ? map[key] : undefined;
}

function entryKey(sourceDir: string, name: string): string {
  return shortSha256(`${resolve(sourceDir)}\0${name}`);
}

function shortSha256(text: string): string {
  return createHash('sha256').update(text).digest('hex').slice(0, 24);
}
