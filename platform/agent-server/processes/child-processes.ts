/**
 * Remembers on disk which programs the agent has started (shell commands, MCP servers), so that a start after a killed
 * process finds and ends what that one left running.
 */
export interface ChildProcesses {
  /**
   * Call with the id of a child started in a process group of its own; the answer forgets it again. Start programs
   * with `startProgram`, which calls this: after a plain `spawn` a kill may come before the child is remembered.
   */
  remember(pid: number): () => void;
}
