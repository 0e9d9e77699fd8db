/** The command line that does in the workspace's folder what the command does in `folder`. */
export function commandIn(folder: string | undefined, command: string): string {
  if (folder === undefined) return command;
  // Without the parentheses, the part after a ";" would also run when the folder is missing, and then in the wrong one.
  const whole = /[;&|\n]/.test(command) ? `(${command})` : command;
  return `cd ${quoted(folder)} && ${whole}`;
}

export function searchIn(folder: string | undefined, pattern: string): string {
  return folder === undefined ? pattern : `${folder}: ${pattern}`;
}

/** The text with another folder in the place of one that it names by its whole path. */
export function withFolderReplaced(text: string, folder: string, other: string): string {
  const literal = folder.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
  // Not within a longer path or name: beside "a1" there may be "a1-2".
  const whole = new RegExp(`(?<![^\\s"'=:(;&|<>])${literal}(?![^\\s"':);&|<>/])`, 'g');
  return text.replace(whole, () => other);
}

function quoted(path: string): string {
  return /^[\p{L}\p{N}_./][\p{L}\p{N}_./-]*$/u.test(path) ? path : `'${path.replaceAll("'", "'\\''")}'`;
}
