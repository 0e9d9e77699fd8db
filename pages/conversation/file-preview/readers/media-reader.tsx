import { Music } from 'lucide-react';
import { useState } from 'react';
import { cn } from '../../../shell/base/class-names.ts';
import { PreviewFailure } from '../formats/preview-failure.ts';
import type { PreviewSource } from '../preview-source.ts';

const PLAYLIST_MARK = '#EXTM3U';
const SNIFFED_BYTES = 8192;

export async function read(source: PreviewSource) {
  // Whatever the file is called, the browser plays a streaming playlist and requests the addresses in it.
  // A web address is a request already, and usually cannot be read from here.
  if (!/^https?:/i.test(source.address)) {
    const { bytes } = await source.head(SNIFFED_BYTES);
    if (new TextDecoder().decode(bytes).includes(PLAYLIST_MARK)) throw new PreviewFailure('unsupported');
  }
  return <MediaPlayer source={source} />;
}

/** The browser loads the file in byte ranges. Only the metadata shows whether it contains a picture. */
function MediaPlayer({ source }: { source: PreviewSource }) {
  const [soundOnly, setSoundOnly] = useState(false);
  // Reading the file distinguishes a missing file or an unreachable address from a damaged file.
  const explainFailure = (error: MediaError | null) =>
    source.head(1).then(() => source.fail(error?.message), source.fail);
  const player = { src: source.address, controls: true, controlsList: 'nodownload', 'aria-label': source.name };
  return (
    <div className={cn('flex h-full flex-col items-center justify-center gap-4 p-3', !soundOnly && 'bg-surface-3')}>
      {soundOnly ? (
        <>
          <div className="grid size-16 place-items-center rounded-16 bg-surface-3 text-ink-3">
            <Music size={28} />
          </div>
          <audio
            {...player}
            className="w-full max-w-md"
            onError={(event) => explainFailure(event.currentTarget.error)}
          />
        </>
      ) : (
        <video
          {...player}
          className="max-h-full max-w-full"
          onLoadedMetadata={(event) => setSoundOnly(event.currentTarget.videoWidth === 0)}
          onError={(event) => explainFailure(event.currentTarget.error)}
        />
      )}
    </div>
  );
}
