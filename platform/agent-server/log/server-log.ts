/** Lines for the host and the log file. No token, key, header, environment value or prompt text belongs in one. */
export interface ServerLog {
  info(component: string, text: string): void;
  warn(component: string, text: string): void;
  error(component: string, text: string): void;
}
