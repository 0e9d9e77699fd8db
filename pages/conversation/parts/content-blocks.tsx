/*
 * Turns a message's parts into a list of React nodes in their original order. Grouping runs first
 * and yields either a single part or an array of images, and that difference alone decides which
 * view a block gets. The caller can put its own element around each block through `wrapPart`.
 */
import type { ReactElement, ReactNode } from 'react';
import type { MessagePart } from '../../session/model/runtime/message-model.ts';
import { fileUrlOfPart, isImageFile } from '../model/file-addresses.ts';
import { type GridImage, MessageImageGrid } from './image-grid.tsx';
import { type PartOptions, PartView } from './part-view.tsx';

interface ContentOptions extends PartOptions {
  /** The key of a part's block is the part's id. */
  wrapPart?: (element: ReactElement, key: string) => ReactNode;
}

/** The views of a message's parts, with adjacent images joined into one grid. */
export function renderContentBlocks(parts: readonly MessagePart[], options: ContentOptions): ReactNode[] {
  const { wrapPart = (element) => element, ...partOptions } = options;
  return groupImages(parts).map((block) => {
    if (!Array.isArray(block)) return wrapPart(<PartView key={block.id} part={block} {...partOptions} />, block.id);
    // A grid stands for several parts, so its key joins their ids: images a and b give
    // "images:a:b". Another image changes the key, and React then mounts a new grid.
    const key = `images:${block.map(({ id }) => id).join(':')}`;
    return wrapPart(<MessageImageGrid key={key} images={block} onFileClick={options.onFileClick} />, key);
  });
}

function groupImages(parts: readonly MessagePart[]): (MessagePart | GridImage[])[] {
  const blocks: (MessagePart | GridImage[])[] = [];
  for (const [index, part] of parts.entries()) {
    const last = blocks.at(-1);
    const group = Array.isArray(last) ? last : undefined;
    if (part.type === 'file' && isImagePart(part)) {
      const image = { id: part.id, url: fileUrlOfPart(part), filename: part.filename, mime: part.mime };
      if (group) group.push(image);
      else blocks.push([image]);
      continue;
    }
    // Blank text between two images would split the grid, so it is dropped. The test looks one
    // part ahead: two blank texts in a row, or one at the end, are kept as blocks.
    const onlySeparatesImages = group && part.type === 'text' && !part.text.trim() && isImagePart(parts[index + 1]);
    if (!onlySeparatesImages) blocks.push(part);
  }
  return blocks;
}

function isImagePart(part: MessagePart | undefined): boolean {
  return part?.type === 'file' && isImageFile(part.mime, fileUrlOfPart(part));
}
