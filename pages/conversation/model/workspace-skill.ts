/** A skill as the conversation shows it. A text mentions it by "/" and its `name`. */
export interface WorkspaceSkill {
  name: string;
  displayName?: string;
  description?: string;
}
