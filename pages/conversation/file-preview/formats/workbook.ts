import { type CellObject, type Range, read, SSF, utils, type WorkBook, type WorkSheet } from '@e965/xlsx';
import { fieldsOf } from '@velmor/shared/is-record';
import { decodeText } from '@velmor/shared/text-encoding';
import { OfficePackage } from './office-package.ts';
import { PreviewFailure } from './preview-failure.ts';
import { withSigns } from './run-signs.ts';
import { isZip } from './zip-archive.ts';

const MAX_ROWS = 5000;
const MAX_COLUMNS = 100;
const NUMBER = /^[-+]?[\d,.]+%?$/;
/** One more row than is shown, to detect that the sheet continues. */
const OPTIONS = {
  dense: true,
  sheetRows: MAX_ROWS + 1,
  cellHTML: false,
  cellNF: true,
  sheetStubs: true,
  // Without the styles, the library does not tell which rows and columns are hidden.
  cellStyles: true,
};
/** The library tells only the fill of a cell. It isn't shown, so it can carry this mark. */
const STRUCK_OUT = 'struck-out';
const STRIKE = /<strike(?! val="(?:0|false)")/;
/** The format of the system's short date. The library's own shows 1926 and 2026 alike. */
const SHORT_DATE = 'yyyy/m/d';
/** Formats that a workbook names by number alone. Those from 27 on are the ones of a Chinese Excel. */
const UNWRITTEN_FORMATS = {
  14: SHORT_DATE,
  22: `${SHORT_DATE} h:mm`,
  31: 'yyyy年m月d日',
  32: 'h时mm分',
  33: 'h时mm分ss秒',
  ...Object.fromEntries([27, 36, 50, 52, 57].map((id) => [id, 'yyyy年m月'])),
  ...Object.fromEntries([28, 29, 51, 53, 54, 58].map((id) => [id, 'm月d日'])),
};

/** Such as 0!.0,"万", by which Chinese workbooks show ten thousands: the point stands between the digits as a text. */
const INSERTED_POINT = /^[#0]+(?:[!\\]\.|"\.")(0+)(,*)(?:"([^"]*)")?$/;

/** Of the 15 digits that Excel keeps, the last one that is not 0 is a 5. */
const HALF = /5[0.]*(?:e|$)/;
const MAX_DIGITS = 15;

/**
 * The library takes the mere language "[$-409]" for a dollar sign, ignores what follows "General", and does not know the
 * Chinese weekday "aaaa" nor the name that a Chinese Excel has for "General".
 */
const MISREAD_FORMAT = /\[\$-|a{3}|通用格式|general./i;
const FORMAT_PARTS = /"[^"]*"|\\.|\[[^\]]*\]|a{3,4}|G\/"?通用格式"?|General|\.(?!0)/gi;

const COLOUR = /\[(?:black|blue|cyan|green|magenta|red|white|yellow|color ?\d+)\]/gi;
const PADDING = /_.|\\? /g;

/** What the library says of a workbook with a password, and of an encryption that it does not know. */
const ENCRYPTED = /password|encrypt/i;

interface BookSettings {
  /** Old workbooks of a Mac count days from 1904. */
  date1904?: boolean | undefined;
  /** Whether Excel is to calculate all formulas when it opens the workbook. Programs then store 0 as their results. */
  uncalculated?: boolean;
}

interface SheetCell {
  /** The value as the cell's format shows it. */
  text: string;
  numeric?: boolean;
  struckOut?: boolean;
  comment?: string;
  rowSpan?: number;
  colSpan?: number;
}

export interface Sheet {
  name: string;
  columns: string[];
  /** Null for a cell that a merged one covers. */
  rows: (SheetCell | null)[][];
  /** Whether each column or row is hidden. A filter hides rows, too. The lists may be shorter than the sheet. */
  hidden: { columns: boolean[]; rows: boolean[] };
  complete: boolean;
}

/**
 * The visible sheets of a workbook, or the one table of a CSV or TSV file.
 * @param complete False for the start of a longer CSV or TSV file.
 */
export async function readSheets(bytes: Uint8Array<ArrayBuffer>, extension: string, complete = true): Promise<Sheet[]> {
  const book = await workbookOf(bytes, extension, complete).catch((error: unknown) => {
    throw ENCRYPTED.test(String(error)) ? new PreviewFailure('protected', { cause: error }) : error;
  });
  const { SheetNames, Sheets, Workbook } = book;
  // The library's types lack "CalcPr".
  const { fullCalcOnLoad } = fieldsOf(fieldsOf(Workbook).CalcPr);
  const settings = { ...Workbook?.WBProps, uncalculated: fullCalcOnLoad === '1' || fullCalcOnLoad === 'true' };
  return SheetNames.filter((_, index) => !Workbook?.Sheets?.[index]?.Hidden)
    .map((name) => sheetOf(name, Sheets[name], settings))
    .map((sheet) => ({ ...sheet, complete: sheet.complete && complete }));
}

async function workbookOf(bytes: Uint8Array<ArrayBuffer>, extension: string, complete: boolean): Promise<WorkBook> {
  const isCompoundFile = bytes[0] === 0xd0 && bytes[1] === 0xcf;
  if (isZip(bytes)) {
    const book = await OfficePackage.open(bytes);
    book.changeText('xl/styles.xml', (xml) => withFormats(withStruckFills(xml)));
    book.changeText('xl/sharedStrings.xml', withRunSigns);
    return read(book.pack(), { ...OPTIONS, dateNF: SHORT_DATE });
  }
  // A protected workbook of the newer formats is wrapped in a compound file.
  if (isCompoundFile && /^xls.$/.test(extension)) throw new PreviewFailure('protected');
  if (isCompoundFile) return read(bytes, { ...OPTIONS, dateNF: SHORT_DATE });
  const start = decodeText(bytes, complete);
  const text = complete ? start : start.slice(0, start.lastIndexOf('\n') + 1);
  if (text.includes('\0') || /^(?:xls.|ods)$/.test(extension)) throw new Error('The file is no workbook');
  // Raw, so that "007" and long ids stay as they are written. Many systems export HTML tables as ".xls".
  return read(extension === 'xls' ? text : withSeparatorLine(text, extension), {
    ...OPTIONS,
    type: 'string',
    raw: true,
  });
}

/** Gives every cell with a struck-out font a fill that says so, and no fill to the others. */
function withStruckFills(styles: string): string {
  const fonts = /<fonts[\s>].*?<\/fonts>/s.exec(styles)?.[0] ?? '';
  const isStruck = Array.from(fonts.matchAll(/<font(?:\s[^>]*)?(?:\/>|>.*?<\/font>)/gs), ([font]) => STRIKE.test(font));
  if (!isStruck.includes(true)) return styles;
  return styles
    .replace(
      /<fills[\s>].*?<\/fills>/s,
      `<fills><fill/><fill><patternFill patternType="${STRUCK_OUT}"/></fill></fills>`,
    )
    .replace(/<cellXfs[\s>].*?<\/cellXfs>/s, (formats) =>
      formats.replace(/<xf\s[^>]*/g, (format) => {
        const font = Number(/\sfontId="(\d+)"/.exec(format)?.[1] ?? 0);
        return format.replace(/\sfillId="\d+"/, '').replace('<xf', `<xf fillId="${isStruck[font] ? 1 : 0}"`);
      }),
    );
}

/** For cells in which only a part of the text has another format. */
function withRunSigns(texts: string): string {
  return texts.replace(/(<r>\s*<rPr>)(.*?)(<\/rPr>\s*<t[^>]*>)([^<]*)/gs, (_, start, format: string, end, text) => {
    const [, place] = /<vertAlign val="(super|sub)script"/.exec(format) ?? [];
    const position = place ? (place === 'super' ? 'above' : 'below') : undefined;
    return start + format + end + withSigns(text, { position, struckOut: STRIKE.test(format) });
  });
}

function withFormats(styles: string): string {
  const added = Object.entries(UNWRITTEN_FORMATS).map(
    ([id, code]) => `<numFmt numFmtId="${id}" formatCode="${code}"/>`,
  );
  // The workbook's own formats come later in the list, and so hold over these.
  const list = /<numFmts(?![^>]*\/>)/.test(styles)
    ? styles.replace(/<numFmts[^>]*>/, `$&${added.join('')}`)
    : styles.replace(/<styleSheet[^>]*>/, `$&<numFmts>${added.join('')}</numFmts>`);
  return list.replace(/(?<=formatCode=")[^"]*/g, quotedWords);
}

/** Excel accepts a format such as "yyyy年m月d日" without quotation marks, but the library would show a bare number. */
function quotedWords(code: string): string {
  const parts = /&quot;.*?&quot;|\\.|\[[^\]]*\]|上午\/下午|[^\0-\x7f]+/g;
  return code.replace(parts, (part) => (/^[^\0-\x7f]+$/.test(part) ? `&quot;${part}&quot;` : part));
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

function sheetOf(name: string, sheet: WorkSheet = {}, settings: BookSettings = {}): Sheet {
  const data: (CellObject | undefined)[][] = sheet['!data'] ?? [];
  // The stated range often includes thousands of cells that are only formatted.
  const lengths = Array.from(data, (row = []) => row.findLastIndex((cell) => cellOf(cell, settings).text !== '') + 1);
  const height = lengths.findLastIndex((length) => length > 0) + 1;
  const width = lengths.reduce((widest, length) => Math.max(widest, length), 0);
  const columns = Array.from({ length: Math.min(width, MAX_COLUMNS) }, (_, column) => utils.encode_col(column));
  const rows = Array.from({ length: Math.min(height, MAX_ROWS) }, (_, row) =>
    columns.map((_, column) => withComment(data[row]?.[column], settings)),
  );
  for (const range of sheet['!merges'] ?? []) merge(rows, range);
  const isHidden = (line: { hidden?: boolean } | undefined) => line?.hidden === true;
  const hidden = {
    columns: Array.from(sheet['!cols'] ?? [], isHidden),
    rows: Array.from(sheet['!rows'] ?? [], isHidden),
  };
  return { name, columns, rows, hidden, complete: height <= MAX_ROWS && width <= MAX_COLUMNS };
}

function withComment(cell: CellObject | undefined, settings: BookSettings): SheetCell {
  const shown = cellOf(cell, settings);
  return cell?.c?.length ? { ...shown, comment: cell.c.map(({ t }) => t).join('\n') } : shown;
}

function cellOf(cell: CellObject | undefined, settings: BookSettings): SheetCell {
  if (!cell) return { text: '' };
  // A program that writes a formula may not have calculated it.
  const isCalculated = !(settings.uncalculated && cell.f && cell.v === 0);
  if (cell.t === 'z' || cell.v === undefined || !isCalculated) return { text: cell.f ? `=${cell.f}` : '' };
  const rounded = withRoundedHalf(cell);
  const shown = withInsertedPoint(rounded) ?? withReadableFormat(rounded, settings) ?? rounded.w ?? String(cell.v);
  const text = isNegativeByColour(cell) ? `-${shown.trimStart()}` : shown;
  const struckOut = fieldsOf(cell.s).patternType === STRUCK_OUT;
  return { text, numeric: cell.t === 'n' || NUMBER.test(text), struckOut };
}

/** Whether only the colour, which is not shown here, tells the number from a positive one: "0.00;[Red]0.00". */
function isNegativeByColour({ t, v, z }: CellObject): boolean {
  if (t !== 'n' || Number(v) >= 0) return false;
  const [positive = '', negative = ''] = String(z).split(';');
  const uncoloured = negative.replace(COLOUR, '');
  return (
    uncoloured !== negative && uncoloured.replace(PADDING, '') === positive.replace(COLOUR, '').replace(PADDING, '')
  );
}

/**
 * Excel rounds a decimal half away from zero. The library rounds the binary number, which is a little less than 9.465,
 * and so gets a slightly larger one.
 */
function withRoundedHalf(cell: CellObject): CellObject {
  const { t, v, w, z } = cell;
  const code = String(z);
  const digits = t === 'n' ? Number(v).toPrecision(MAX_DIGITS) : '';
  // The condition of a format such as "[<=0.5]0%" has to meet the number itself.
  if (!HALF.test(digits) || SSF.is_date(code) || code.includes(String(v))) return cell;
  const larger = Number(digits) * (1 + 2 * Number.EPSILON);
  try {
    const text = SSF.format(code, larger);
    // A text that is not the library's comes from the file. With more digits, the difference would be seen.
    const isBetter = w === SSF.format(code, v) && text.replace(/\D/g, '').length <= MAX_DIGITS;
    return isBetter ? { ...cell, v: larger, w: text } : cell;
  } catch {
    // The library knows some formats for whole numbers only.
    return cell;
  }
}

/** The library shows a number of the wrong size. */
function withInsertedPoint({ t, v, z }: CellObject): string | undefined {
  const [, decimals = '', thousands = '', unit = ''] =
    (t === 'n' && INSERTED_POINT.exec(String(z).split(';')[0] ?? '')) || [];
  if (!decimals) return undefined;
  return (Number(v) / 10 ** decimals.length / 1000 ** thousands.length).toFixed(decimals.length) + unit;
}

function withReadableFormat({ t, v, z }: CellObject, settings: BookSettings): string | undefined {
  const code = String(z);
  // It fails at a point in a date that begins no fraction of a second, as in "dd.mm.yyyy".
  const hasDatePoint = code.includes('.') && SSF.is_date(code);
  if (t !== 'n' || !(hasDatePoint || MISREAD_FORMAT.test(code))) return undefined;
  const readable = code.replace(FORMAT_PARTS, (part) => {
    if (part === '.') return hasDatePoint ? '\\.' : part;
    if (part.startsWith('[$-')) return '';
    // The library takes a format that begins with this word for the word alone.
    if (/^G/i.test(part)) return '""General';
    if (!/^a/i.test(part)) return part;
    const weekday = '日一二三四五六'[SSF.parse_date_code(v, settings)?.q] ?? '';
    return part.length === 4 ? `"星期${weekday}"` : `"${weekday}"`;
  });
  const [, negative = ''] = readable.split(';');
  try {
    // The library would add a second sign.
    if (Number(v) < 0 && negative.includes('General')) return SSF.format(negative, -Number(v), settings);
    return SSF.format(readable, v, settings);
  } catch {
    // The format has another part that the library does not know. Then the cell shows its plain value.
    return undefined;
  }
}

function merge(rows: Sheet['rows'], { s: start, e: end }: Range): void {
  const first = rows[start.r]?.[start.c];
  const covered = rows.slice(start.r, end.r + 1);
  const [top] = covered;
  if (!first || !top) return;
  for (const row of covered) row.fill(null, start.c, end.c + 1);
  top[start.c] = { ...first, rowSpan: covered.length, colSpan: Math.min(end.c + 1, top.length) - start.c };
}
