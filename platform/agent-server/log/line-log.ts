import { appendFileSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { ServerLog } from './server-log.ts';

/** Shorter values are settings such as "1", and blanking them would only garble the lines. */
const MIN_SECRET_LENGTH = 8;

/** Writes each line as JSON for the host and appends it to the file of the day. */
export class LineLog implements ServerLog {
  private readonly secrets: string[];

  /** `secrets` are blanked out: the text of a foreign error may repeat anything. */
  constructor(
    private readonly folder: string,
    private readonly output: { write(line: string): unknown },
    secrets: readonly string[],
  ) {
    this.secrets = secrets.filter((secret) => secret.length >= MIN_SECRET_LENGTH);
  }

  info(component: string, text: string): void {
    this.write('INFO', component, text);
  }

  warn(component: string, text: string): void {
    this.write('WARN', component, text);
  }

  error(component: string, text: string): void {
    this.write('ERROR', component, text);
  }

  withoutSecrets(text: string): string {
    return this.secrets.reduce((rest, secret) => rest.replaceAll(secret, '[secret]'), text);
  }

  private write(severityText: string, component: string, text: string): void {
    const timestamp = new Date().toISOString();
    const body = this.withoutSecrets(text);
    const line = `${JSON.stringify({ timestamp, severityText, body, attributes: { 'service.component': component } })}\n`;
    this.output.write(line);
    try {
      mkdirSync(this.folder, { recursive: true, mode: 0o700 });
      appendFileSync(join(this.folder, `${timestamp.slice(0, 10)}.log`), line, { mode: 0o600 });
    } catch {
      // The host has the line, and a full disk is no reason to stop a run.
    }
  }
}
