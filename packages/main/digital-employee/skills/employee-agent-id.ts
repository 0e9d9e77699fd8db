/** The agent that runs an employee's sessions. The writer of the global configuration keeps agents with this prefix. */
export function employeeAgentId(employeeId: string): string {
  if (!/^[\w-]+$/.test(employeeId)) throw new Error('员工标识不合法');
  return `velmor-employee-${employeeId}`;
}
