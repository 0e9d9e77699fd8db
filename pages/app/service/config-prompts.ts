/*
 * Defines the state of the configuration prompts and turns host messages into it. Two functions
 * fill in what a message may lack, so that the dialogs need no checks of their own, and a third
 * puts the result of a recovery into a translated sentence.
 */
import type {
  ConfigRecoveredAction,
  ConfigRecoveryRequest,
  HaldenMessages,
  RemovedConfigEntry,
} from '@velmor/shared/actions/halden';
import { fieldsOf } from '@velmor/shared/is-record';
import { i18n } from '../../shell/base/translation.ts';

/** The entries that the host has automatically removed from a configuration file. */
export interface ConfigAutoFixedInfo {
  workspacePath: string;
  filePath: string;
  /** The workspace's own file rather than the global one. */
  isWorkspace: boolean;
  /**
   * The three lists are never all empty when the object comes from `autoFixedInfoOf`.
   */
  removedMcps: RemovedConfigEntry[];
  removedAgents: RemovedConfigEntry[];
  removedOthers: RemovedConfigEntry[];
  /** The files that now contain what no page lists. */
  keptIn: string[];
}

export interface ConfigPrompts {
  /**
   * All fields are required here because `recoveryRequestOf` has filled in `fieldPaths`.
   */
  configRecoveryRequest: Required<ConfigRecoveryRequest> | null;
  autoFixedInfo: ConfigAutoFixedInfo | null;
  /** Where the damaged databases are now that were replaced by empty ones. */
  damagedDatabases: readonly string[];
}

/**
 * Both the initial state and what a disconnect restores, so a new prompt field needs its empty
 * value here.
 */
export const NO_CONFIG_PROMPTS: ConfigPrompts = {
  configRecoveryRequest: null,
  autoFixedInfo: null,
  damagedDatabases: [],
};

export function recoveryRequestOf(ask: ConfigRecoveryRequest): Required<ConfigRecoveryRequest> {
  // A given `fieldPaths` wins. Otherwise a single path is wrapped, so ["mcp", "files"] becomes
  // [["mcp", "files"]], and no path gives an empty list.
  return { ...ask, fieldPaths: ask.fieldPaths ?? (ask.fieldPath ? [ask.fieldPath] : []) };
}

/** Null when nothing was removed. */
export function autoFixedInfoOf({
  workspacePath = '',
  filePath = '',
  removedMcps = [],
  removedAgents = [],
  removedOthers = [],
  keptIn = [],
  actions = [],
}: Partial<HaldenMessages['haldenConfigAutoFixed']>): ConfigAutoFixedInfo | null {
  if (removedMcps.length + removedAgents.length + removedOthers.length === 0) return null;
  // Collects the paths of rules that were made stricter; `flatMap` drops the other actions through
  // the empty array. Entries in `removedOthers` with such a path get a text that says so in place
  // of the host's message.
  const tightened = actions.flatMap(({ kind, path }) => (kind === 'tightened' ? path : []));
  // Backslashes are replaced before the test for the workspace file, so that Windows paths match
  // as well.
  return {
    workspacePath,
    filePath,
    isWorkspace: filePath.replaceAll('\\', '/').includes('.zarn/zarn.jsonc'),
    removedMcps,
    removedAgents,
    removedOthers: removedOthers.map(({ path, message }) => ({
      name: path,
      path,
      message: tightened.includes(path) ? i18n.t('configRecovery.ruleTightened') : message,
    })),
    keptIn,
  };
}

/** Informs the user about the changes of a recovery. */
export function recoveryText({ kind, detail }: ConfigRecoveredAction): string {
  const recovered = (parts: string) => i18n.t('configRecovery.recoveredWithParts', { parts });
  if (kind === 'full-reset') return recovered(i18n.t('configRecovery.resetToDefault'));
  if (kind !== 'surgical') return i18n.t('configRecovery.recovered');
  // A detail that is not a list counts as no changes and leads to the general text at the end.
  const changes = Array.isArray(detail) ? detail.map(fieldsOf) : [];
  // Splits the changes by kind: a tightened "b" and another change at "a" give "a" for false and
  // "b" for true. No match gives an empty string, which drops that part of the sentence.
  const pathsOf = (tightened: boolean) =>
    changes
      .filter((change) => (change.kind === 'tightened') === tightened)
      .map(({ path }) => path)
      .join(', ');
  const [removed, rules] = [pathsOf(false), pathsOf(true)];
  const parts = [
    removed && i18n.t('configRecovery.removedFields', { fields: removed }),
    rules && i18n.t('configRecovery.tightenedRules', { fields: rules }),
  ].filter(Boolean);
  return recovered(parts.join(i18n.t('configRecovery.separator')) || i18n.t('configRecovery.fixedFields'));
}
