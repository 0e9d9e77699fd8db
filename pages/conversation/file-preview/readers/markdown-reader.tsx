import { decodeText } from '@velmor/shared/text-encoding';
import { useEffect, useRef } from 'react';
import { refreshLocalImages } from '../../markdown/local-pictures.ts';
import { MarkdownView } from '../../markdown/markdown-view.tsx';
import { WorkingDirContext } from '../../markdown/working-dir-context.ts';
import type { PreviewSource } from '../preview-source.ts';

/** A longer document would freeze the page while it is laid out. */
const MAX_RENDERED_BYTES = 512 * 1024;

const PICTURE_REFRESH_MS = 1000;

/** The settings at the start of a document. As Markdown, their last line is a heading. */
const FRONT_MATTER = /^---[^\S\n]*\n(?=[\w-]+[^\S\n]*:)[\s\S]*?\n(?:---|\.\.\.)[^\S\n]*(?:\n|$)/;

export async function read(source: PreviewSource) {
  const { bytes, complete } = await source.head(MAX_RENDERED_BYTES);
  const text = decodeText(bytes).replace(/\r\n/g, '\n').replace(FRONT_MATTER, '');
  if (!complete || text.trim() === '') return (await import('./text-reader.tsx')).read(source);
  return <MarkdownDocument key="markdown" text={text} folder={source.localPath.replace(/[^\\/]*$/, '')} />;
}

function MarkdownDocument({ text, folder }: { text: string; folder: string }) {
  const root = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // The pictures' files change without the document's.
    const refresh = () => !document.hidden && root.current && refreshLocalImages(root.current);
    const timer = setInterval(refresh, PICTURE_REFRESH_MS);
    return () => clearInterval(timer);
  }, []);
  return (
    <div ref={root} className="h-full overflow-y-auto px-5 py-4">
      <WorkingDirContext value={folder}>
        <MarkdownView source={text} className="mx-auto max-w-4xl" blockRemotePictures />
      </WorkingDirContext>
    </div>
  );
}
