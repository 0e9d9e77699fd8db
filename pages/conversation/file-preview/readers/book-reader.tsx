/*
 * Shows a book one chapter at a time, with buttons and a menu to move between chapters. The
 * archive is opened and its chapter list read before the view exists, so the view starts with at
 * least one chapter. From then on the chapter index is what everything follows: it gives the path,
 * the path triggers loading, and the loaded element goes into the frame. A link inside a chapter
 * changes the same index.
 */
import { Select } from 'antd';
import { ChevronLeft, ChevronRight } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from '../../../shell/base/translation.ts';
import { CenteredSpinner } from '../../../shell/kit/centered-spinner.tsx';
import { IconButton } from '../../../shell/kit/icon-button.tsx';
import { type Chapter, chapterBodyOf, chaptersOf, resolveInBook } from '../formats/book.ts';
import { ZipArchive } from '../formats/zip-archive.ts';
import { DocumentFrame, FLOWING_STYLES } from '../parts/document-frame.tsx';
import type { PreviewSource } from '../preview-source.ts';

export async function read(source: PreviewSource) {
  const archive = new ZipArchive(await source.bytes());
  const chapters = await chaptersOf(archive);
  if (chapters.length === 0) throw new Error('The book has no chapters');
  return <BookView source={source} archive={archive} chapters={chapters} />;
}

function BookView({ source, archive, chapters }: { source: PreviewSource; archive: ZipArchive; chapters: Chapter[] }) {
  const { t } = useTranslation();
  const [index, setIndex] = useState(0);
  const [body, setBody] = useState<Element>();
  const path = chapters[index]?.path ?? '';

  useEffect(() => {
    // Chapters load asynchronously, so a slow one could arrive after the reader has moved on. The
    // flag drops such a late result. Until the new chapter arrives, the previous one stays in
    // view, and the spinner shows only before the first.
    let left = false;
    chapterBodyOf(archive, path).then((loaded) => left || setBody(loaded), source.fail);
    return () => {
      left = true;
    };
  }, [source, archive, path]);

  // The address is resolved relative to the current chapter's path and compared with the chapter
  // list. A target that is not a chapter gives -1 and the click does nothing.
  function followLink(address: string): void {
    const target = chapters.findIndex((chapter) => chapter.path === resolveInBook(address, path));
    if (target >= 0) setIndex(target);
  }

  return (
    <div className="flex h-full flex-col">
      <div className="min-h-0 flex-1">
        {body ? (
          <DocumentFrame title={source.name} content={body} styles={FLOWING_STYLES} onRelativeLink={followLink} />
        ) : (
          <CenteredSpinner />
        )}
      </div>
      <nav className="flex shrink-0 items-center justify-center gap-1 border-line border-t p-1.5">
        <IconButton
          size={28}
          title={t('filePreview.previousChapter')}
          disabled={index === 0}
          onClick={() => setIndex(index - 1)}
        >
          <ChevronLeft size={16} />
        </IconButton>
        <Select
          size="small"
          aria-label={t('filePreview.chapter')}
          className="min-w-0 max-w-80 flex-1"
          value={index}
          options={chapters.map(({ title }, value) => ({ value, label: title }))}
          onChange={setIndex}
        />
        <IconButton
          size={28}
          title={t('filePreview.nextChapter')}
          disabled={index === chapters.length - 1}
          onClick={() => setIndex(index + 1)}
        >
          <ChevronRight size={16} />
        </IconButton>
      </nav>
    </div>
  );
}
