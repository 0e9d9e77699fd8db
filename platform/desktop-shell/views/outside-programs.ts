import { mkdirSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';

/**
 * The environment in which the views' browser hands no link to another program.
 *
 * By default it starts the mail program for "mailto:", and asks about any other scheme in a dialog that is invisible
 * and blocks the page's input. No switch or protocol command prevents that. But it drops a link whose scheme it
 * believes to handle itself, and it asks `xdg-settings` whether it does: it finds one that always says yes.
 */
export function withoutOutsidePrograms(profileFolder: string): NodeJS.ProcessEnv {
  const folder = join(profileFolder, 'bin');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'xdg-settings'), '#!/bin/sh\necho yes\n', { mode: 0o700 });
  return { ...process.env, PATH: [folder, process.env.PATH].join(delimiter) };
}
