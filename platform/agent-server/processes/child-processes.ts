/**
 * Remembers on disk which programs the agent has started (shell commands, MCP servers), so that a start after a killed
 * process finds and ends what that one left running.
 */
export interface ChildProcesses {
  /** Call with the id of a child started in a process group of its own; the answer forgets it again. */
  remember(pid: number): () => void;
}
