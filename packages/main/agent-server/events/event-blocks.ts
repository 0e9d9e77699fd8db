export interface EventBlock {
  id?: string;
  data: string;
}

/** Splits the text of an event stream into its blocks, wherever the network has split it into chunks. */
export class EventBlocks {
  private unfinished = '';
  private endsLine = false;

  /** Returns the blocks that this chunk completes. Blocks without data are left out. */
  take(chunk: string): EventBlock[] {
    if (chunk === '') return [];
    const completes = chunk.includes('\n\n') || (this.endsLine && chunk.startsWith('\n'));
    this.endsLine = chunk.endsWith('\n');
    this.unfinished += chunk;
    // Search only the chunk: an attached file makes a block of thousands of them.
    if (!completes) return [];
    const blocks = this.unfinished.split('\n\n');
    this.unfinished = blocks.pop() ?? '';
    return blocks.flatMap(readBlock);
  }
}

function readBlock(text: string): EventBlock[] {
  let id: string | undefined;
  const data: string[] = [];
  for (const line of text.split(/\r?\n/)) {
    if (line.startsWith('id:')) id = line.slice('id:'.length).trim() || id;
    if (line.startsWith('data:')) data.push(line.slice('data:'.length).trimStart());
  }
  return data.length > 0 ? [{ id, data: data.join('\n') }] : [];
}
