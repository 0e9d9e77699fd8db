import { readFileSync, realpathSync } from 'node:fs';

/** Whether another file system is mounted at this folder. False where the system has no such list. */
export function isMountPoint(folder: string): boolean {
  try {
    const mounts = readFileSync('/proc/self/mountinfo', 'utf8').split('\n');
    const listed = realpathSync(folder).replace(/[ \t\n\\]/g, escaped);
    return mounts.some((line) => line.split(' ')[4] === listed);
  } catch {
    return false;
  }
}

/** As the list writes it: in octal digits. */
function escaped(character: string): string {
  return `\\${character.charCodeAt(0).toString(8).padStart(3, '0')}`;
}
