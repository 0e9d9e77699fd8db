export type PermissionAction = 'allow' | 'ask' | 'deny';

/** One rule of a list in which the last match wins. */
export interface PermissionRule {
  permission: string;
  pattern: string;
  action: PermissionAction;
}

/** Something the agent wants to do and may not do unasked. */
export interface PermissionRequest {
  id: string;
  sessionID: string;
  permission: string;
  /**
   * The whole thing asked for, in one text: the command line, the absolute path, the address. An answer "always" covers
   * whatever has the same first pattern, so a request in pieces would let one piece approve the others.
   */
  patterns: [string];
  metadata: { command?: string; path?: string; url?: string };
}

export type PermissionResponse = 'once' | 'always' | 'reject';
