/** The one recording of this window, from the moment in which its microphone is asked for. */
interface ActiveRecorder {
  /** Ends it without a transcription. */
  discard(): void;
}

/** Resolves to whether the user wants to leave. */
type LeaveQuestion = () => Promise<boolean>;

let activeRecorder: ActiveRecorder | null = null;
let askToLeave: LeaveQuestion | null = null;
let asking = false;

/** False when another one has it already. */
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

/** Called by the view that can ask. Returns the function that takes the question back. */
export function registerLeaveQuestion(ask: LeaveQuestion): () => void {
  askToLeave = ask;
  return () => {
    if (askToLeave !== ask) return;
    askToLeave = null;
    // An open question disappears with its view, and is never answered.
    asking = false;
  };
}

/** Resolves to false when the user keeps a recording running, or is still being asked. */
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
