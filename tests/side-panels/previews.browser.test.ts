/*
 * Opens sample files in a preview window driven by Playwright and checks what a user then sees,
 * can copy, or is told. The constants and small functions at the top are fragments of Office XML.
 * A test splices them into a fixture with edited(), which takes one function per part of the zip,
 * and passes the result to show(). The test then looks in the page for what the window draws
 * itself and in the frame for documents shown there. Steps within a test share one window and one
 * folder, so a later file can refer to an earlier one and the order of the calls matters.
 */
import { once } from 'node:events';
import { readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { previewWindow } from './testing/preview-window.ts';
import { bookOf, fixture, inGbk, mailOf, PLATE_DXF, PYRAMID_OBJ, sound } from './testing/sample-files.ts';
import { blanks, edited, zipOf } from './testing/zip-writer.ts';

/**
 * The headings of two notices. They are compared as whole strings, so a change of wording in the
 * app has to be repeated here.
 */
const DAMAGED = '无法预览此文件';
const TOO_LARGE = '文件过大，无法预览';
/**
 * Serves twice: whole, as a font that must be shown, and cut in half, as one that must be refused.
 */
const FONT = readFileSync(join(import.meta.dirname, '../../node_modules/katex/dist/fonts/KaTeX_Main-Regular.ttf'));
/**
 * Goes into the slide master, from where it has to appear once on each of the two slides.
 * BACKGROUND_SHAPE is made from this string by replacing its opening tag and its closing p:spPr
 * tag, so both must keep this exact spelling.
 */
const MASTER_SHAPE = `<p:sp><p:nvSpPr><p:cNvPr id="9" name="logo"/><p:nvPr/></p:nvSpPr><p:spPr><a:xfrm><a:off x="0" y="0"/>
  <a:ext cx="2000000" cy="500000"/></a:xfrm></p:spPr><p:txBody><a:p><a:r><a:t>公司标志</a:t></a:r></a:p></p:txBody></p:sp>`;
/** A shape that is filled with the background of the slide. */
const BACKGROUND_SHAPE = MASTER_SHAPE.replace('<p:sp>', '<p:sp useBgFill="1">').replace(
  '</p:spPr>',
  '<a:prstGeom prst="rect"/>$&<p:style><a:fillRef idx="1"><a:srgbClr val="FFFFFF"/></a:fillRef></p:style>',
);
/** A text with a formula, as PowerPoint writes it: the second version is a picture of the first. */
const FORMULA = `<mc:AlternateContent><mc:Choice Requires="a14"/><mc:Fallback><p:sp><p:nvSpPr><p:cNvPr id="50" name=""/>
  <p:cNvSpPr/><p:nvPr/></p:nvSpPr><p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="900000" cy="900000"/></a:xfrm>
  <a:blipFill><a:blip r:embed="rId1"/><a:stretch/></a:blipFill></p:spPr></p:sp></mc:Fallback></mc:AlternateContent>`;
/** A picture that is not in the file. */
const LINKED_PICTURE = `<p:pic><p:nvPicPr><p:cNvPr id="55" name=""/><p:cNvPicPr/><p:nvPr/></p:nvPicPr><p:blipFill>
  <a:blip r:link="rId99"/></p:blipFill><p:spPr/></p:pic>`;
/**
 * The empty p:spPr gives the footer no place of its own, so it must get one through its
 * placeholder. The field carries a stored text, 第7页, and the test waits for exactly that text.
 */
const FOOTER = `<p:sp><p:nvSpPr><p:cNvPr id="51" name=""/><p:cNvSpPr/><p:nvPr><p:ph type="ftr" idx="11"/></p:nvPr></p:nvSpPr>
  <p:spPr/><p:txBody><a:bodyPr/><a:p><a:r><a:t>内部资料</a:t></a:r><a:fld id="{0}" type="slidenum"><a:rPr lang="zh-CN"/><a:t>第7页</a:t></a:fld></a:p></p:txBody></p:sp>`;
/**
 * The colour is the handle by which the tests find this shape, as it has no text: 12, 34 and 56 in
 * hexadecimal are 18, 52 and 86, hence the selector with rgba(18,52,86,1).
 */
const DECISION = `<p:sp><p:nvSpPr><p:cNvPr id="52" name=""/><p:cNvSpPr/><p:nvPr/></p:nvSpPr><p:spPr><a:xfrm>
  <a:off x="0" y="900000"/><a:ext cx="900000" cy="900000"/></a:xfrm><a:prstGeom prst="flowChartDecision"><a:avLst/>
  </a:prstGeom><a:solidFill><a:srgbClr val="123456"/></a:solidFill></p:spPr><p:txBody><a:bodyPr/><a:p/></p:txBody></p:sp>`;
/**
 * The place holds both the box of the group on the outside (off, ext) and the units its children
 * are measured in (chOff, chExt). A shape may itself be a group, which is how GROUPED_DECISION
 * nests two.
 */
const groupOf = (
  place: string,
  shape: string,
) => `<p:grpSp><p:nvGrpSpPr><p:cNvPr id="54" name=""/><p:cNvGrpSpPr/><p:nvPr/>
  </p:nvGrpSpPr><p:grpSpPr><a:xfrm>${place}</a:xfrm></p:grpSpPr>${shape}</p:grpSp>`;
/** The same shape at the same place, in a group whose inner units are thousandths. */
const GROUPED_DECISION = groupOf(
  '<a:off x="0" y="900000"/><a:ext cx="900000" cy="900000"/><a:chOff x="0" y="0"/><a:chExt cx="1000" cy="1000"/>',
  groupOf(
    '<a:off x="0" y="0"/><a:ext cx="1000" cy="1000"/><a:chOff x="0" y="900000"/><a:chExt cx="900000" cy="900000"/>',
    DECISION,
  ),
);
/**
 * Used on the slide and, with another text, on its layout. The shared idx of 7 is what links the
 * two placeholders. The text has no size of its own, so it depends on inherited styles. A second,
 * empty a:pPr and an empty run follow the text, and the bullet of the first a:pPr must still be
 * shown.
 */
const content = (
  text: string,
) => `<p:sp><p:nvSpPr><p:cNvPr id="53" name=""/><p:cNvSpPr/><p:nvPr><p:ph idx="7"/></p:nvPr>
  </p:nvSpPr><p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="9000000" cy="5000000"/></a:xfrm></p:spPr><p:txBody><a:bodyPr/>
  <a:lstStyle/><a:p><a:pPr><a:buChar char="&#x2022;"/></a:pPr><a:r><a:t>${text}</a:t></a:r><a:pPr/><a:r><a:t/></a:r></a:p></p:txBody></p:sp>`;
/**
 * Sizes are in hundredths of a point, so this is 40 points for the first level of body text. The
 * test notices it by the height of the text.
 */
const TEXT_STYLES = '<p:txStyles><p:bodyStyle><a:lvl1pPr><a:defRPr sz="4000"/></a:lvl1pPr></p:bodyStyle></p:txStyles>';
/**
 * The second paragraph has a line height of at least 3200 twentieths of a point, which is 160
 * points, in a box that is only 60 points high. The text must keep that height instead of being
 * squeezed into the box.
 */
const TEXT_BOX = `<w:p><w:r><w:pict><v:rect xmlns:v="urn:schemas-microsoft-com:vml" style="width:200pt;height:60pt">
  <v:textbox><w:txbxContent><w:p><w:r><w:t>文本框里的字</w:t></w:r></w:p><w:p><w:pPr><w:spacing w:line="3200" w:lineRule="atLeast"/></w:pPr>
  <w:r><w:t>比文本框高的字</w:t></w:r></w:p></w:txbxContent></v:textbox></v:rect></w:pict></w:r></w:p>`;
/**
 * The margin of 10 points is the same for each box, and the place decides what it is measured
 * from: the text column or the edge of the page.
 */
const placedBox = (place: string, text: string) => `<w:p><w:r><w:pict xmlns:v="urn:schemas-microsoft-com:vml">
  <v:rect style="position:absolute;margin-left:10pt;width:100pt;height:20pt;${place}"><v:textbox><w:txbxContent><w:p><w:r>
  <w:t>${text}</w:t></w:r></w:p></w:txbxContent></v:textbox></v:rect></w:pict></w:r></w:p>`;
/**
 * The fill is a colour followed by a number in brackets, and the text is white. White text is only
 * legible on its fill, so where the fill is not drawn, the text must not stay white. The prefix v
 * is not declared here; PROCESS declares it on the w:pict around each shape.
 */
const stepOf = (shape: string, text: string) => `<v:${shape} style="width:200pt;height:60pt" fillcolor="#5b9bd5 [3204]">
  <v:textbox><w:txbxContent><w:p><w:r><w:rPr><w:color w:val="FFFFFF"/></w:rPr><w:t>${text}</w:t></w:r></w:p></w:txbxContent>
  </v:textbox></v:${shape}>`;
/** Steps of a process, as Word writes them: a rounded one, a plain one, two in a group, and a title in WordArt. */
const PROCESS = [
  stepOf('roundrect', '申请'),
  stepOf('rect', '审批'),
  `<v:group style="width:200pt;height:200pt" coordsize="200,200">${stepOf('rect', '付款')}${stepOf('roundrect', '归档')}</v:group>`,
  '<v:shape style="width:90pt;height:30pt"><v:textpath on="t" string="报销流程"/></v:shape>',
]
  .map((shape) => `<w:p><w:r><w:pict xmlns:v="urn:schemas-microsoft-com:vml">${shape}</w:pict></w:r></w:p>`)
  .join('');

/**
 * The moved text stands in the document twice, and the test expects it once as a deletion and once
 * as an insertion. The symbol is a character code of the Wingdings font, which has to come out as
 * ☑ without that font.
 */
const REVISED = `<w:p><w:moveFrom w:id="1"><w:r><w:t>移动的条款</w:t></w:r></w:moveFrom></w:p>
  <w:p><w:moveTo w:id="2"><w:r><w:t>移动的条款</w:t></w:r></w:moveTo></w:p>
  <w:p><w:r><w:sym w:font="Wingdings" w:char="F0FE"/></w:r><w:r><w:t>同意</w:t></w:r></w:p>`;

/**
 * The text goes into the XML as it is, so it must not contain characters such as < or &.
 */
const textRun = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
/**
 * The default is off, but w:checked without a value means on, so ☒ is expected. The field has no
 * stored result, and the mark can only come from the data of the field.
 */
const TICK_BOX = `<w:r><w:fldChar w:fldCharType="begin"><w:ffData><w:checkBox><w:default w:val="0"/><w:checked/></w:checkBox>
  </w:ffData></w:fldChar></w:r><w:r><w:instrText>FORMCHECKBOX</w:instrText></w:r><w:r><w:fldChar w:fldCharType="end"/></w:r>`;
/** The texts of a paragraph that do not stand in it as such. */
const CAPTION = `<w:p>${textRun('表')}<w:fldSimple w:instr=" SEQ 表 \\* ARABIC ">${textRun('7')}</w:fldSimple>
  <w:r><w:t>：010</w:t><w:noBreakHyphen/><w:t>8888</w:t></w:r><w:r><w:ruby><w:rubyPr><w:hps w:val="10"/></w:rubyPr>
  <w:rt>${textRun('hé')}</w:rt><w:rubyBase>${textRun('和')}</w:rubyBase></w:ruby></w:r>${TICK_BOX}${textRun('是')}</w:p>`;

/**
 * Attributes shared by the deletion and the insertion in CONTRACT.
 */
const CHANGE = 'w:id="5" w:author="a"';
/**
 * The level counts from 0. The list is the w:numId of one of the w:num elements in CLAUSES.
 */
const numbered = (list: number, level: number, text: string) => `<w:p><w:pPr><w:numPr><w:ilvl w:val="${level}"/>
  <w:numId w:val="${list}"/></w:numPr></w:pPr>${textRun(text)}</w:p>`;
const cell = (text: string) => `<w:tc><w:p>${textRun(text)}</w:p></w:tc>`;
/**
 * A content control can enclose a single cell or a whole row. CONTRACT has both, and neither may
 * disturb the rows and cells of the table.
 */
const control = (content: string) => `<w:sdt><w:sdtPr/><w:sdtContent>${content}</w:sdtContent></w:sdt>`;
/** Each clause has a list of its own, as Word writes them. The last one begins again. */
const CONTRACT = `${numbered(91, 0, '甲')}${numbered(91, 1, '一')}${numbered(92, 0, '乙')}${numbered(91, 1, '二')}
  <w:p><w:pPr><w:pStyle w:val="Clause"/></w:pPr><w:r><w:br w:type="page"/></w:r>${textRun('丙')}</w:p>${numbered(93, 0, '丁')}
  <w:tbl><w:tr>${cell('a')}${control(cell('b'))}${cell('c')}</w:tr>${control(`<w:tr>${cell('d')}</w:tr>`)}</w:tbl>
  <w:p><w:hyperlink w:anchor="x">${textRun('价格')}<w:del ${CHANGE}><w:r><w:delText>100</w:delText></w:r></w:del>
  <w:ins ${CHANGE}>${textRun('200')}</w:ins></w:hyperlink></w:p>`;
/**
 * In the text, %1 stands for the number of the first level and %2 for that of the second, so
 * '%1.%2:' gives A.1: under the first clause.
 */
const level = (index: number, format: string, text: string) => `<w:lvl w:ilvl="${index}"><w:start w:val="1"/>
  <w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/></w:lvl>`;
/**
 * The lists 91, 92 and 93 share one abstract list and therefore one count: 甲 in list 91 is A, and
 * 乙 in list 92 goes on with B. Only 93 has an override that starts again at 1, so 丁 is A once
 * more.
 */
const CLAUSES = `<w:abstractNum w:abstractNumId="90">${level(0, 'upperLetter', '%1:')}${level(1, 'decimal', '%1.%2:')}
  </w:abstractNum>${[91, 92, 93]
    .map(
      (id) => `<w:num w:numId="${id}"><w:abstractNumId w:val="90"/>
  ${id === 93 ? '<w:lvlOverride w:ilvl="0"><w:startOverride w:val="1"/></w:lvlOverride>' : ''}</w:num>`,
    )
    .join('')}`;
/**
 * Numbers a paragraph through its style alone. 丙 has no w:numPr of its own, and the style names no
 * level, which means the first one, so 丙 becomes C.
 */
const CLAUSE_STYLE = `<w:style w:type="paragraph" w:styleId="Clause"><w:pPr><w:numPr><w:numId w:val="92"/></w:numPr></w:pPr></w:style>`;

const mathText = (text: string) => `<m:r><m:t>${text}</m:t></m:r>`;
/**
 * The accent is a combining arrow, which the test expects as a plain →. The brackets have no
 * properties, so they must fall back to round ones. Read as text, the whole formula is xi2y→(z).
 */
const WORD_FORMULA = `<w:p><m:oMath xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math"><m:sSubSup>
  <m:e>${mathText('x')}</m:e><m:sub>${mathText('i')}</m:sub><m:sup>${mathText('2')}</m:sup></m:sSubSup>
  <m:acc><m:accPr><m:chr m:val="\u20D7"/></m:accPr><m:e>${mathText('y')}</m:e></m:acc><m:d><m:e>${mathText('z')}</m:e></m:d></m:oMath></w:p>`;
/** A formula of another program, which is stored with its picture. */
const OBJECT = `<w:p><w:r><w:object><v:shape xmlns:v="urn:schemas-microsoft-com:vml" style="width:60pt;height:30pt">
  <v:imagedata r:id="rId2"/></v:shape></w:object></w:r></w:p>`;

/**
 * The argument takes the place of the fill that names the image file, so a caller can leave the
 * file out or offer alternatives.
 */
const pictureOf = (files: string) => `<w:p><w:r><w:drawing><w:inline><w:graphic><w:graphicData><w:pic>${files}<w:spPr/>
  </w:pic></w:graphicData></w:graphic></w:inline></w:drawing></w:r></w:p>`;
/** A logo as Word for Mac stores it, with a PDF and a picture for other programs. */
const LOGO = pictureOf(`<mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006">
  <mc:Choice Requires="ma"><w:blipFill><w:blip r:embed="rId99"/></w:blipFill></mc:Choice>
  <mc:Fallback><w:blipFill><w:blip r:embed="rId2"/></w:blipFill></mc:Fallback></mc:AlternateContent>`);
/**
 * Must not turn into an image. The test counts three images and waits for each to be drawn, which
 * one without a file never would be.
 */
const PICTURE_WITHOUT_FILE = pictureOf('<w:blipFill/>');

/**
 * The id has to match that of the w:comment in COMMENTS, from which the author and the text come.
 */
const COMMENTED = '<w:p><w:r><w:commentReference w:id="0"/></w:r></w:p>';
const COMMENTS = `<w:comments xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main">
  <w:comment w:id="0" w:author="李"><w:p><w:r><w:t>请核对</w:t></w:r></w:p></w:comment></w:comments>`;
/**
 * The word "comments" stands in both the type and the target, and nowhere else. FOOTNOTES_LINK
 * depends on that, as it is made by replacing the word.
 */
const COMMENTS_LINK =
  '<Relationship Id="rId90" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/comments" Target="comments.xml"/>';

/**
 * The reference holds only an id. The visible number has to be worked out from the order of the
 * notes, so the expected text is 见注1 and not just 见注.
 */
const footnoted = (id: number) =>
  `<w:p>${textRun('见注')}<w:r><w:rPr><w:vertAlign w:val="superscript"/></w:rPr><w:footnoteReference w:id="${id}"/></w:r></w:p>`;
const FOOTNOTES = `<w:footnotes xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main">${[1, 2, 3]
  .map((id) => `<w:footnote w:id="${id}"><w:p>${textRun(`脚注${id}`)}</w:p></w:footnote>`)
  .join('')}</w:footnotes>`;
/**
 * Both occurrences of the word have to change, hence replaceAll. The id changes as well, because
 * both links go into the same list of relationships, where ids must be unique.
 */
const FOOTNOTES_LINK = COMMENTS_LINK.replaceAll('comments', 'footnotes').replace('rId90', 'rId91');
/** Word stores what the inner field has inserted, too. */
const SALUTATION = `<w:p>${[
  ...['<w:fldChar w:fldCharType="begin"/>', '<w:instrText> IF </w:instrText>', '<w:fldChar w:fldCharType="begin"/>'],
  ...['<w:instrText> MERGEFIELD Gender </w:instrText>', '<w:fldChar w:fldCharType="separate"/>', '<w:t>«Gender»</w:t>'],
  ...['<w:fldChar w:fldCharType="end"/>', '<w:instrText> = "f" "女士" "先生" </w:instrText>'],
  ...['<w:fldChar w:fldCharType="separate"/>', '<w:t>尊敬的先生</w:t>', '<w:fldChar w:fldCharType="end"/>'],
]
  .map((part) => `<w:r>${part}</w:r>`)
  .join('')}</w:p>`;

/** A paragraph that ends a section. The type says how that section begins. */
const sectionEnd = (type: string) =>
  `<w:p><w:pPr><w:sectPr><w:type w:val="${type}"/></w:sectPr></w:pPr><w:r><w:t>${type}</w:t></w:r></w:p>`;

/** A footer with fields as Word, another program and a short script write them. Word stores a result with each. */
const FOOTER_WITH_PAGES = `<w:ftr xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:p>${textRun('内部文件第')}
  <w:r><w:fldChar w:fldCharType="begin"/></w:r><w:r><w:instrText> PA</w:instrText></w:r><w:r><w:instrText>GE \\* MERGEFORMAT </w:instrText></w:r>
  <w:r><w:fldChar w:fldCharType="separate"/></w:r>${textRun('1')}${textRun('2')}<w:r><w:fldChar w:fldCharType="end"/></w:r>
  ${textRun('页，共')}<w:r><w:fldChar w:fldCharType="begin"/><w:instrText>NUMPAGES</w:instrText><w:fldChar w:fldCharType="end"/></w:r>
  ${textRun('页，')}<w:fldSimple w:instr="PAGE"/></w:p></w:ftr>`;

/**
 * An image that is still loading or has failed has a natural width of 0, so a mere img element is
 * not enough. The property is read by name because the type of the element in the callback does
 * not have it.
 */
const isDrawn = (picture: Locator) =>
  until('the picture', () => picture.evaluate((image) => Reflect.get(image, 'naturalWidth') > 0));

/**
 * Source text for expressions that are evaluated inside the page.
 */
const LINE = `document.querySelector('[data-line="1"]')`;
/**
 * The value of the block is its last expression, which evaluate() returns. With
 * contentVisibilityAuto, checkVisibility() is false for an element whose layout the browser skips
 * through content-visibility. The probe is removed again so that it does not stay behind in the
 * line.
 */
const IS_LAID_OUT_TO_ITS_END = `{
  const probe = document.createElement('b');
  ${LINE}.lastElementChild.append(probe);
  const isLaidOut = probe.checkVisibility({ contentVisibilityAuto: true });
  probe.remove();
  isLaidOut;
}`;
/**
 * A comma expression: it selects the whole line first, and its value is the selected text.
 */
const SELECTED_LINE = `getSelection().selectAllChildren(${LINE}), getSelection().toString()`;

it('shows the clause numbers, the content controls and the tracked changes of a contract as Word does', async () => {
  const { page, frame, show } = await previewWindow();
  const contract = edited(fixture('report.docx'), {
    'word/document.xml': (xml) => xml.replace('<w:body>', `$&${CONTRACT}`),
    'word/numbering.xml': (xml) => xml.replace('</w:numbering>', `${CLAUSES}$&`),
    'word/styles.xml': (xml) => xml.replace('</w:styles>', `${CLAUSE_STYLE}$&`),
  });
  await show('合同.docx', contract);
  await frame.getByText('丁').waitFor();
  // The numbers are no part of the page's text.
  const session = await page.context().newCDPSession(page);
  // The document is drawn in a child frame, which has an accessibility tree of its own. That tree
  // is asked for by the id of the frame.
  const { frameTree } = await session.send('Page.getFrameTree');
  const frameId = frameTree.childFrames?.[0]?.frame.id ?? '';
  const { nodes } = await session.send('Accessibility.getFullAXTree', { frameId });
  // Generated content such as a list number shows up here as static text, although it is missing
  // from the text content of the elements.
  const texts = nodes.filter(({ role }) => role?.value === 'StaticText').map(({ name }) => name?.value);
  // Numbers and texts can be separate nodes, so they are joined and blanks are dropped. 二 belongs
  // to list 91 but follows 乙, and is B.1 because both lists share their count and the second level
  // starts again under each clause.
  expect(texts.join('').replace(/\s/g, '')).toContain('A:甲A.1:一B:乙B.1:二C:丙A:丁');
  const rows = await frame.locator('table').first().locator('tr').all();
  // The cell b and the row with d are wrapped in content controls, and still b stands between a
  // and c and d in a row of its own.
  expect(await Promise.all(rows.map((row) => row.locator('td').allTextContents()))).toEqual([['a', 'b', 'c'], ['d']]);
  // The link spans a deletion and an insertion. Each of the two must contain its part of the link.
  expect(await frame.locator('del a, ins a').allTextContents()).toEqual(['100', '200']);
});

it('shows every family of files, and loads a reader only with its first file', async () => {
  const { page, frame, folder, show } = await previewWindow();
  // Takes the word before "-reader-" from the names of the scripts the page has fetched, so a
  // script called word-reader-x.js gives "word". The backslashes are doubled because the
  // expression is a string.
  const loadedReaders = () =>
    page.evaluate<string[]>(
      `performance.getEntriesByType('resource').flatMap(({ name }) => name.match(/\\w+(?=-reader-.*js$)/) ?? [])`,
    );
  // Finds the cells of each row that contains the text, so the hits of several rows would come in
  // one list.
  const row = (text: string) => page.getByRole('row').filter({ hasText: text }).getByRole('cell');
  expect(await loadedReaders()).toEqual([]);

  const placed = placedBox('left:0', '在正文旁') + placedBox('mso-position-horizontal-relative:page', '在纸边');
  // All the additions go in front of the report's own text. That text is awaited below, which
  // shows that none of them keeps the rest from being drawn.
  const added = placed + TEXT_BOX + REVISED + CAPTION + WORD_FORMULA + OBJECT + LOGO + PICTURE_WITHOUT_FILE;
  const withAdded = { 'word/document.xml': (xml: string) => xml.replace('<w:body>', `$&${added}`) };
  await show('报告.docx', edited(fixture('report.docx'), withAdded));
  await frame.getByText('文本框里的字').waitFor();
  const tall = await frame.locator('foreignObject p', { hasText: '比文本框高的字' }).boundingBox();
  // expect.fail() throws, so the three values are numbers from here on.
  const { x, width, height } = tall ?? expect.fail('Not drawn');
  // 160 of 200 points
  expect(height / width).toBeCloseTo(0.8);
  // The text box is 200 points wide, so width / 200 is the number of pixels per point. Taking off
  // the margin of 10 points leaves the edge from which the box was placed.
  const leftOf = async (text: string) =>
    ((await frame.locator('svg', { hasText: text }).boundingBox())?.x ?? 0) - (width / 200) * 10;
  // The first box is measured from the text column, where the large text box also begins, and the
  // second from the edge of the page, which is the edge of the section.
  expect(await leftOf('在正文旁')).toBeCloseTo(x, 0);
  expect(await leftOf('在纸边')).toBeCloseTo((await frame.locator('section').first().boundingBox())?.x ?? 0, 0);
  await frame.getByText('三季度区域毛利报告').waitFor();
  // The moved clause is the only change in this document. The deletion comes first because
  // w:moveFrom stands before w:moveTo.
  expect(await frame.locator('del, ins').allTextContents()).toEqual(['移动的条款', '移动的条款']);
  await frame.getByText('☑同意').waitFor();
  await frame.getByText('表7：010\u20118888和(hé)☒是').waitFor();
  expect((await frame.locator('math').textContent())?.replace(/\s/g, '')).toBe('xi2y→(z)');
  expect(await frame.locator('img').count()).toBe(3);
  for (const picture of await frame.locator('img').all()) await isDrawn(picture);
  // Only the reader for the shown file may have been fetched by now.
  expect(await loadedReaders()).toEqual(['word']);
  expect(await page.title()).toBe('报告.docx');
  // The type belongs to the section that ends with the paragraph. The two continuous sections stay
  // on the page of the first one, and the fourth begins a page, so four sections fill two pages.
  const sections = ['nextPage', 'continuous', 'continuous', 'nextPage'].map(sectionEnd).join('');
  // Only the first section gets this footer and the Roman numbers. The later sections must take
  // over the footer, but not the number format.
  const footer = '<w:footerReference w:type="default" r:id="rId7"/><w:pgNumType w:fmt="lowerRoman"/>';
  // The inner call names the parts whose whole content the outer call then sets. The footer gets
  // its relationship by rewriting the one for the custom XML, whose id remains and has to be the
  // rId7 in the footer reference.
  const inSections = edited(
    edited(fixture('report.docx'), {}, ['word/footer1.xml', 'word/comments.xml', 'word/footnotes.xml']),
    {
      'word/document.xml': (xml) =>
        xml
          .replace('w:fmt="decimal"', 'w:start="7"')
          .replace(
            '<w:body>',
            `$&${COMMENTED}${SALUTATION}${footnoted(1)}${footnoted(2)}${sections.replace('<w:sectPr>', `$&${footer}`)}${footnoted(3)}`,
          ),
      'word/_rels/document.xml.rels': (xml) =>
        xml
          .replace('customXml" Target="../customXml/item1.xml"', 'footer" Target="footer1.xml"')
          .replace('</Relationships>', `${COMMENTS_LINK}${FOOTNOTES_LINK}$&`),
      'word/footer1.xml': () => FOOTER_WITH_PAGES,
      'word/comments.xml': () => COMMENTS,
      'word/footnotes.xml': () => FOOTNOTES,
    },
  );
  await show('分节.docx', inSections);
  await frame.getByText('三季度区域毛利报告').waitFor();
  await frame.getByText('💬').hover();
  await frame.getByText('请核对').waitFor();
  const notes = frame.locator('ol');
  expect(await frame.locator('p', { hasText: '见注' }).allTextContents()).toEqual(['见注1', '见注2', '见注3']);
  // The first two notes belong to the first page and the third to the report behind the sections.
  // That makes two lists, and the second has to start at 3 for its number to match the reference.
  expect(await notes.allTextContents()).toEqual(['脚注1脚注2', '脚注3']);
  expect(await notes.last().getAttribute('start')).toBe('3');
  expect(await frame.getByText('尊敬的先生').textContent()).toBe('尊敬的先生');
  // The inner field is only part of the condition of the outer one, so its stored result must not
  // be shown.
  expect(await frame.getByText('«Gender»').count()).toBe(0);
  // The report has two pages, and the sections before it have one each.
  const numbers = ['i', '2', '7', '8'];
  // The first page is i, and the second counts on as 2 in decimal. The report's own section starts
  // at 7, which gives 7 and 8. The stored result "12" of the first field must be replaced by the
  // real number, the total is 4 throughout, and the last field works without any stored result.
  expect((await frame.locator('footer').allTextContents()).map((text) => text.trim())).toEqual(
    numbers.map((number) => `内部文件第${number}页，共4页，${number}`),
  );

  await show('report.pdf', fixture('report.pdf'));
  // Three clicks select the line of text in the layer over the page.
  await page.getByRole('region', { name: '第 1 页' }).getByText('三季度区域毛利报告').click({ clickCount: 3 });
  await page.keyboard.press('Control+c');
  // Gives the types of the first clipboard item and then its plain text, so one comparison also
  // shows whether a further type such as HTML was copied.
  const copied = () =>
    page.evaluate<string[]>(`navigator.clipboard.read().then(async ([item]) =>
      [...item.types, await (await item.getType('text/plain')).text()])`);
  // With its style, the text would be invisible wherever it is pasted.
  await expect.poll(copied).toEqual(['text/plain', expect.stringContaining('三季度区域毛利报告')]);
  // This text can only be decoded with the character maps that come with the app.
  await show('old.pdf', fixture('no-embedded-fonts.pdf'));
  await page.getByText('字体没有嵌入').waitFor();

  await show('margin.xlsx', fixture('margin.xlsx'));
  await row('华东').first().waitFor();
  // The values have to appear with the number formats of the workbook, not as stored.
  expect(await row('华东').allTextContents()).toEqual(['华东', '4,286', '31.8%']);
  expect(await row('三季度区域毛利').getAttribute('colspan')).toBe('3');
  await page.getByRole('button', { name: '备注' }).click();
  await page.getByText('2025年9月30日').waitFor();
  // Rows 100 to 399, all hidden. The visible row 400 follows them, and the test waits for it to
  // make sure that drawing does not stop at the hidden ones.
  const filteredRows = Array.from({ length: 300 }, (_, index) => `<row r="${index + 100}" hidden="1"/>`).join('');
  // The columns are replaced by a single definition that hides the second one. The replacement of
  // hidden="false" affects only its first occurrence, the row of the title.
  const withHidden = (xml: string) =>
    xml
      .replace(/<cols>.*?<\/cols>/s, '')
      .replace('<sheetData>', '<cols><col min="2" max="2" width="9" hidden="1"/></cols>$&')
      .replace('hidden="false"', 'hidden="true"')
      // A filter that hides more rows than are drawn at first.
      .replace('</sheetData>', `${filteredRows}<row r="400"><c r="A400" t="str"><v>未付款</v></c></row>$&`);
  await show('hidden.xlsx', edited(fixture('margin.xlsx'), { 'xl/worksheets/sheet1.xml': withHidden }));
  await row('华东').first().waitFor();
  // The hidden cell stays in the table and is merely invisible, so three cells are still found.
  expect(await Promise.all((await row('华东').all()).map((cell) => cell.isVisible()))).toEqual([true, false, true]);
  expect(await row('三季度区域毛利').isVisible()).toBe(false);
  await row('未付款').first().waitFor();

  const chartNotice = page.getByText('文件中的部分图表、图片或图形无法在这里显示');
  // The absence of the notice is checked before the first file that must cause it.
  expect(await chartNotice.count()).toBe(0);
  const process = { 'word/document.xml': (xml: string) => xml.replace('<w:body>', `$&${PROCESS}`) };
  await show('steps.docx', edited(fixture('report.docx'), process));
  for (const text of ['申请', '审批', '付款', '归档', '报销流程']) await frame.getByText(text).waitFor();
  // The colours of the shapes are not drawn.
  expect(await frame.locator('[style*="color: rgb(255, 255, 255)"]').count()).toBe(0);
  await chartNotice.waitFor();
  // A chart part in the file is enough for the notice, and the cells must be shown all the same.
  // Below, a diagram in a text document is treated likewise.
  await show('chart.xlsx', edited(fixture('margin.xlsx'), {}, ['xl/charts/chart1.xml']));
  await chartNotice.waitFor();
  await row('华东').first().waitFor();
  await show('process.docx', edited(fixture('report.docx'), {}, ['word/diagrams/data1.xml']));
  await frame.getByText('三季度区域毛利报告').waitFor();
  await chartNotice.waitFor();

  // The number 007 must keep its zeros, and the comma between quotation marks must not split the
  // cell. The file is in GBK, so its encoding has to be recognised as well.
  await show('gbk.csv', inGbk('ID,{region}\r\n007,"{south}, {east}"\r\n'));
  await row('华南').first().waitFor();
  expect(await row('华南').allTextContents()).toEqual(['007', '华南, 华东']);
  // The header has more commas than tabs. Counting separators would split it in the wrong places,
  // while the expected cells are split at tabs only.
  await show('prices.tsv', '商品（红, 黄, 绿）\t价格\n苹果, 梨\t3');
  await row('苹果').first().waitFor();
  expect(await row('苹果').allTextContents()).toEqual(['苹果, 梨', '3']);
  // The first cell of both rows is empty. When copied, each empty cell becomes a blank before the
  // tab, so the columns stay in line.
  await show('corner.csv', ',Q1\n,1');
  await row('Q1').first().click();
  await page.evaluate(`getSelection().selectAllChildren(document.querySelector('[aria-label="Sheet1"] tbody'))`);
  await page.keyboard.press('Control+c');
  await expect.poll(copied).toContain(' \tQ1\n \t1');
  // The tag is part of a plain text and must be visible as such.
  await show('gbk.txt', inGbk('{east}{region} <b>'));
  await page.getByText('华东区域 <b>').waitFor();
  // The layout of such a line as a whole takes minutes.
  const oneLine = JSON.stringify(Array.from({ length: 5000 }, (_, id) => ({ id, 名称: '<华东>😀' })));
  await show('one-line.json', oneLine);
  await page.getByText('"id":0').first().waitFor();
  // The end of the line is not laid out yet, but a selection must still contain the line
  // completely, character for character.
  expect(await page.evaluate(IS_LAID_OUT_TO_ITS_END)).toBe(false);
  expect(await page.evaluate(SELECTED_LINE)).toBe(oneLine);

  // The slides change places, the master gets a shape, a picture gets the place of the layout's title and becomes the
  // background, a slide gets a formula, a footer and a shape of a flow chart, the chart's categories could have several
  // levels, and the list of parts contains one that is missing.
  const deck = edited(fixture('review.pptx'), {
    'ppt/presentation.xml': (xml) => xml.replace(/(<p:sldId [^>]+>)(<p:sldId [^>]+>)/, '$2$1'),
    'ppt/slides/slide1.xml': (xml) =>
      xml
        .replace('<p:cNvPicPr/><p:nvPr/>', '<p:cNvPicPr/><p:nvPr><p:ph type="title"/></p:nvPr>')
        .replace(/(<\/p:blipFill><p:spPr>)<a:xfrm>.*?<\/a:xfrm>/, '$1')
        .replace('</p:spTree>', `${FORMULA}${FOOTER}${DECISION}$&`)
        .replace(/<p:bg>.*?<\/p:bg>/s, '')
        .replace(
          /(?<=<p:cSld[^>]*>)(?=.*?(<a:blip [^>]*r:embed="[^"]+"))/s,
          '<p:bg><p:bgPr><a:blipFill>$1/><a:stretch><a:fillRect t="-10000" b="-15000"/></a:stretch></a:blipFill></p:bgPr></p:bg>',
        ),
    'ppt/charts/chart1.xml': (xml) =>
      xml.replace(
        /<c:cat><c:strRef>(.*?)<c:strCache>(<c:ptCount[^>]*>)(.*?)<\/c:strCache><\/c:strRef>/gs,
        '<c:cat><c:multiLvlStrRef>$1<c:multiLvlStrCache>$2<c:lvl>$3</c:lvl></c:multiLvlStrCache></c:multiLvlStrRef>',
      ),
    'ppt/slideMasters/slideMaster1.xml': (xml) => xml.replace('</p:spTree>', `${MASTER_SHAPE}$&`),
    '[Content_Types].xml': (xml) =>
      xml.replace(/<Override [^>]+slideMaster1.xml"[^>]+>/, (part) => part + part.replace('1', '2')),
  });
  await show('review.pptx', deck);
  // The file stores < and & as entities, which must be shown as the characters themselves.
  await frame.getByText('华南与西南改善 A<B & C').waitFor();
  // The order of the slides was swapped in the presentation, so the text of the second file comes
  // first. The flag s lets the dot match line breaks.
  expect(await frame.locator('body').textContent()).toMatch(/区域营收.*三季度经营回顾/s);
  expect(await frame.getByText('公司标志').count()).toBe(2);
  // The prompts in the placeholders of masters and layouts are meant for editing and must not
  // appear on a slide.
  expect(await frame.getByText('Click to edit').count()).toBe(0);
  await frame.locator('.chart-node').getByText('西南').waitFor();
  await frame.locator('img').nth(1).waitFor();
  const background = frame.locator('[style*="background-image"]');
  // The margins are in thousandths of a percent. Those of -10000 and -15000 let the picture stand
  // out by 10% above and 15% below, so its height is 100 + 10 + 15 = 125%.
  expect(await background.getAttribute('style')).toContain('background-size: 100% 125%');
  expect(await frame.locator('svg [fill="rgba(18,52,86,1)"]').count()).toBe(1);
  await frame.getByText('第7页').waitFor();
  const topOf = async (text: string) => (await frame.getByText(text).boundingBox())?.y;
  // If the title were not found, NaN would make the comparison fail, as nothing is greater than
  // NaN.
  expect(await topOf('内部资料')).toBeGreaterThan((await topOf('华南与西南改善')) ?? Number.NaN);
  // Turns the categories of the chart from texts into numbers with a date format. Each becomes
  // 46357, which as a day number of a spreadsheet is 1 December 2026, so the label must read
  // 2026-12.
  const withDates = (xml: string) =>
    xml.replace(/<c:cat>.*?<\/c:cat>/gs, (categories) =>
      categories
        .replace(/str(Ref|Cache)/g, 'num$1')
        .replace('<c:ptCount', '<c:formatCode>mmm\\-yy</c:formatCode>$&')
        .replace(/<c:v>[^<]*/g, '<c:v>46357'),
    );
  // These edits start from the untouched fixture, not from the deck above.
  const withContent = {
    'ppt/charts/chart1.xml': withDates,
    'ppt/slides/slide1.xml': (xml: string) =>
      xml.replace('</p:spTree>', `${content('正文')}${DECISION}${GROUPED_DECISION}${LINKED_PICTURE}$&`),
    'ppt/slideLayouts/slideLayout2.xml': (xml: string) => xml.replace('</p:spTree>', `${content('提示')}$&`),
    'ppt/slideMasters/slideMaster1.xml': (xml: string) =>
      xml
        .replace('<p:cSld>', '$&<p:bg><p:bgPr><a:solidFill><a:srgbClr val="654321"/></a:solidFill></p:bgPr></p:bg>')
        .replace('</p:spTree>', `${BACKGROUND_SHAPE}$&`)
        .replace('</p:sldMaster>', `${TEXT_STYLES}$&`),
  };
  await show('dates.pptx', edited(fixture('review.pptx'), withContent));
  await frame.locator('.chart-node').getByText('2026-12').first().waitFor();
  expect(await frame.locator('body').textContent()).toContain('•正文');
  const heightOf = async (text: string) => (await frame.getByText(text).boundingBox())?.height;
  // The 40 points come from the text styles of the master. A renderer that ignored them would give
  // the text a more usual size, and the factor of 1.5 tells the two apart.
  expect(await heightOf('正文')).toBeGreaterThan(1.5 * ((await heightOf('重点')) ?? Number.NaN));
  // The placeholder is placed at the very top of the slide, above the title.
  expect(await topOf('正文')).toBeLessThan((await topOf('华南与西南改善')) ?? Number.NaN);
  // The inner group maps the shape's 900000 units to 1000 and its top from 900000 to 0. The outer
  // group maps 1000 back to 900000 and moves the top down to 900000 again, so both shapes must
  // coincide.
  const [alone, grouped] = await frame.locator('svg [fill="rgba(18,52,86,1)"]').all();
  expect(await grouped?.boundingBox()).toEqual(await alone?.boundingBox());
  // The shape takes the colour of the slide's background, 654321 or rgb(101, 67, 33), and not the
  // white of its own style. It is found once for each of the two slides.
  expect(await frame.locator('.slide-master-wrapper svg [fill="rgba(101,67,33,1)"]').count()).toBe(2);

  await show('report.eml', mailOf('<p>请查收</p><img src="cid:chart">'));
  await page.getByText('华东 <east@example.com>').waitFor();
  await page.getByText('margin.csv').waitFor();
  await isDrawn(frame.locator('img'));
  await show('meeting.msg', fixture('meeting.msg'));
  await page.getByRole('heading', { name: '会议通知' }).waitFor();
  // Checks the order as well: sender, recipient, date, attachment and then the text of the
  // message.
  expect(await page.getByRole('article').textContent()).toMatch(
    /张三 <zhang@.*李四.*2025年9月.*议程\.txt.*周五下午开会/,
  );

  // The address in the link is percent-encoded, and %20 stands for a blank in the name of the
  // chapter's file. The link must lead to that chapter within the same preview.
  await show('story.epub', bookOf('<img src="../chart.png"/><a href="two%202.xhtml">继续</a>'));
  await isDrawn(frame.locator('img'));
  await frame.getByRole('link', { name: '继续' }).click();
  await frame.getByText('故事的结尾').waitFor();
  await page.getByRole('navigation').getByText('第二章').waitFor();

  // The name contains characters with a meaning in addresses (#, % and ?), quotation marks and a
  // line break. The Markdown file below refers to this picture, so it has to come first.
  await show('-图 #1 100%?\'"\n.png', fixture('chart.png'));
  await isDrawn(page.locator('section img'));
  await show('note.md', '---\nname: note\ntags: [a]\n---\n# 标题\n\n![图](<-图 %231 100%25?\'"%0A.png>)');
  await page.getByRole('heading', { name: '标题' }).waitFor();
  // The block between the dashes at the top is data about the note and must not appear as text.
  expect(await page.locator('.markdown-view').innerText()).toBe('标题');
  await isDrawn(page.locator('section img'));
  // Bytes after the end of a PNG are ignored by decoders, so this is a file of more than 20 MB
  // that is still a valid picture.
  writeFileSync(join(folder, 'photo.png'), Buffer.concat([fixture('chart.png'), Buffer.alloc(20_000_000)]));
  await show('photo.md', '![照片](photo.png)');
  await isDrawn(page.getByAltText('照片'));
  const square = (size: number) => `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}"/>`;
  // The picture does not exist yet. It must appear once it is written, and change when it is
  // written again, without the note being opened anew.
  await show('square.md', '![方](square.svg)');
  for (const size of [7, 9]) {
    writeFileSync(join(folder, 'square.svg'), square(size));
    await page.waitForFunction(`document.querySelector('section img')?.naturalWidth === ${size}`);
  }
  await show('beep.wav', sound());
  await page.locator('audio').waitFor();
  await show('sans.ttf', FONT);
  await page.getByText('48 px').waitFor();
  await show('plate.dxf', PLATE_DXF);
  await page.locator('svg').getByText('华东').waitFor();
  await show('pyramid.obj', PYRAMID_OBJ);
  // Not every test machine has WebGL.
  await page.getByText(/拖动旋转|此设备无法显示 3D 模型/).waitFor();
  // Covers all the files shown so far in this window.
  expect(await page.pageErrors()).toEqual([]);

  await show('index.md', '[下一篇](note.md)');
  await page.getByRole('link', { name: '下一篇' }).click();
  // The link opens a further window, which takes a while to appear among the pages of the context.
  // The note was written by a step above.
  await until('a window for the linked file', () =>
    page
      .context()
      .pages()
      .find((each) => each.url().includes('note.md')),
  );
});

it('shows slides whose placeholders have another type than in the layout, or are not in it', async () => {
  const { frame, show } = await previewWindow();
  // The type is the complete list of attributes of the placeholder, so a caller can also leave out
  // the idx. Without a place, the shape depends on its layout.
  const shape = (
    type: string,
    text: string,
    place = '',
  ) => `<p:sp><p:nvSpPr><p:cNvPr id="60" name=""/><p:cNvSpPr/><p:nvPr>
    <p:ph ${type}/></p:nvPr></p:nvSpPr><p:spPr>${place}</p:spPr><p:txBody><a:bodyPr/><a:lstStyle/><a:p><a:r><a:t>${text}</a:t></a:r></a:p></p:txBody></p:sp>`;
  const at = (y: number) => `<a:xfrm><a:off x="0" y="${y}"/><a:ext cx="9000000" cy="900000"/></a:xfrm>`;
  // The expression is greedy: it removes everything from the first shape to the last, including
  // what lies between them, so that only the given shapes remain.
  const withShapes =
    (...shapes: string[]) =>
    (xml: string) =>
      xml.replace(/<p:sp>.*<\/p:sp>/s, '').replace('</p:spTree>', `${shapes.join('')}$&`);
  // The subtitle has to find the body placeholder of the layout despite another type and idx, and
  // the centred title the plain one. The third has no counterpart at all but must still be shown.
  const deck = edited(fixture('review.pptx'), {
    'ppt/slides/slide1.xml': withShapes(
      shape('type="subTitle" idx="41"', '副标题'),
      shape('type="ctrTitle"', '总标题'),
      shape('type="tbl" idx="42"', '没有位置'),
    ),
    'ppt/slideLayouts/slideLayout2.xml': withShapes(
      shape('type="title"', '', at(900_000)),
      shape('type="body" idx="1"', '', at(3_600_000)),
    ),
  });
  await show('keynote.pptx', deck);
  await frame.getByText('没有位置').waitFor();
  const topOf = async (text: string) => (await frame.getByText(text).boundingBox())?.y ?? Number.NaN;
  // The places in the layout are 2700000 units apart. Without them, the two texts would not be
  // this far from each other.
  expect(await topOf('副标题')).toBeGreaterThan((await topOf('总标题')) + 100);
  expect(await frame.locator('.pptx-preview-slide-wrapper').count()).toBe(2);
});

it("draws charts and a layout's background in the colours of the theme", async () => {
  const { frame, show } = await previewWindow();
  // The series have no colours of their own, and a cell is blank.
  const automatic = (xml: string) =>
    xml.replace(/<c:spPr>.*?<\/c:spPr>/s, '').replace('<c:pt idx="1"><c:v>3152</c:v></c:pt>', '');
  // The given change is applied after the series have lost their colours. The layout gets a
  // background that names a colour of the theme instead of a value.
  const deckWith = (chart: (xml: string) => string) =>
    edited(fixture('review.pptx'), {
      'ppt/charts/chart1.xml': (xml) => chart(automatic(xml)),
      'ppt/slideLayouts/slideLayout1.xml': (xml) =>
        xml.replace(
          /<p:cSld[^>]*>/,
          '$&<p:bg><p:bgPr><a:solidFill><a:schemeClr val="tx2"/></a:solidFill></p:bgPr></p:bg>',
        ),
    });
  // Puts a line chart with the same data behind the bar chart. Its index becomes 1, so it must
  // take the second colour of the theme while the bars take the first.
  const withLine = (bars: string) =>
    bars +
    bars.replaceAll('barChart', 'lineChart').replace('营收', '毛利').replace('<c:idx val="0"/>', '<c:idx val="1"/>');
  const chart = frame.locator('.chart-node');

  await show(
    'combined.pptx',
    deckWith((xml) => xml.replace(/<c:barChart>.*<\/c:barChart>/s, withLine)),
  );
  // It is enough that the element exists, because a thin line may not count as visible.
  await chart.locator('[stroke^="rgb(192,"]').first().waitFor({ state: 'attached' });
  const middleOf = async (part?: Locator) => {
    const { x, width } = (await part?.boundingBox()) ?? { x: Number.NaN, width: Number.NaN };
    return x + width / 2;
  };
  // The point with index 1 is blank, so the second bar found belongs to the category after the
  // gap. It must stand above its own label, 西南, and not move up into the empty place.
  const [, lastBar] = await chart.locator('[fill^="rgb(79,"]').all();
  expect(Math.abs((await middleOf(lastBar)) - (await middleOf(chart.getByText('西南'))))).toBeLessThan(3);
  const backgrounds = frame.locator('.slide-background');
  expect(await backgrounds.last().getAttribute('style')).toContain('rgb(31, 73, 125)');

  // A pie has only one series here, so the second colour can only appear if each slice gets a
  // colour of its own.
  await show(
    'pie.pptx',
    deckWith((xml) => xml.replaceAll('barChart', 'pieChart')),
  );
  await chart.locator('[fill^="rgb(192,"]').first().waitFor({ state: 'attached' });
  expect(await chart.locator('[fill^="rgb(79,"]').count()).toBeGreaterThan(0);
});

it('shows a table of one column in its width, with the header of its style', async () => {
  const { frame, show } = await previewWindow();
  // The cell has neither a fill nor a colour. Both have to come from the style {1}, and only
  // because firstRow is set.
  const table = `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="61" name=""/><p:cNvGraphicFramePr/><p:nvPr/></p:nvGraphicFramePr>
    <p:xfrm><a:off x="0" y="0"/><a:ext cx="5000000" cy="900000"/></p:xfrm><a:graphic>
    <a:graphicData uri="http://schemas.openxmlformats.org/drawingml/2006/table"><a:tbl><a:tblPr firstRow="1">
    <a:tableStyleId>{1}</a:tableStyleId></a:tblPr><a:tblGrid><a:gridCol w="5000000"/></a:tblGrid><a:tr h="900000"><a:tc><a:txBody>
    <a:bodyPr/><a:p><a:r><a:t>各区域的负责人</a:t></a:r></a:p></a:txBody><a:tcPr/></a:tc></a:tr></a:tbl></a:graphicData></a:graphic></p:graphicFrame>`;
  const styles = `<a:tblStyleLst xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"><a:tblStyle styleId="{1}"><a:firstRow>
    <a:tcTxStyle><a:srgbClr val="FFFFFF"/></a:tcTxStyle><a:tcStyle><a:tcBdr/><a:fillRef idx="1"><a:srgbClr val="123456"/></a:fillRef>
    </a:tcStyle></a:firstRow></a:tblStyle></a:tblStyleLst>`;
  // The part with the styles also needs its entry in the list of content types.
  const deck = edited(edited(fixture('review.pptx'), {}, ['ppt/tableStyles.xml']), {
    'ppt/slides/slide1.xml': (xml) => xml.replace('</p:spTree>', `${table}$&`),
    'ppt/tableStyles.xml': () => styles,
    '[Content_Types].xml': (xml) =>
      xml.replace(
        '</Types>',
        '<Override PartName="/ppt/tableStyles.xml" ContentType="application/vnd.openxmlformats-officedocument.presentationml.tableStyles+xml"/>$&',
      ),
  });
  await show('table.pptx', deck);
  const header = frame.locator('td', { hasText: '各区域的负责人' });
  await header.waitFor();
  const slide = await frame.locator('.pptx-preview-slide-wrapper').first().boundingBox();
  // A column that shrank to its text would be far narrower than this share of the slide.
  expect((await header.boundingBox())?.width).toBeGreaterThan(0.4 * (slide?.width ?? Number.NaN));
  expect(await header.getAttribute('style')).toContain('rgb(18, 52, 86)');
});

it('opens a PDF where the user has left it, also when it has been rewritten since', async () => {
  const { page, show } = await previewWindow();
  const report = fixture('report.pdf');
  const second = page.getByRole('region', { name: '第 2 页' });
  // Rounded, so that fractions of a pixel do not matter when the two positions are compared.
  const top = async () => Math.round((await second.boundingBox())?.y ?? Number.NaN);
  await show('report.pdf', report);
  await second.evaluate((element) => element.scrollIntoView());
  await expect.poll(top).toBeLessThan(100);
  const before = await top();
  await show('old.pdf', fixture('no-embedded-fonts.pdf'));
  await page.getByText('字体没有嵌入').waitFor();
  // The additional line break changes the size and content of the file but not its pages. The
  // position must therefore not depend on the file being identical.
  await show('report.pdf', Buffer.concat([report, Buffer.from('\n')]));
  await expect.poll(top).toBe(before);
});

it('draws a large SVG in a frame, so that the window keeps responding', async () => {
  const { page, frame, show } = await previewWindow();
  // The comment makes the file larger than a mebibyte, while the drawing itself remains an empty
  // area of 40 by 30.
  const plan = `<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30"><!--${' '.repeat(2 ** 20)}--></svg>`;
  await show('plan.svg', plan);
  await isDrawn(frame.locator('img'));
  expect(await page.locator('section img').count()).toBe(0);
  // Gives false until the frame is wider than the 40 pixels of the drawing, so the poll goes on
  // until it has been enlarged. The ratio must remain 40 / 30 = 1.33.
  const shape = async () => {
    const { width = 0, height = 1 } = (await page.locator('section iframe').boundingBox()) ?? {};
    return width > 40 && (width / height).toFixed(2);
  };
  await expect.poll(shape).toBe('1.33');
  // The last six characters are the closing tag.
  await show('cut.svg', plan.slice(0, -6));
  await page.getByText(DAMAGED).waitFor();
});

it('explains why a file cannot be shown, and offers another program', async () => {
  const { program, page, folder, show } = await previewWindow();
  // Waits for the button first, since the heading is read only once. The name is passed on to
  // expect() so that a failure in one of the loops says which file it was.
  async function refused(name: string, content: string | Uint8Array | null, message: string) {
    await show(name, content);
    const notice = page.locator('section > div');
    await notice.getByRole('button', { name: '打开方式' }).waitFor();
    expect(await notice.getByRole('heading').textContent(), name).toBe(message);
  }

  // One entry for each format. The loop below cuts each in half, and the one after it uses only
  // the extensions, with empty files.
  const whole: Record<string, Uint8Array> = {
    docx: fixture('report.docx'),
    xlsx: fixture('margin.xlsx'),
    pptx: fixture('review.pptx'),
    pdf: fixture('report.pdf'),
    msg: fixture('meeting.msg'),
    png: fixture('chart.png').subarray(0, 40),
    wav: sound().subarray(0, 40),
    epub: bookOf(''),
    zip: zipOf([['a', 'b']]),
    ttf: FONT,
    dxf: PLATE_DXF,
    stl: Buffer.alloc(400, 0x7f),
    glb: Buffer.from('glTF\x02\0\0\0\0\0\0\x7f'),
  };
  for (const [extension, bytes] of Object.entries(whole)) {
    await refused(`cut.${extension}`, bytes.subarray(0, bytes.length / 2), DAMAGED);
  }
  for (const extension of [...Object.keys(whole), 'csv', 'eml', 'md', 'mp4', 'txt']) {
    await refused(`empty.${extension}`, '', '文件是空的');
  }
  // With null, no content is given, and there is no such file in the folder.
  await refused('gone.pdf', null, '读取文件失败');
  await refused('locked.pdf', fixture('protected.pdf'), '文件受密码保护');
  // Office wraps a file with a password in the format that a mail has, too.
  for (const extension of ['docx', 'xlsx', 'pptx']) {
    await refused(`locked.${extension}`, fixture('meeting.msg'), '文件受密码保护');
  }
  await refused('program.bin', Buffer.from([1, 0, 2]), '暂不支持预览此类文件');
  // The file is not empty, but it has no cell with a value, which calls for another message.
  await refused('blank.csv', '\n', '没有可显示的内容');

  const bomb = zipOf([['word/document.xml', blanks(3072)]]);
  // Differs from the first archive only in the second argument of blanks(), and must be refused as
  // damaged, not as too large.
  const lyingBomb = zipOf([['word/document.xml', blanks(3072, 100)]]);
  for (const extension of ['docx', 'xlsx', 'pptx']) {
    await refused(`bomb.${extension}`, bomb, TOO_LARGE);
    await refused(`lying.${extension}`, lyingBomb, DAMAGED);
  }
  await refused('bomb.epub', zipOf([['META-INF/container.xml', blanks(3072)]]), TOO_LARGE);
  const megabyte = Buffer.alloc(2 ** 20).toString('base64');
  // One picture of a mebibyte is referred to 5000 times. The mail itself is small, but a copy for
  // each reference would need about 5 GB. The expression replaces the one line after the header of
  // the base64 part.
  const repeating = mailOf('<img src="cid:chart">'.repeat(5000)).replace(/(?<=base64\n\n).+/, megabyte);
  await refused('bomb.eml', repeating, TOO_LARGE);
  // For an archive only the list of its files is needed, so the same content is no reason to
  // refuse it. The name is in GBK and must be decoded.
  await show('bomb.zip', zipOf([[inGbk('{east}.txt'), blanks(3072)]]));
  await page.getByText('华东.txt').waitFor();
  await page.getByText('1 个文件，解压后 3 GB').waitFor();

  // A sparse file of a gigabyte.
  const log = join(folder, 'huge.log');
  // Text at the start, so that the part that is shown can be read. Extending the file then fills
  // the rest with zero bytes.
  writeFileSync(log, '一行日志\n'.repeat(100_000));
  truncateSync(log, 2 ** 30);
  await show('huge.log', null);
  await page.getByText('文件较大，仅显示开头部分').waitFor();
  // A request for the whole file must still be refused by the program itself, even though the
  // window shows its beginning.
  expect(await program.request('filePreview:readLocal', { path: log })).toMatchObject({ code: 500, msg: TOO_LARGE });
});

it('runs no script of a document and lets none make a request', async () => {
  const requests: string[] = [];
  // Notes the path of each request, which is the second word of its first line, and answers
  // without content. The empty error handler keeps a connection that breaks off from ending the
  // test run.
  const server = createServer((socket) => {
    socket
      .on('error', () => {})
      .once('data', (data) => {
        requests.push(String(data).split(' ')[1] ?? '');
        socket.end('HTTP/1.1 204 No Content\r\n\r\n');
      });
  });
  // Port 0 lets the system choose a free one. The number is known only once the server is
  // listening, so this has to be awaited before address() is called.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  const remote = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Leaves two traces, a changed title and a request, so it is noticed even if only one of them
  // gets through. It has single quotes only, because it also stands in attributes with double
  // quotes.
  const script = `top.document.title='ran';fetch('${remote}/script')`;
  // Each way to load something has a path of its own, so a failing comparison of the requests
  // names the way that was taken.
  const html = `<script>${script}</script><img src="x" onerror="${script}"/><img src="${remote}/img" srcset="${remote}/srcset 2x"/>
    <link rel="stylesheet" href="${remote}/link"/><meta http-equiv="refresh" content="0;url=${remote}/refresh"/>
    <style>@import url(${remote}/import); p { background: url(${remote}/css) }</style><iframe src="${remote}/frame"></iframe>
    <video poster="${remote}/poster"></video><svg xmlns="http://www.w3.org/2000/svg"><image href="${remote}/svg"/>
    <foreignObject><img src="${remote}/nested" onerror="${script}"/><iframe src="${remote}/nested"></iframe></foreignObject></svg>
    <p style="border-image: url(${remote}/inline)"><a href="javascript:${script}">正文</a></p>`;
  // For use within an attribute of the XML, where < must not occur. The quotation marks are
  // replaced at the place of use.
  const escaped = html.replaceAll('<', '&lt;');
  const { page, frame, show } = await previewWindow();

  // In the first two files 正文 is the text of the javascript: link. In the other two the markup
  // goes into attributes and a CDATA section, so an ordinary text is renamed to give the test
  // something to wait for and click.
  const framed = {
    'a.eml': mailOf(html),
    'a.epub': bookOf(html),
    'a.docx': edited(fixture('report.docx'), {
      'word/document.xml': (xml) =>
        xml
          .replace('附录：计算口径', '正文')
          .replace(
            '<w:body>',
            `$&<w:p><w:r><w:sym w:font="x" w:char="41;${escaped.replaceAll('"', '&quot;')}"/></w:r></w:p>`,
          ),
      'word/styles.xml': (xml) => xml.replace(/w:ascii="/g, `$&a;background:url(${remote}/font);font-family:`),
      'word/_rels/document.xml.rels': (xml) =>
        xml.replace(/Target="media[^"]+"/, `Target="${remote}/picture" TargetMode="External"`),
    }),
    'a.pptx': edited(fixture('review.pptx'), {
      'ppt/slides/slide1.xml': (xml) =>
        xml.replace('重点', '正文').replace('typeface="', `$&a;background:url(${remote}/font);`),
      'ppt/slides/slide2.xml': (xml) => xml.replace('区域营收', `<![CDATA[${html.replace('正文', '')}]]>`),
    }),
  };
  for (const [name, content] of Object.entries(framed)) {
    await show(name, content);
    // In the mail and the book this clicks the link with the script.
    await frame.getByText('正文', { exact: true }).click();
    expect(await frame.locator('script, iframe, link, [onerror], [href^="javascript"]').count(), name).toBe(0);
    expect(await page.title()).toBe(name);
  }

  // The three pictures name a web address, a network share, and a local path that leads to the
  // share once its dots are resolved. Each must become a button instead of being loaded.
  await show('a.md', `![图](${remote}/markdown) ![共享](//nas/a.png) ![绕路](file:///a/..//nas/a.png)\n\n${html}`);
  await expect.poll(() => page.getByRole('button', { name: /^加载图片 (图|共享|绕路)/ }).count()).toBe(3);
  // A playlist under the name of a video. Its only segment is at the address of the server, so
  // playing it would cause a request.
  await show('a.mp4', `#EXTM3U\n#EXT-X-TARGETDURATION:10\n#EXTINF:10,\n${remote}/segment.ts\n#EXT-X-ENDLIST\n`);
  await page.getByText('暂不支持预览此类文件').waitFor();
  await show('a.csv', html);
  await page.getByRole('cell', { name: /^<script>/ }).waitFor();
  // Browsers run no scripts and load no further files for an SVG that is shown as an image.
  await show('a.svg', `<svg xmlns="http://www.w3.org/2000/svg" onload="${script}"><image href="${remote}/svg"/></svg>`);
  await isDrawn(page.locator('section img'));
  // Three points with three numbers of four bytes each make 36 bytes, so the model is complete but
  // for the buffer, which lies on the server.
  const buffers = [{ uri: `${remote}/buffer`, byteLength: 36 }];
  const mesh = {
    scenes: [{ nodes: [0] }],
    nodes: [{ mesh: 0 }],
    meshes: [{ primitives: [{ attributes: { POSITION: 0 } }] }],
    accessors: [{ bufferView: 0, componentType: 5126, count: 3, type: 'VEC3' }],
    bufferViews: [{ buffer: 0, byteLength: 36 }],
  };
  await show('a.gltf', JSON.stringify({ asset: { version: '2.0' }, buffers, ...mesh }));
  await page.getByText('暂不支持预览此类文件').waitFor();

  // This window can reach the server, and earlier requests would have arrived before this one.
  await page.evaluate(`fetch('${remote}/control', { mode: 'no-cors' }).then(() => {})`);
  // The exact list matters: the control request must be there, and nothing else.
  expect(requests).toEqual(['/control']);
});
