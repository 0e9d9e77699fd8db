import { stripVTControlCharacters } from 'node:util';

/** Of each end. More than is shown in the end, so that a secret is blanked before a cut can halve it. */
const KEPT_CHARACTERS = 64 * 1024;
/** A line with more undecodable characters than both of these is binary data. */
const MAX_UNREADABLE = { share: 0.3, count: 3 };
const UNREADABLE = /[^\P{Cc}\t\n\r]|\uFFFD/gu;

/** Collects what a command prints in a bounded space: its beginning and its end. */
export class CommandOutput {
  private head = '';
  private tail = '';

  add(text: string): void {
    if (this.head.length < KEPT_CHARACTERS) this.head += text;
    else this.tail += text;
    if (this.tail.length > 2 * KEPT_CHARACTERS) this.tail = this.tail.slice(-KEPT_CHARACTERS);
  }

  /** Removes colours and control characters. */
  text(): string {
    const lines = stripVTControlCharacters(this.head + this.tail)
      .replace(UNREADABLE, '\uFFFD')
      .split('\n');
    const readable = lines.filter((line) => !isBinary(line));
    const text = readable.join('\n').trimEnd();
    if (readable.length === lines.length) return text;
    const note = '[Output that is binary or in an unknown encoding is not shown. Write it to a file or convert it.]';
    return text === '' ? note : `${text}\n${note}`;
  }
}

function isBinary(line: string): boolean {
  const unreadable = line.split('\uFFFD').length - 1;
  return unreadable > MAX_UNREADABLE.count && unreadable > line.length * MAX_UNREADABLE.share;
}
