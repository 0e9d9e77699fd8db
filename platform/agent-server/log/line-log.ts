import { appendFileSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { SET_ASIDE_ATTRIBUTE } from '@velmor/shared/database-faults';
import { withoutSecrets } from '../environment/child-environment.ts';
import type { ServerLog } from './server-log.ts';

/** Writes each line as JSON for the host and appends it to the file of the day. */
export class LineLog implements ServerLog {
  /** `secrets` are blanked out: the text of a foreign error may repeat anything. */
  constructor(
    private readonly folder: string,
    private readonly output: { write(line: string): unknown },
    private readonly secrets: readonly string[],
  ) {}

  info(component: string, text: string): void {
    this.write('INFO', component, text);
  }

  warn(component: string, text: string): void {
    this.write('WARN', component, text);
  }

  error(component: string, text: string): void {
    this.write('ERROR', component, text);
  }

  /** The host tells the user of it. */
  databaseSetAside(copy: string): void {
    this.write('WARN', 'store', `A damaged database was set aside as ${copy}`, { [SET_ASIDE_ATTRIBUTE]: copy });
  }

  withoutSecrets(text: string): string {
    return withoutSecrets(text, this.secrets);
  }

  private write(severityText: string, component: string, text: string, more?: Record<string, string>): void {
    const timestamp = new Date().toISOString();
    const body = this.withoutSecrets(text);
    const attributes = { 'service.component': component, ...more };
    const line = `${JSON.stringify({ timestamp, severityText, body, attributes })}\n`;
    this.output.write(line);
    try {
      mkdirSync(this.folder, { recursive: true, mode: 0o700 });
      appendFileSync(join(this.folder, `${timestamp.slice(0, 10)}.log`), line, { mode: 0o600 });
    } catch {
      // The host has the line, and a full disk is no reason to stop a run.
    }
  }
}
