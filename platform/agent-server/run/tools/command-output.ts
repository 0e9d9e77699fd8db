import { stripVTControlCharacters } from 'node:util';

/** Of each end. More than is shown in the end, so that a secret is blanked before a cut can halve it. */
const KEPT_CHARACTERS = 64 * 1024;
const MAX_UNREADABLE_SHARE = 0.1;
const UNREADABLE = /[^\P{Cc}\t\n\r]|\uFFFD/gu;

/** Collects what a command prints in a bounded space: its beginning and its end. */
export class CommandOutput {
  private head = '';
  private tail = '';
  private bytes = 0;

  add(text: string): void {
    this.bytes += Buffer.byteLength(text);
    if (this.head.length < KEPT_CHARACTERS) this.head += text;
    else this.tail += text;
    if (this.tail.length > 2 * KEPT_CHARACTERS) this.tail = this.tail.slice(-KEPT_CHARACTERS);
  }

  /** Without colours and control characters. */
  text(): string {
    const text = stripVTControlCharacters(this.head + this.tail);
    const unreadable = text.match(UNREADABLE)?.length ?? 0;
    if (unreadable <= text.length * MAX_UNREADABLE_SHARE) return text.replace(UNREADABLE, '\uFFFD').trimEnd();
    return `[The output is binary or not in UTF-8 and is not shown: about ${this.bytes} bytes. Write it to a file or convert it.]`;
  }
}
