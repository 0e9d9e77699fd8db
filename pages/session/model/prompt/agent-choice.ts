/** The agent that a session is bound to. The user cannot change it. */
export interface LockedAgent {
  id: string;
  name: string;
}

export function defaultAgent(preset: string | null | undefined): string {
  return preset === 'science' ? 'research' : 'velmor';
}

/** The agents of digital employees run work items only; they are never offered or kept for a user's own prompt. */
export function isEmployeeAgent(name: string): boolean {
  return name === 'velmor-digital-employee' || name.startsWith('velmor-employee-');
}
