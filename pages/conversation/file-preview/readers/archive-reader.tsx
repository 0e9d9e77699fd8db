/*
 * Lists what a ZIP archive contains, without showing any entry's content. The whole file is read
 * and handed to `ZipArchive`, whose entries are sorted once by name before the view is built. The
 * view draws the rows in steps of 200 and puts a summary below them. Folders and files share one
 * list, and the trailing slash in a name decides which of the two an entry is.
 */
import { File, Folder } from 'lucide-react';
import { formatByteSize } from '../../../settings/model/updater-byte-size.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { PreviewFailure } from '../formats/preview-failure.ts';
import { ZipArchive, type ZipEntry } from '../formats/zip-archive.ts';
import { GrowingList } from '../parts/growing-list.tsx';
import { PreviewNotice } from '../parts/preview-notice.tsx';
import type { PreviewSource } from '../preview-source.ts';

const ROWS_PER_STEP = 200;

/** Shows the list of files. Nothing is unpacked. */
export async function read(source: PreviewSource) {
  const { entries, unpackedSize } = new ZipArchive(await source.bytes());
  if (entries.length === 0) throw new PreviewFailure('blank');
  // With `numeric`, digits compare as numbers, so "page2" comes before "page10".
  const { compare } = new Intl.Collator(undefined, { numeric: true });
  return <ArchiveList entries={entries.toSorted((a, b) => compare(a.name, b.name))} unpackedSize={unpackedSize} />;
}

function ArchiveList({ entries, unpackedSize }: { entries: ZipEntry[]; unpackedSize: number }) {
  const { t } = useTranslation();
  // Folders have entries of their own here, so they are left out of the number in the summary.
  const fileCount = entries.filter((entry) => !isFolder(entry)).length;
  return (
    <div className="flex h-full flex-col">
      <GrowingList step={ROWS_PER_STEP}>
        {(count) => (
          <ul className="py-2">
            {entries.slice(0, count).map((entry) => (
              <ArchiveRow key={`${entry.offset}:${entry.name}`} entry={entry} />
            ))}
          </ul>
        )}
      </GrowingList>
      <PreviewNotice>
        {t('filePreview.archiveSummary', { n: fileCount, size: formatByteSize(unpackedSize) })}
      </PreviewNotice>
    </div>
  );
}

function ArchiveRow({ entry }: { entry: ZipEntry }) {
  const Icon = isFolder(entry) ? Folder : File;
  return (
    <li title={entry.name} className="flex h-6.5 items-center gap-2 px-4 text-row">
      <Icon size={14} className="shrink-0 text-ink-3" />
      <span className="flex-1 truncate [text-autospace:no-autospace]">{entry.name}</span>
      {!isFolder(entry) && <span className="text-cap text-ink-3 tabular-nums">{formatByteSize(entry.size)}</span>}
    </li>
  );
}

/**
 * ZIP marks a folder by a slash at the end of its name.
 */
function isFolder({ name }: ZipEntry): boolean {
  return name.endsWith('/');
}
