import { type CellObject, type Range, read, SSF, utils, type WorkBook, type WorkSheet } from '@e965/xlsx';
import { uncompressedPackage } from './office-package.ts';
import { PreviewFailure } from './preview-failure.ts';
import { decodeText } from './text-encoding.ts';

const MAX_ROWS = 5000;
const MAX_COLUMNS = 100;
const NUMBER = /^[-+]?[\d,.]+%?$/;
const SHORT_DATE = /^\d{1,2}\/\d{1,2}\/\d\d(?!\d)/;
/** What is quoted, escaped or in brackets, the half of the day, or a single character beyond ASCII. */
const FORMAT_PIECE = /"[^"]*"|[\\_*].|\[[^\]]*\]|上午\/下午|(\P{ASCII})/gu;
/** One more row than is shown, to detect that the sheet continues. */
const OPTIONS = { dense: true, sheetRows: MAX_ROWS + 1, cellHTML: false, cellNF: true, sheetStubs: true };

interface SheetCell {
  /** The value as the cell's format shows it. */
  text: string;
  numeric?: boolean;
  rowSpan?: number;
  colSpan?: number;
}

export interface Sheet {
  name: string;
  columns: string[];
  /** Null for a cell that a merged one covers. */
  rows: (SheetCell | null)[][];
  complete: boolean;
}

/** The visible sheets of a workbook, or the one table of a CSV or TSV file. */
export async function readSheets(bytes: Uint8Array<ArrayBuffer>, extension: string): Promise<Sheet[]> {
  const workbook = await workbookOf(bytes, extension);
  const { SheetNames, Sheets, Workbook } = workbook;
  correctNumbers(workbook);
  return SheetNames.filter((_, index) => !Workbook?.Sheets?.[index]?.Hidden).map((name) => sheetOf(name, Sheets[name]));
}

async function workbookOf(bytes: Uint8Array<ArrayBuffer>, extension: string): Promise<WorkBook> {
  const isZip = bytes[0] === 0x50 && bytes[1] === 0x4b && bytes[2] === 3;
  const isCompoundFile = bytes[0] === 0xd0 && bytes[1] === 0xcf;
  if (isZip) return read(await uncompressedPackage(bytes), OPTIONS);
  // A protected workbook of the newer formats is wrapped in a compound file.
  if (isCompoundFile && /^xls.$/.test(extension)) throw new PreviewFailure('protected');
  if (isCompoundFile) return read(bytes, OPTIONS);
  const text = decodeText(bytes);
  if (text.includes('\0') || /^(?:xls.|ods)$/.test(extension)) throw new Error('The file is no workbook');
  // Raw, so that "007" and long ids stay as they are written. Many systems export HTML tables as ".xls".
  return read(extension === 'xls' ? text : withSeparatorLine(text, extension), {
    ...OPTIONS,
    type: 'string',
    raw: true,
  });
}

/** Without this line the library guesses the format, and takes a first cell such as "ID" or "<a>" for another one. */
function withSeparatorLine(text: string, extension: string): string {
  if (text.startsWith('sep=')) return text;
  // The texts in it may contain more commas than there are columns.
  if (extension === 'tsv') return `sep=\t\n${text}`;
  const [firstLine = ''] = text
    .slice(0, 4096)
    .replace(/"[^"]*"/g, '')
    .split(/[\r\n]/);
  const [separator] = [',', '\t', ';'].sort((a, b) => firstLine.split(b).length - firstLine.split(a).length);
  return `sep=${separator}\n${text}`;
}

/**
 * The library formats no number whose format contains an unknown character without quotes, such as "¥#,##0.00" or
 * "yyyy年m月d日". Excel shows these characters as they are, and programs that write workbooks seldom quote them.
 *
 * It also shows the standard date as "3/4/26". Excel shows it by the rules of the country, so the year goes first here.
 */
function correctNumbers({ Sheets, Workbook }: WorkBook): void {
  const options = { date1904: Workbook?.WBProps?.date1904 };
  const cells = Object.values(Sheets).flatMap((sheet) => sheet['!data'] ?? []);
  for (const cell of cells.flatMap((row: CellObject[] = []) => row)) {
    if (cell?.t !== 'n') continue;
    if (cell.w !== undefined) {
      cell.w = cell.w.replace(SHORT_DATE, () => SSF.format('yyyy/m/d', cell.v, options));
    } else if (cell.z) {
      const format = String(cell.z).replace(FORMAT_PIECE, (piece, unknown) => (unknown ? `"${piece}"` : piece));
      try {
        cell.w = SSF.format(format, cell.v, options);
      } catch {
        // The plain value is shown.
      }
    }
  }
}

function sheetOf(name: string, sheet: WorkSheet = {}): Sheet {
  const data: (CellObject | undefined)[][] = sheet['!data'] ?? [];
  // The stated range often includes thousands of cells that are only formatted.
  const lengths = Array.from(data, (row = []) => row.findLastIndex((cell) => cellOf(cell).text !== '') + 1);
  const height = lengths.findLastIndex((length) => length > 0) + 1;
  const width = lengths.reduce((widest, length) => Math.max(widest, length), 0);
  const columns = Array.from({ length: Math.min(width, MAX_COLUMNS) }, (_, column) => utils.encode_col(column));
  const rows = Array.from({ length: Math.min(height, MAX_ROWS) }, (_, row) =>
    columns.map((_, column) => cellOf(data[row]?.[column])),
  );
  for (const range of sheet['!merges'] ?? []) merge(rows, range);
  return { name, columns, rows, complete: height <= MAX_ROWS && width <= MAX_COLUMNS };
}

function cellOf(cell: CellObject | undefined): SheetCell {
  if (!cell) return { text: '' };
  // A program that writes a formula may not have calculated it.
  if (cell.t === 'z' || cell.v === undefined) return { text: cell.f ? `=${cell.f}` : '' };
  const text = cell.w ?? String(cell.v);
  return { text, numeric: cell.t === 'n' || NUMBER.test(text) };
}

function merge(rows: Sheet['rows'], { s: start, e: end }: Range): void {
  const first = rows[start.r]?.[start.c];
  const covered = rows.slice(start.r, end.r + 1);
  const [top] = covered;
  if (!first || !top) return;
  for (const row of covered) row.fill(null, start.c, end.c + 1);
  top[start.c] = { ...first, rowSpan: covered.length, colSpan: Math.min(end.c + 1, top.length) - start.c };
}
