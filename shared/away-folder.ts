import { readdirSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { fieldsOf } from './is-record.ts';

const AGENT_FOLDER = '.zarn';

/**
 * Whether a workspace's folder is out of reach for now: renamed, or on a drive that is not mounted. What is written there
 * meanwhile would be in the way of the folder when it comes back. The host and the agent server both ask this function.
 * @param hadDrive Whether another file system was mounted there when the folder was registered. Without it the folder
 * contains nothing, or what the program had written before anybody noticed. While nobody knows, only an empty folder
 * counts as one without its drive, because a workspace has at least our own files.
 */
export function isAway(folder: string, hadDrive?: boolean): boolean {
  if (!isFolder(folder)) return true;
  if (hadDrive === false || isMountPoint(folder)) return false;
  try {
    return readdirSync(folder).every((name) => hadDrive && name === AGENT_FOLDER);
  } catch (error) {
    // A folder that may not be read is there.
    return fieldsOf(error).code !== 'EACCES';
  }
}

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

/** False also for what cannot be examined, such as a folder on a network drive that has lost its server. */
export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}

/** As the list writes it: in octal digits. */
function escaped(character: string): string {
  return `\\${character.charCodeAt(0).toString(8).padStart(3, '0')}`;
}
