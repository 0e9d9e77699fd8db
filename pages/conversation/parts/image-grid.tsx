/*
 * Lays out a message's images as at most four tiles, in a shape that depends on how many there
 * are: one square, two side by side, three with a tall first tile, or two by two. Images beyond
 * the fourth are only counted, on top of the last tile. Each tile loads its own thumbnail,
 * remembers its own failure and opens its image through `openImage`.
 */
import { FileText, ImageOff } from 'lucide-react';
import { useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { type FileClickHandler, openImage } from './open-file.ts';
import { useThumbnail } from './use-thumbnail.ts';

const MAX_TILES = 4;

export interface GridImage {
  /**
   * Serves as the React key of the tile, so it has to be unique within a grid.
   */
  id: string;
  url: string;
  filename?: string;
  mime?: string;
}

interface MessageImageGridProps {
  images: readonly GridImage[];
  onFileClick?: FileClickHandler;
  className?: string;
}

export function MessageImageGrid({ images, onFileClick, className }: MessageImageGridProps) {
  const count = images.length;
  // Without this, an empty list would leave an empty box in the message.
  if (count === 0) return null;
  return (
    <div
      data-image-count={count}
      className={cn(
        'grid max-w-full auto-rows-fr gap-0.5 overflow-hidden rounded-8 bg-surface-2',
        count === 1 && 'size-42',
        count === 2 && 'h-32 w-66 grid-cols-2',
        count > 2 && 'size-66 grid-cols-2',
        count === 3 && '*:first:row-span-2',
        className,
      )}
    >
      {images.slice(0, MAX_TILES).map((image, index) => (
        <Tile
          key={image.id}
          image={image}
          hiddenCount={index === MAX_TILES - 1 ? count - MAX_TILES : 0}
          onFileClick={onFileClick}
        />
      ))}
    </div>
  );
}

interface TileProps {
  image: GridImage;
  /**
   * The number of images without a tile, given to the fourth tile only. Six images give 6 - 4 = 2
   * and the overlay "+2"; four give 0 and no overlay.
   */
  hiddenCount: number;
  onFileClick?: FileClickHandler;
}

/**
 * A failed address is tested first, because `thumbnail` may still hold a value after its image
 * failed to load. Next, null shows a file icon with the name, and any other value is tried as an
 * image.
 */
function Tile({ image, hiddenCount, onFileClick }: TileProps) {
  const [brokenUrl, setBrokenUrl] = useState('');
  const thumbnail = useThumbnail(image.url, image.mime);
  // Also the button's accessible label, which is why the image inside has an empty `alt`.
  const name = image.filename || 'image';
  return (
    <button
      type="button"
      title={name}
      aria-label={name}
      onClick={() => void openImage({ ...image, name }, onFileClick)}
      className="relative grid cursor-pointer place-items-center overflow-hidden focus-visible:after:absolute focus-visible:after:inset-0 focus-visible:after:rounded-8 focus-visible:after:border-2 focus-visible:after:border-accent"
    >
      {image.url === brokenUrl ? (
        <ImageOff size={24} className="text-ink-3" />
      ) : thumbnail === null ? (
        <span className="grid max-w-full justify-items-center gap-1.5 px-2 text-cap text-ink-2">
          <FileText size={24} />
          <span className="max-w-full truncate">{name}</span>
        </span>
      ) : (
        <img
          alt=""
          src={thumbnail}
          loading="lazy"
          decoding="async"
          className="absolute inset-0 size-full object-cover transition-transform motion-safe:hover:scale-102"
          onError={() => setBrokenUrl(image.url)}
        />
      )}
      {hiddenCount > 0 && (
        <span className="absolute inset-0 grid place-items-center bg-scrim text-page text-white">+{hiddenCount}</span>
      )}
    </button>
  );
}
