/*
 * Ties one runtime object to the React tree and gives the session views a single result to read.
 * The store goes into the runtime, whose state comes back through a subscription; requests and the
 * workspace are read from the store beside it. The same values drive two side effects, the
 * recovery of a lost question and the hold on the display.
 */
import { useEffect, useLayoutEffect, useMemo, useSyncExternalStore } from 'react';
import { allowDisplaySleep, preventDisplaySleep } from '../../shell/host/display-sleep.ts';
import { permissionIn, questionIn, useHalden, useHaldenStore } from '../../shell/state/halden-context.ts';
import type { Workspace } from '../../work-area/model/workspace.ts';
import { isRunningStatus } from '../model/runtime/message-model.ts';
import { workspaceOf } from '../model/runtime/runtime-inputs.ts';
import type { PendingRequests, RuntimeOperations, RuntimeState } from '../model/runtime/runtime-state.ts';
import { SessionRuntime } from '../model/runtime/session-runtime.ts';
import { usePendingQuestionRecovery } from './use-pending-question-recovery.ts';

export interface SessionRuntimeResult extends RuntimeState, PendingRequests, RuntimeOperations {
  workspace: Workspace | null;
}

/** Runs the selected session. Call it once; its operations never change identity. */
export function useSessionRuntime(): SessionRuntimeResult {
  const halden = useHaldenStore();
  const runtime = useMemo(() => new SessionRuntime(halden), [halden]);
  useLayoutEffect(() => runtime.start(), [runtime]);
  const state = useSyncExternalStore(runtime.subscribe, runtime.getState);

  const running = isRunningStatus(state.status);
  // Here `question` may belong to a sub-agent, while `ownQuestion` is the selected session's
  // alone. Recovery gets the latter, because a sub-agent's question must not end the polling for
  // the session's own.
  const { workspace, ownPermission, rootPermission, question, ...recoveryInputs } = useHalden((value) => ({
    client: value.client,
    workspaceId: value.selectedWsId,
    sessionId: value.selectedSessionId,
    workspace: workspaceOf(value, value.selectedWsId),
    ownPermission: value.permissionBySessionId[value.selectedSessionId ?? ''] ?? null,
    rootPermission: permissionIn(value, value.selectedSessionId ?? ''),
    question: questionIn(value, value.selectedSessionId ?? ''),
    ownQuestion: value.questionBySessionId[value.selectedSessionId ?? ''] ?? null,
    setQuestions: value.setQuestionBySessionId,
  }));
  usePendingQuestionRecovery({ ...recoveryInputs, waiting: state.questionWaiting, revision: runtime.questionRevision });
  useDisplayAwake(running);
  // A sub-agent that has ended waits for nothing, even if another one does.
  const permission = ownPermission ?? (running ? rootPermission : null);

  // The result changes identity only with one of these values, so a render for another reason
  // doesn't reach memoised consumers.
  return useMemo(
    () => ({ ...state, ...runtime.operations, workspace, permission, question }),
    [state, runtime, workspace, permission, question],
  );
}

/**
 * The cleanup pairs each hold with one release, both when `awake` turns false and on unmount.
 */
function useDisplayAwake(awake: boolean): void {
  useEffect(() => {
    if (!awake) return;
    void preventDisplaySleep();
    return () => void allowDisplaySleep();
  }, [awake]);
}
