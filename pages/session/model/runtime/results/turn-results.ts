import { rendererLogger as log } from '../../../../shell/host/page-logger.ts';
import { artifactStore } from '../../artifacts/artifact-store.ts';
import type { DerivedArtifact } from '../../artifacts/session-artifact.ts';
import type { EventProperties } from '../events/session-event.ts';
import { isRunningStatus, type MessageInfo, type SessionDiffEntry, type SessionMessage } from '../message-model.ts';
import {
  assistantsAfterLastUser,
  lastUserIndex,
  latestAssistantMessage,
  upsertPart,
} from '../messages/message-operations.ts';
import type { SessionStore } from '../session-store.ts';
import {
  deriveSessionArtifacts,
  dropMissingUserArtifacts,
  turnMessagesForArtifacts,
  upsertRoundArtifacts,
} from './session-artifacts.ts';
import { buildSessionDiffEntries, sessionDiffPart } from './turn-diff.ts';
import { repairWidget } from './widget-repair.ts';

/** Works out which files the session changed and produced: after each snapshot, and once at the end of each run. */
export class TurnResults {
  /** Of the last "session.diff" event; attached when the run ends. */
  private pendingTurnDiffs: SessionDiffEntry[] = [];
  private idleSynced = false;
  /** Grows with every derivation of the artifacts: only the newest one is stored. */
  private derivations = 0;

  constructor(private readonly store: SessionStore) {
    // Artifacts hold file contents, and are derived again when the session is opened.
    store.closed.addEventListener('abort', () => artifactStore.clear(store.sessionId));
  }

  onSend(): void {
    this.pendingTurnDiffs = [];
    this.idleSynced = false;
  }

  onRunStarted(): void {
    this.idleSynced = false;
  }

  onRunEnded(): void {
    if (this.idleSynced) return;
    this.idleSynced = true;
    this.syncIdleArtifacts().catch((error) => log.warn('[useSessionRuntime] idle artifact sync failed', error));
  }

  onDiffEvent(properties: EventProperties): void {
    const { sessionId: currentSessionId, root: workspaceRoot } = this.store;
    const { sessionID, diff, diffs, files } = properties;
    const propsKeys = Object.keys(properties);
    log.debug('[useSessionRuntime] session.diff event received', {
      propsKeys,
      sessionID,
      hasDiff: Array.isArray(diff),
      diffLength: Array.isArray(diff) ? diff.length : 0,
      hasDiffs: Array.isArray(diffs),
      diffsLength: Array.isArray(diffs) ? diffs.length : 0,
      hasFiles: Array.isArray(files),
      currentSessionId,
      workspaceRoot,
    });
    const rawDiffs = [diff, diffs, files].find(Array.isArray) ?? [];
    const entries = buildSessionDiffEntries(rawDiffs, workspaceRoot);
    if (sessionID !== currentSessionId) {
      log.warn('[useSessionRuntime] session.diff filtered out: sid mismatch', { sid: sessionID, currentSessionId });
    } else if (rawDiffs.length === 0) {
      log.debug('[useSessionRuntime] session.diff: rawDiffs is empty', { propsKeys });
    } else if (entries.length === 0) {
      const fields = { rawDiffsCount: rawDiffs.length, firstDiff: rawDiffs[0], workspaceRoot };
      log.warn('[useSessionRuntime] session.diff: entries empty after buildSessionDiffEntries', fields);
    } else this.pendingTurnDiffs = entries;
  }

  /** After a snapshot: the artifacts from its messages, then again with the diff of each turn. Never rejects. */
  async restore(signal: AbortSignal): Promise<void> {
    try {
      await this.refreshArtifacts();
      if (await this.restoreDiffs(signal)) await this.refreshArtifacts();
    } catch (error) {
      // The conversation is complete without its results, so a failure shows no message.
      if (!signal.aborted) log.warn('[useSessionRuntime] artifact restore from messages failed:', error);
    }
  }

  /** Gives every turn in the conversation its diff, the newest first. Returns whether there was any. */
  private async restoreDiffs(signal: AbortSignal): Promise<boolean> {
    const { client, workspaceId, sessionId } = this.store;
    const turns = (await client?.getTurnsWithChanges(workspaceId, sessionId, { signal })) ?? [];
    let restored = false;
    for (const messageID of turns.toReversed()) {
      const answer = this.messages.findLast(({ info }) => info.role === 'assistant' && info.parentID === messageID);
      // A turn in progress gets its diff when it ends, and would then show two.
      const inProgress = messageID === this.lastUserMessageId && isRunningStatus(this.store.state.status);
      if (!answer || inProgress || answer.parts.some(({ type }) => type === 'session-diff')) continue;
      const diffs = await this.loadTurnDiff(messageID, signal);
      if (signal.aborted) return false;
      restored = this.attachDiff(answer.info, diffs) || restored;
    }
    return restored;
  }

  private async syncIdleArtifacts(): Promise<void> {
    const { store } = this;
    const answers = assistantsAfterLastUser(this.messages);
    void repairWidget(store, answers);
    const target = answers.at(-1)?.info ?? latestAssistantMessage(store.conversation.map, store.sessionId);
    const prompt = this.lastUserMessageId;
    const announced = this.pendingTurnDiffs;
    this.pendingTurnDiffs = [];
    const diffs = announced.length === 0 && prompt ? await this.loadTurnDiff(prompt) : announced;
    if (store.closed.aborted) return;

    // The next turn may have begun meanwhile, but this diff belongs to its own turn only.
    this.attachDiff(target, diffs);
    const artifacts = await this.refreshArtifacts();
    if (!artifacts) return;
    const presentedCount = artifacts.filter(({ source }) => source === 'present-files').length;
    log.info('[useSessionRuntime] idle artifacts synced', {
      sid: store.sessionId,
      diffCount: diffs.length,
      artifactCount: artifacts.length,
      presentedCount,
      fallbackCount: artifacts.length - presentedCount,
    });
  }

  private async loadTurnDiff(messageID: string, signal?: AbortSignal): Promise<SessionDiffEntry[]> {
    const { client, workspaceId, sessionId } = this.store;
    try {
      return buildSessionDiffEntries(
        await client?.getSessionDiff(workspaceId, sessionId, { messageID, signal }),
        this.store.root,
      );
    } catch (error) {
      if (signal?.aborted) return [];
      log.warn('[useSessionRuntime] turn diff could not be loaded', { sid: sessionId, error: String(error) });
      return [];
    }
  }

  private attachDiff(target: MessageInfo | undefined, diffs: SessionDiffEntry[]): boolean {
    if (!target || diffs.length === 0) return false;
    const part = sessionDiffPart(target, diffs);
    // The message may have been deleted while the diff was loading.
    this.store.change(({ conversation: { map } }) => map.get(target.id) && upsertPart(map, part));
    return true;
  }

  /** Resolves to what it stored; to null when it came too late. */
  private async refreshArtifacts(): Promise<DerivedArtifact[] | null> {
    const { sessionId, root, state, closed } = this.store;
    const derivation = ++this.derivations;
    const [artifacts] = await Promise.all([
      deriveSessionArtifacts(turnMessagesForArtifacts(this.messages, state.status), root),
      dropMissingUserArtifacts(sessionId, root),
    ]);
    if (closed.aborted || derivation !== this.derivations) return null;
    artifactStore.clear(sessionId);
    upsertRoundArtifacts(sessionId, artifacts);
    return artifacts;
  }

  private get messages(): readonly SessionMessage[] {
    return this.store.conversation.map.sortedMessages();
  }

  private get lastUserMessageId(): string | undefined {
    return this.messages[lastUserIndex(this.messages)]?.info.id;
  }
}
