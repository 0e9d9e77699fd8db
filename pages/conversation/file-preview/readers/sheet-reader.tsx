/*
 * Shows a workbook or a text table as HTML tables, one sheet at a time. The bytes go to a worker,
 * which replies either with the parsed sheets or with a reason for failure. The view then picks a
 * sheet by name and draws its rows in steps, with notices when only the start is shown or when
 * drawings were left out. Hidden rows and columns stay in the table but are collapsed, so row
 * numbers and spans keep matching the sheet.
 */
import { memo, useEffect, useState } from 'react';
import { cn } from '../../../shell/base/class-names.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { copyEmptyCells } from '../../markdown/copy-as-source.ts';
import { PreviewFailure } from '../formats/preview-failure.ts';
import type { Sheet } from '../formats/workbook.ts';
import type { WorkbookReply } from '../formats/workbook-worker.ts';
import { isZip, ZipArchive } from '../formats/zip-archive.ts';
import { GrowingList } from '../parts/growing-list.tsx';
import { PreviewNotice } from '../parts/preview-notice.tsx';
import type { PreviewSource } from '../preview-source.ts';

const ROWS_PER_STEP = 100;
/** An export may have hundreds of megabytes, and its first rows are enough. */
const MAX_TEXT_BYTES = 16 * 1024 * 1024;
/** The preview leaves these out. */
const DRAWINGS = /^xl\/(?:charts|diagrams|media)\/[^/]+$/;
const CELL = 'h-7 border-line border-r border-b px-2.5 py-1';
/**
 * Each use adds the edge it sticks to. The corner cell sticks to two edges and needs the highest
 * `z` to stay above both kinds of headings.
 */
const HEADING = `${CELL} sticky bg-surface-2 font-normal text-cap text-ink-3 select-none`;

/** A large workbook takes seconds to parse, so a worker does it. */
export async function read(source: PreviewSource) {
  // Text can be cut anywhere and still be shown, so only its start is read. Other formats are read
  // whole, and fail when they are too large.
  const isText = source.extension === 'csv' || source.extension === 'tsv';
  const { bytes, complete } = isText
    ? await source.head(MAX_TEXT_BYTES)
    : { bytes: await source.bytes(), complete: true };
  // The abort listener below would never run if the abort had come during the reading, and a
  // worker would start for nothing.
  source.signal.throwIfAborted();
  // This must come before `postMessage`, which takes the bytes away from this thread.
  const lacksDrawings = isZip(bytes) && new ZipArchive(bytes).entries.some(({ name }) => DRAWINGS.test(name));
  const worker = new Worker(new URL('../formats/workbook-worker.ts', import.meta.url), { type: 'module' });
  const { data } = await new Promise<MessageEvent<WorkbookReply>>((resolve, reject) => {
    // Rejecting also leads to `finally`, so closing the preview stops a parse that is still
    // running.
    source.signal.addEventListener('abort', () => reject(source.signal.reason));
    worker.onmessage = resolve;
    // Only for errors that the worker did not catch. Those it reports itself arrive as a normal
    // message with a `reason`.
    worker.onerror = ({ message }) => reject(new Error(message));
    // The second argument transfers the buffer instead of copying it. `bytes` is empty here
    // afterwards. `complete` tells the worker whether the text was cut.
    worker.postMessage([bytes, source.extension, complete], [bytes.buffer]);
  }).finally(() => worker.terminate());
  if ('reason' in data) throw new PreviewFailure(data.reason, { cause: data.cause });
  if (data.sheets.every(({ rows }) => rows.length === 0)) throw new PreviewFailure('blank');
  return <WorkbookView key="workbook" sheets={data.sheets} lacksDrawings={lacksDrawings} />;
}

function WorkbookView({ sheets, lacksDrawings }: { sheets: Sheet[]; lacksDrawings: boolean }) {
  const { t } = useTranslation();
  // The first sheet may be empty, so the view opens on the first one with rows. `read` has made
  // sure that there is one.
  const firstFilled = sheets.find(({ rows }) => rows.length > 0);
  // The state holds the name and not the sheet, so the choice survives when new `sheets` arrive.
  // If that name is gone, the line below falls back to the first filled sheet.
  const [shownName, setShownName] = useState(firstFilled?.name);
  const shown = sheets.find(({ name }) => name === shownName) ?? firstFilled;
  return (
    <div className="flex h-full flex-col">
      {shown?.rows.length ? (
        <SheetTable key={shown.name} sheet={shown} />
      ) : (
        <p className="grid flex-1 place-items-center text-ink-3 text-row">{t('filePreview.emptySheet')}</p>
      )}
      {!shown?.complete && <PreviewNotice>{t('filePreview.onlyStart')}</PreviewNotice>}
      {lacksDrawings && <PreviewNotice>{t('filePreview.drawingsMissing')}</PreviewNotice>}
      {sheets.length > 1 && (
        <div className="flex shrink-0 gap-1 overflow-x-auto border-line border-t p-1.5">
          {sheets.map((sheet) => (
            <button
              key={sheet.name}
              type="button"
              aria-pressed={sheet === shown}
              onClick={() => setShownName(sheet.name)}
              className="h-7 shrink-0 rounded-6 px-2.5 text-ink-2 text-row transition-colors hover:bg-hover aria-pressed:bg-accent-soft aria-pressed:text-accent-ink"
            >
              {sheet.name}
            </button>
          ))}
        </div>
      )}
    </div>
  );
}

function SheetTable({ sheet: { name, columns, rows, hidden } }: { sheet: Sheet }) {
  // A filter may hide thousands of rows one after the other. They take no space, so they are drawn with the next ones.
  const visibleRows = [...rows.keys()].filter((index) => !hidden.rows[index]);
  // Adding the same listener again does nothing.
  useEffect(() => document.addEventListener('copy', copyEmptyCells, { capture: true }), []);
  // `visibleRows[count]` is the first visible row that is not drawn yet. With rows 10 to 5009
  // hidden and a count of 100 it is 5100, so 5100 rows are drawn and 100 of them are visible. Past
  // the end it is undefined, and the slice takes all rows.
  return (
    <GrowingList step={ROWS_PER_STEP}>
      {(count) => (
        <table aria-label={name} className="w-max border-separate border-spacing-0 text-row tabular-nums">
          <colgroup>
            <col />
            {columns.map((column, index) => (
              <col key={column} className={cn(hidden.columns[index] && 'collapse')} />
            ))}
          </colgroup>
          <thead>
            <tr>
              <td className={cn(HEADING, 'top-0 left-0 z-2 min-w-9')} />
              {columns.map((column) => (
                <th key={column} scope="col" className={cn(HEADING, 'top-0 z-1 min-w-16')}>
                  {column}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {rows.slice(0, visibleRows[count]).map((cells, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a row is identified by its number.
              <SheetRow key={index} number={index + 1} cells={cells} columns={columns} hidden={hidden.rows[index]} />
            ))}
          </tbody>
        </table>
      )}
    </GrowingList>
  );
}

interface SheetRowProps {
  number: number;
  /**
   * Matched to `columns` by index. A missing cell gets no `td`, so that a neighbour's `rowSpan` or
   * `colSpan` can cover its place.
   */
  cells: Sheet['rows'][number];
  columns: string[];
  hidden: boolean | undefined;
}

/**
 * Each step renders the whole table again. The rows already drawn get the same `cells` and
 * `columns` objects as before, so `memo` skips them and only the added rows cost time. Building
 * new arrays for these props on each render would undo that.
 */
const SheetRow = memo(function SheetRow(props: SheetRowProps) {
  return (
    <tr className={cn(props.hidden && 'collapse')}>
      <th scope="row" className={`${HEADING} left-0`}>
        {props.number}
      </th>
      {props.cells.map(
        (cell, index) =>
          cell && (
            <td
              key={props.columns[index]}
              rowSpan={cell.rowSpan}
              colSpan={cell.colSpan}
              className={cn(
                CELL,
                'max-w-96 whitespace-pre-wrap wrap-break-word',
                cell.numeric && 'text-right',
                cell.struckOut && 'line-through',
                // The corner that marks a comment in Excel.
                cell.comment && 'bg-[linear-gradient(225deg,var(--bad)_6px,transparent_6px)]',
              )}
              title={cell.comment}
            >
              {cell.text}
            </td>
          ),
      )}
    </tr>
  );
});
