import { createHash, randomBytes, randomUUID } from 'node:crypto';

type Kind = 'ses' | 'prt' | 'per' | 'que' | 'fs';

/** A new id: the kind and 26 random characters. */
export function newId(kind: Kind): string {
  return `${kind}_${randomBytes(13).toString('hex')}`;
}

let lastCount = 0;

/** A message id of the same form as the pages give: ids of one process compare as texts in the order they were made. */
export function newMessageId(now = Date.now()): string {
  lastCount = Math.max(now * 4096, lastCount + 1);
  const digits = lastCount.toString(16).padStart(12, '0').slice(-12);
  return `msg_${digits}${randomUUID().replaceAll('-', '').slice(0, 14)}`;
}

/** The host derives the same id from the folder, so the rule must not change. */
export function workspaceIdOf(resolvedFolder: string): string {
  return `ws_${createHash('sha256').update(resolvedFolder).digest('hex').slice(0, 12)}`;
}
