/*
 * Checks that `readSheets` shows cells as Excel does, and that it reports protected files as such.
 * Small workbooks are written when the module loads. `edited` swaps XML in their parts for the
 * format, font or formula that a case needs, and `shownIn` reads back the first cell's text. The
 * old binary workbooks have no such parts, so they are read as written or with changed bytes.
 */
import { utils, write } from '@e965/xlsx';
import { expect, test } from 'vitest';
import { OfficePackage } from './office-package.ts';
import { readSheets } from './workbook.ts';

/**
 * Excel's number for 28 April 1926, a Wednesday. A year of the last century reveals a format that
 * shows only two digits of it.
 */
const DAY = 9615;
// Written before anything is read, because reading changes the formats that the library writes.
const [newBook, oldBook, oldBookInEnglish] = (
  [
    ['xlsx', 'm/d/yy'],
    ['biff8', 'm/d/yy'],
    ['biff8', '[$-409]#,##0.0'],
  ] as const
).map(([bookType, z]) => {
  const sheet = { A1: { t: 'n', v: DAY, z }, '!ref': 'A1' };
  return new Uint8Array(write(utils.book_new(sheet, 'Sheet1'), { type: 'array', bookType }));
});

const commented = new Uint8Array(
  write(utils.book_new({ A1: { t: 'n', v: 1, c: [{ a: '李', t: '请核对' }] }, '!ref': 'A1' }, 'Sheet1'), {
    type: 'array',
  }),
);

/** The workbook with some texts in its parts replaced. */
async function edited(
  book: Uint8Array<ArrayBuffer> | undefined,
  ...edits: [part: string, from: RegExp, to: string][]
): Promise<Uint8Array<ArrayBuffer>> {
  const parts = await OfficePackage.open(book as Uint8Array<ArrayBuffer>);
  // A function as the replacement keeps dollar signs in format codes literal. Without the `g`
  // flag, a pattern changes its first match only.
  for (const [name, from, to] of edits) parts.changeText(name, (xml) => xml.replace(from, () => to));
  return parts.pack();
}

test('a part of a cell keeps its superscript and its strikethrough', async () => {
  const book = write(utils.book_new({ A1: { t: 's', v: 'x' }, '!ref': 'A1' }, 'Sheet1'), {
    type: 'array',
    bookSST: true,
  });
  const run = (format: string, text: string) => `<r><rPr>${format}</rPr><t>${text}</t></r>`;
  // The escaped ampersand is one character, so the stroke U+0336 has to follow it whole. The 8
  // gets none, because a value of 0 turns the strikethrough off.
  const runs = `${run('<vertAlign val="superscript"/>', '6')}${run('<strike/>', '&amp;9')}${run('<strike val="0"/>', '8')}`;
  const texts = `<r><t>3×10</t></r>${runs}`;
  const withRuns = await edited(new Uint8Array(book), ['xl/sharedStrings.xml', /<t>x<\/t>/, texts]);
  expect(await shownIn(withRuns, 'xlsx')).toBe('3×10⁶&\u03369\u03368');
});

test('a cell has its comment', async () => {
  expect((await readSheets(commented, 'xlsx'))[0]?.rows[0]?.[0]?.comment).toBe('请核对');
});

const shownIn = async (book: Uint8Array<ArrayBuffer>, extension: string) =>
  (await readSheets(book, extension))[0]?.rows[0]?.[0]?.text;

// Cases without a code name their format by number alone, which `UNWRITTEN_FORMATS` has to
// explain. For ten thousands, 9615 / 10 / 1000 is 0.9615, shown as 1.0万, while four inserted
// decimals without a comma give 9615 / 10000.
test.each([
  ['the number 14', '14', '1926/4/28'],
  ['the number 22', '22', '1926/4/28 0:00'],
  ['the number 31', '31', '1926年4月28日'],
  ['the number 57', '57', '1926年4月'],
  ['a text without quotation marks', '200', '1926年4月28日', 'yyyy年m月d日'],
  ['a currency sign', '200', '¥9,615.00', '¥#,##0.00'],
  ['one for ten thousands', '200', '1.0万', '0!.0,&quot;万&quot;'],
  ['another one for ten thousands', '200', '0.9615', '0\\.0000'],
  ['a number in a certain language', '200', '9,615.00', '[$-409]#,##0.00;[RED]\\-#,##0.00'],
  ['a currency of a certain language', '200', '¥9,615', '[$¥-804]#,##0'],
  ['a weekday', '200', '星期三', '[$-804]aaaa;@'],
  ['a date with its weekday', '200', '4/28(三)', 'm/d&quot;(&quot;aaa&quot;)&quot;'],
  ['the Chinese name of the general format', '200', '9615', '[DBNum2][$-804]G/通用格式'],
  ['a date with points', '200', '28.04.1926', 'dd.mm.yyyy;@'],
  ['a time with points and a fraction', '200', '1926.4.28 0.00.00.0', 'yyyy.m.d h.mm.ss.0'],
  ['a quoted text', '200', '4月', 'm&quot;月&quot;'],
])('a cell whose format is %s is shown as Excel shows it', async (_, id, shown, code = '') => {
  const numbered = await edited(newBook, ['xl/styles.xml', /numFmtId="14"/, `numFmtId="${id}"`]);
  // Some programs write the list without its optional attribute.
  const list = `<numFmts><numFmt numFmtId="${id}" formatCode="${code}"/>`;
  const book = code ? await edited(numbered, ['xl/styles.xml', /<numFmts[^>]*>/, list]) : numbered;
  expect(await shownIn(book, 'xlsx')).toBe(shown);
});

// The two sections of the first format differ only by colour and padding, so `isNegativeByColour`
// has to add a minus. In the others the negative section has a mark of its own, and must not get a
// second one.
test.each([
  ['by its colour alone', '-¥1,234.50', '¥#,##0.00_ ;[Red]¥#,##0.00\\ '],
  ['by colour and sign', '-1,234.50', '#,##0.00;[Red]-#,##0.00'],
  ['by brackets', '(1,234.50)', '#,##0.00_);[Red]\\(#,##0.00\\)'],
  ['by a word', '亏1234.5', '0.0;[Red]&quot;亏&quot;0.0'],
])('a loss that its format marks %s is no profit', async (_, shown, code) => {
  const book = await edited(
    newBook,
    ['xl/styles.xml', /numFmtId="14"/, 'numFmtId="200"'],
    ['xl/styles.xml', /<numFmts[^>]*>/, `<numFmts><numFmt numFmtId="200" formatCode="${code}"/>`],
    ['xl/worksheets/sheet1.xml', /<v>.*?<\/v>/, '<v>-1234.5</v>'],
  );
  expect((await shownIn(book, 'xlsx'))?.trim()).toBe(shown);
});

// 9.465 is stored as slightly less, so it is raised a little before rounding. 9.46499999999999 is
// not, since its 15 digits do not end in a 5. Nor is 99.995, where 16 shown digits would reveal
// the difference, or 0.5, which would no longer meet its condition. 20,500 is divided to 2.05, and
// gives 2.1 only because it was raised.
test.each([
  ['#,##0.00', 9.465, '9.47'],
  ['#,##0.00', 9.46499999999999, '9.46'],
  ['0%', 0.285, '29%'],
  ['0.00', -1.005, '-1.01'],
  ['0.0,', -1250, '-1.3'],
  ['#,##0.0#', 15, '15.0'],
  ['[$-409]#,##0.00', 1.045, '1.05'],
  ['0.00000000000000', 99.995, '99.99500000000000'],
  ['0!.0,&quot;万&quot;', 20_500, '2.1万'],
  ['[&lt;=0.5]0%;0.0', 0.5, '50%'],
  ['General&quot; kg&quot;', 12.5, '12.5 kg'],
  ['General&quot; kg&quot;;-General&quot; kg&quot;', -12.5, '-12.5 kg'],
  ['General;[Red]General', -12.5, '-12.5'],
])('the format %s shows %d as Excel does: %s', async (code, value, shown) => {
  const book = await edited(
    newBook,
    ['xl/styles.xml', /numFmtId="14"/, 'numFmtId="200"'],
    ['xl/styles.xml', /<numFmts[^>]*>/, `<numFmts><numFmt numFmtId="200" formatCode="${code}"/>`],
    ['xl/worksheets/sheet1.xml', /<v>.*?<\/v>/, `<v>${value}</v>`],
  );
  expect(await shownIn(book, 'xlsx')).toBe(shown);
});

// Both files store 0 for the same formula. Only `fullCalcOnLoad` tells whether that 0 is a result
// or was never calculated.
test.each([
  ['that was never calculated is shown itself', '=SUM(B1:B9)', '<calcPr calcId="124519" fullCalcOnLoad="1"/>'],
  ['whose result is zero shows the result', '0', '<calcPr calcId="191029"/>'],
])('a formula %s', async (_, shown, calculation) => {
  const book = await edited(
    newBook,
    ['xl/workbook.xml', /<\/sheets>/, `</sheets>${calculation}`],
    ['xl/worksheets/sheet1.xml', /<c .*<\/c>/, '<c r="A1"><f>SUM(B1:B9)</f><v>0</v></c>'],
  );
  expect(await shownIn(book, 'xlsx')).toBe(shown);
});

test('a cell whose font is struck out is marked, whatever its fill', async () => {
  const cells = [0, 1, 2].map((id) => `<c r="${'ABC'[id]}1" s="${id}"><v>1</v></c>`).join('');
  // Each cell format names fill 1, the place where `withStruckFills` puts its mark. If the file's
  // own number were kept, all three cells would count as struck out.
  const book = await edited(
    newBook,
    [
      'xl/styles.xml',
      /<fonts.*<\/fonts>/,
      '<fonts><font/><font><strike val="0"/></font><font><b/><strike/></font></fonts>',
    ],
    [
      'xl/styles.xml',
      /<cellXfs.*<\/cellXfs>/,
      `<cellXfs>${[0, 1, 2].map((id) => `<xf fontId="${id}" fillId="1"/>`).join('')}</cellXfs>`,
    ],
    ['xl/worksheets/sheet1.xml', /<c .*<\/c>/, cells],
  );
  const [sheet] = await readSheets(book, 'xlsx');
  expect(sheet?.rows[0]?.map((cell) => cell?.struckOut)).toEqual([false, false, true]);
});

test('an old workbook shows no currency that its format does not name', async () => {
  expect(await shownIn(oldBookInEnglish as Uint8Array<ArrayBuffer>, 'xls')).toBe('9,615.0');
});

// There is no styles part to add formats to, so this rests on the `dateNF` option.
test('a date in an old workbook has its century', async () => {
  expect(await shownIn(oldBook as Uint8Array<ArrayBuffer>, 'xls')).toBe('1926/4/28');
});

/** The old workbook with the record of an encryption in place of its author's name. */
function encrypted(...record: number[]): Uint8Array<ArrayBuffer> {
  const book = Buffer.from(oldBook as Uint8Array<ArrayBuffer>);
  // A record begins with two bytes for its type and two for its length. Only the type changes,
  // from 0x5c to 0x2f; the length stays 0x70, so that the records behind it are still found.
  // Without such a record, `indexOf` gives -1 and `set` throws.
  book.set([0x2f, 0, 0x70, 0, ...record], book.indexOf(Buffer.of(0x5c, 0, 0x70, 0)));
  return new Uint8Array(book);
}

test.each([
  ['an old workbook with a password', 'xls', async () => encrypted(0, 0, 1, 2, 3, 4)],
  [
    'an old workbook whose encryption the library does not know',
    'xls',
    async () => encrypted(1, 0, 2, 0, 2, 0, 0, 0, 0, 0, 40, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0x68, 0, 0),
  ],
  [
    'an OpenDocument workbook with a password',
    'ods',
    async () => {
      const book = write(utils.book_new({ '!ref': 'A1' }, 'Sheet1'), { type: 'array', bookType: 'ods' });
      const manifest = '<manifest:manifest><manifest:encryption-data/>';
      return edited(new Uint8Array(book), ['META-INF/manifest.xml', /.*/s, manifest]);
    },
  ],
])('%s is protected, not damaged', async (_, extension, file) => {
  // `readSheets` takes this reason from the words of the library's error, so a message without
  // "password" or "encrypt" fails here.
  await expect(readSheets(await file(), extension)).rejects.toMatchObject({ reason: 'protected' });
});

test('the start of a long CSV file is shown without its last, cut row', async () => {
  // The cut falls inside 李, which has three bytes in UTF-8. Everything after the last line break
  // is dropped, so two rows remain.
  const start = new TextEncoder().encode('订单,客户\n1,张三\n2,李').slice(0, -1);
  const [sheet] = await readSheets(start, 'csv', false);
  expect(sheet?.rows.map(([, customer]) => customer?.text)).toEqual(['客户', '张三']);
  expect(sheet?.complete).toBe(false);
});
