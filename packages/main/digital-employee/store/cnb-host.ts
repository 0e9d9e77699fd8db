/** The host name of the code-hosting service CNB. */
export function cnbHost(env: NodeJS.ProcessEnv = process.env): string {
  return env.VELMOR_CNB_HOST || 'cnb.cool';
}
