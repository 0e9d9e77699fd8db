/** A folder that the agent server works in, as it lists it. */
export interface AgentWorkspace {
  /** "ws_" and the first 12 hexadecimal digits of the SHA-256 of `path`. */
  id: string;
  name: string;
  /** Set only if the user has named the workspace. */
  displayName?: string;
  /** The folder as registered: absolute and resolved, symbolic links not followed. */
  path: string;
  directory: string;
  workspaceType: 'local';
  preset?: string;
  zarn: { directory: string };
}
