export interface EventBlock {
  id?: string;
  data: string;
}

/** Cuts the text of an event stream into its blocks, however the network has cut it into chunks. */
export class EventBlocks {
  private unfinished = '';

  /** The blocks that this chunk completes. One without data says nothing and is left out. */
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
