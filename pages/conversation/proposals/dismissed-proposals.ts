/*
 * Keeps the ids of dismissed proposals in localStorage as one JSON list; unreadable or wrongly
 * shaped content counts as empty.
 */
import { rendererLogger } from '../../shell/host/page-logger.ts';

const STORAGE_KEY = 'velmor:dismissed-automation-proposals';

export function dismissedProposalIds(): string[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '[]');
    return Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : [];
  } catch {
    return [];
  }
}

export function rememberDismissal(proposalId: string): void {
  try {
    // The Set keeps a repeated id from being stored twice.
    localStorage.setItem(STORAGE_KEY, JSON.stringify([...new Set([...dismissedProposalIds(), proposalId])]));
  } catch (error) {
    rendererLogger.warn('[Automations] The dismissal of a proposal was not stored', error);
  }
}
