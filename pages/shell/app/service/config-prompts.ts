import type {
  ConfigRecoveredAction,
  ConfigRecoveryRequest,
  HaldenMessages,
  RemovedConfigEntry,
} from '@velmor/shared/actions/halden';
import { fieldsOf } from '@velmor/shared/is-record';
import { i18n } from '../../base/translation.ts';

/** The entries that the host has automatically removed from a configuration file. */
export interface ConfigAutoFixedInfo {
  workspacePath: string;
  filePath: string;
  /** The workspace's own file rather than the global one. */
  isWorkspace: boolean;
  removedMcps: RemovedConfigEntry[];
  removedAgents: RemovedConfigEntry[];
  removedOthers: RemovedConfigEntry[];
}

export interface ConfigPrompts {
  configRecoveryRequest: Required<ConfigRecoveryRequest> | null;
  autoFixedInfo: ConfigAutoFixedInfo | null;
  /** Where the damaged databases are now that were replaced by empty ones. */
  damagedDatabases: readonly string[];
}

export const NO_CONFIG_PROMPTS: ConfigPrompts = {
  configRecoveryRequest: null,
  autoFixedInfo: null,
  damagedDatabases: [],
};

export function recoveryRequestOf(ask: ConfigRecoveryRequest): Required<ConfigRecoveryRequest> {
  return { ...ask, fieldPaths: ask.fieldPaths ?? (ask.fieldPath ? [ask.fieldPath] : []) };
}

/** Null when nothing was removed. */
export function autoFixedInfoOf({
  workspacePath = '',
  filePath = '',
  removedMcps = [],
  removedAgents = [],
  removedOthers = [],
}: Partial<HaldenMessages['haldenConfigAutoFixed']>): ConfigAutoFixedInfo | null {
  if (removedMcps.length + removedAgents.length + removedOthers.length === 0) return null;
  return {
    workspacePath,
    filePath,
    isWorkspace: filePath.replaceAll('\\', '/').includes('.zarn/zarn.jsonc'),
    removedMcps,
    removedAgents,
    removedOthers: removedOthers.map((entry) => ({ ...entry, name: entry.path })),
  };
}

/** Informs the user about the changes of a recovery. */
export function recoveryText({ kind, detail }: ConfigRecoveredAction): string {
  const recovered = (parts: string) => i18n.t('configRecovery.recoveredWithParts', { parts });
  if (kind === 'full-reset') return recovered(i18n.t('configRecovery.resetToDefault'));
  if (kind !== 'surgical') return i18n.t('configRecovery.recovered');
  const fields = Array.isArray(detail) ? detail.map((removed) => fieldsOf(removed).path).join(', ') : '';
  return recovered(fields ? i18n.t('configRecovery.removedFields', { fields }) : i18n.t('configRecovery.fixedFields'));
}
