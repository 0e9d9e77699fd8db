/** The one recording of this window. It counts from the moment when the microphone is requested. */
interface ActiveRecorder {
  /** Ends the recording without a transcription. */
  discard(): void;
}

/** Resolves to whether the user wants to leave. */
type LeaveQuestion = () => Promise<boolean>;

let activeRecorder: ActiveRecorder | null = null;
let askToLeave: LeaveQuestion | null = null;
let asking = false;

/** Returns false when another recorder is active. */
export function takeRecorderTurn(recorder: ActiveRecorder): boolean {
  activeRecorder ??= recorder;
  return activeRecorder === recorder;
}

export function releaseRecorderTurn(recorder: ActiveRecorder): void {
  if (activeRecorder === recorder) activeRecorder = null;
}

/** Whether any recording is under way in this window. @public */
export function isVoiceRecording(): boolean {
  return activeRecorder !== null;
}

/** Sets the question that is asked before the user leaves. Returns the function that removes it. */
export function registerLeaveQuestion(ask: LeaveQuestion): () => void {
  askToLeave = ask;
  return () => {
    if (askToLeave !== ask) return;
    askToLeave = null;
    // A question that is still open disappears with its view and gets no answer.
    asking = false;
  };
}

/** Resolves to false when the user keeps the recording running, or when the question is already open. */
export async function confirmLeaveWhileRecording(): Promise<boolean> {
  if (!isVoiceRecording()) return true;
  if (asking) return false;
  asking = true;
  try {
    if (!(await askToLeave?.())) return false;
    activeRecorder?.discard();
    return true;
  } finally {
    asking = false;
  }
}
