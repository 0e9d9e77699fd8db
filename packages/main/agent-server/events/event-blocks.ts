export interface EventBlock {
  id?: string;
  data: string;
}

/** Splits the text of an event stream into its blocks, wherever the network has split it into chunks. */
export class EventBlocks {
  private unfinished = '';

  /** Returns the blocks that this chunk completes. Blocks without data are left out. */
  take(chunk: string): EventBlock[] {
    const blocks = (this.unfinished + chunk).split('\n\n');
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
