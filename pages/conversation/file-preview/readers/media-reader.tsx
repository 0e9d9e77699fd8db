import { Music } from 'lucide-react';
import { useState } from 'react';
import { cn } from '../../../shell/base/class-names.ts';
import type { PreviewSource } from '../preview-source.ts';

export async function read(source: PreviewSource) {
  return <MediaPlayer source={source} />;
}

/** The browser streams the file by byte ranges. Only its metadata tells whether it has a picture. */
function MediaPlayer({ source }: { source: PreviewSource }) {
  const [soundOnly, setSoundOnly] = useState(false);
  // Reading the file tells a missing or empty one from a damaged one.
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
