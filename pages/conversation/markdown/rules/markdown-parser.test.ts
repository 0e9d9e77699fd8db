/*
 * Turns Markdown samples into HTML with renderBlocks, puts the result into a detached element and
 * checks texts, attributes and elements there, so the cases hold for the whole chain of rules and
 * not for a single one. A first render starts the loads that formulas and highlighted code wait
 * for, and no test runs before these have ended. Most tests are tables of a source and what a
 * reader should see of it. Two work differently: file names in code go straight to
 * localFileCandidate, and the last test compares lists of blocks while one object of settled text
 * grows from call to call.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { localFileCandidate } from './inline-code-rule.ts';
import { renderBlocks } from './markdown-parser.ts';
import type { MarkdownRenderSettings } from './render-settings.ts';

/**
 * The overrides are spread last, so they win over the defaults. Each call makes a new set of
 * pending loads unless the caller passes one. The blank in the working directory is there to show
 * up in addresses: the picture test expects it as "%20".
 */
function settingsWith(settings: Partial<MarkdownRenderSettings>): MarkdownRenderSettings {
  return {
    streaming: false,
    inline: false,
    workingDir: '/work dir',
    enableLocalFileLinks: false,
    skills: [],
    citesPages: true,
    language: 'zh',
    pendingLoads: new Set(),
    ...settings,
  };
}

/**
 * No settled text is passed, so each call parses its source from the start and tests can't affect
 * each other through it. The blocks are joined without a separator, and any line break between
 * them comes from the renderer.
 */
function render(source: string, settings: Partial<MarkdownRenderSettings> = {}): HTMLElement {
  const root = document.createElement('div');
  root.innerHTML = renderBlocks(source, settingsWith(settings)).join('');
  return root;
}

/**
 * Texts come in document order, and a match within a match counts twice: once in the text of the
 * outer element and once by itself. Expected lists with nested items or nested emphasis rely on
 * this.
 */
const texts = (root: Element, selector: string) =>
  Array.from(root.querySelectorAll(selector), (each) => each.textContent);
const cells = (source: string) => Array.from(render(source).querySelectorAll('tr'), (row) => texts(row, 'th, td'));

// The render adds its promises to the set passed here, which is why the default set won't do:
// nobody could wait for it. Without this wait the first tests would see formulas and code as they
// look before their library is there, and the last test could settle nothing, as renderBlocks
// settles only while no load is pending.
beforeAll(async () => {
  const pendingLoads = new Set<Promise<void>>();
  render('$a$\n```python\nx\n```', { pendingLoads });
  await Promise.all(pendingLoads);
});

describe('tables', () => {
  test.each([
    ['`a|b` | c \\| d', ['a|b', 'c | d']],
    ['**a|b** | [c|d](https://e.com)', ['a|b', 'c|d']],
    ['\\*a\\* `|` | [1]', ['*a* |', '1']],
    ['https://a.com|`b|c`', ['https://a.com', 'b|c']],
    ['$5 | $10', ['$5', '$10']],
    ['`a | b`', ['a | b', '']],
  ])('split the row %s', (row, expected) => {
    // The head has two cells, so every row must come out with two. "$5 | $10" is split because the
    // dollar signs are prices, while the bar in "`a | b`" belongs to the code, which leaves one
    // cell and an empty one as padding.
    expect(cells(`| h | i |\n|---|---|\n| ${row} |`)).toEqual([['h', 'i'], expected]);
  });

  // The indentation of four spaces would make this a code block by the standard. The head has
  // three cells but the delimiter only two, so the third column falls back to "left", and the row,
  // whose formula keeps its bars, gets an empty third cell.
  test('keep a formula with bars in one cell, pad to the widest row and align by the delimiter', () => {
    const root = render('    | a | b | c |\n    |:-:|--:|\n    | $|x|$ | y |');
    expect(texts(root, 'annotation')).toEqual(['|x|']);
    expect(Array.from(root.querySelectorAll('td'), (cell) => cell.style.textAlign)).toEqual([
      'center',
      'right',
      'left',
    ]);
  });

  // The first two have no delimiter line. The third has one, but padding its 500 rows to the 500
  // columns of the head would make 250,000 cells from a short source. The title shows the index of
  // the case, since the source would be far too long.
  test.each(['| a |', '| a |\n| b |', `${'| a '.repeat(500)}\n|-|\n${'|\n'.repeat(500)}`])(
    'are refused (%#)',
    (source) => {
      expect(cells(source)).toEqual([]);
    },
  );
});

describe('formulas', () => {
  // Each case has a source, the TeX of its formulas in order and the number of those set as
  // blocks. The TeX is read from the annotation, thus after repairs: "\frac a b" is expected as
  // "\frac{a}{b}" and "5%" as "5\%". A "\[…\]" within a sentence still makes a block, whereas
  // "$$a$$" within one stays text. Many cases expect nothing, because a dollar sign may also be a
  // price, a shell variable or a cell reference.
  test.each([
    ['a \\( x \\) b $y$', ['x', 'y'], 0],
    ['So \\[a^2\\] holds.\n\nText.\n\nAnd \\[b = c\\] too.', ['a^2', 'b = c'], 2],
    [
      '\\[\n3x+5=20\n\\]\n\n得\\[x=5\\]，\\[ 利润 \\]。$利润=收入-成本$',
      ['3x+5=20', 'x=5', '利润', '利润=收入-成本'],
      3,
    ],
    ['$$a$$ is one.\n\nText.\n\n$$\nb\n$$', ['b'], 1],
    ['> \\[\n> a\n> =\n> - b\n> \\]', ['a\n=\n- b'], 1],
    ['- item\n  $$\n  a\n  $$', ['a'], 1],
    ['The sum is $$\na\n$$\n\nText.\n\n$$\nb\n$$\n$$\nc\n$$', ['b', 'c'], 2],
    ['$$\nunclosed', [], 0],
    ['a $$ and a $ stay', [], 0],
    ['The budget holds $1,200 and $3,400. $5 now, $7 next year; $5/$7. But $x$ and $5$.', ['x', '5'], 0],
    ['$2 x$ and $3 \\text{ apples}$', ['2 x', '3 \\text{ apples}'], 0],
    [
      '此时 $ \\frac{S}{2} = 1 $，点 $ A $、$ B $，$ x = 5 $。$ 5 and $ 7, $ 9 - $ 4',
      [' \\frac{S}{2} = 1 ', ' A ', ' B ', ' x = 5 '],
      0,
    ],
    ['单价为$5，数量为$x$；每月$200，或者100$。', ['x'], 0],
    ['每个$5买$n$个，汇率$1=7元，共$\\alpha$元。', ['n', '\\alpha'], 0],
    ['共$5元$，取$3个$A类，$2x$和$y$。', ['2x', 'y'], 0],
    ['PATH=$HOME/bin:$PATH, "$a"/"$b"', [], 0],
    ["Nobu ($$$) is pricey, Joe's ($) is cheap, $x$", ['x'], 0],
    ['收入($)、支出（$），Income ($): 12\nCosts ($): 9', [], 0],
    ['币种：US$、HK$、A$；(in US$) and (in US$)；把$JAVA_HOME/bin加到$PATH里', [], 0],
    [`尊敬的\${name}，您的订单\${orderId}已发货，预计\${date}送达。`, [], 0],
    ['单价（$/吨）和运费（$/吨），Cost ($/kg) and freight ($/kg)，1$=7.1¥，100$≈710元，1$≈7元', [], 0],
    ['特殊字符（!@#$%^&*），不要使用 P@$$w0rd；$p = 5%$ 和 $\\\\ 6\\%$', ['p = 5\\%', '\\\\ 6\\%'], 0],
    ['在列标前加$锁定列，在行号前加$锁定行；VLOOKUP($A2,Sheet2!$A:$D,4,0)', [], 0],
    [
      '点A$(1,2)$、B$(3,4)$，X~N$(0,1)$，O$(n)$，2$x$，Na$^+$K$^+$，2$π$',
      ['(1,2)', '(3,4)', '(0,1)', '(n)', 'x', '^+', '^+', 'π'],
      0,
    ],
    ['25$^\\circ$C, H$_2$O, the $n$th and the $(k+1)$th, a$$x$$b', ['^\\circ', '_2', 'n', '(k+1)'], 0],
    ['`\\(a\\)`\n\n    \\[b\\]\n\n~~~\n$\\sqrt x$\n~~~', [], 0],
    ['[see $x$](https://a.com)', ['x'], 0],
    [
      '\\(n \\log n\\), \\(O(n log n)\\), \\(speed\\), \\(Preis = 5\\) \\[\\text{one two}\\]',
      ['n \\log n', 'O(n log n)', 'speed', 'Preis = 5', '\\text{one two}'],
      1,
    ],
    [
      '$\\frac a b + \\sqrt xy + \\boxed (1)$ $\\boxed 42 \\to$',
      ['\\frac{a}{b} + \\sqrt{xy} + \\boxed{1}', '\\boxed{42}\\to'],
      0,
    ],
  ])('in %j', (source, formulas, blocks) => {
    const root = render(source);
    expect(texts(root, 'annotation')).toEqual(formulas);
    expect(root.querySelectorAll('.math-block')).toHaveLength(blocks);
  });
});

test.each([
  ['付款\\(见附件 2\\)', '付款(见附件 2)'],
  ['价格\\(含税\\)见\\[1\\]', '价格(含税)见[1]'],
  ['Herr \\[Name\\], \\[ \\] ja, E\\[a="b"\\]', 'Herr [Name], [ ] ja, E[a="b"]'],
  ['\\[Name des\nKunden\\]', '[Name des\nKunden]'],
])('the escaped brackets of %j are no formula', (source, text) => {
  const root = render(source);
  expect(root.querySelector('.katex')).toBeNull();
  // The backslashes must be gone and the brackets kept, as for any escaped character. The check
  // for a missing formula alone would also pass if the text had been lost.
  expect(root.textContent.trim()).toBe(text);
});

test('chemical equations have their own signs', () => {
  // The visible half of the formula is read here, because the annotation would only repeat the
  // source, where the arrow for a precipitate is still the letter "v".
  expect(texts(render('$\\ce{Ba^2+ + SO4^2- -> BaSO4 v}$'), '.katex-html')).toEqual([expect.stringContaining('↓')]);
});

// "[0]", "[07]" and "[100]" fall outside the range, and "[3]" is the text of a link. The "[4]" is
// a badge inside a link's text, so it appears in both lists.
test('citation badges are numbers from 1 to 99 that are no link', () => {
  const root = render('[x] [12] [0] [07] [100] [3](https://a.com) [see [4]](https://b.com)');
  expect(texts(root, '.referer-badge')).toEqual(['12', '4']);
  expect(texts(root, 'a')).toEqual(['3', 'see 4']);
  expect(render('m[1][2]', { citesPages: false }).innerHTML).toBe('<p>m[1][2]</p>\n');
});

// The third case has an outer list that counts 1, 2 and an inner one that starts at 3, so only the
// inner item gets a number. "01." passes as 1 because the numbers are compared as numbers, and a
// number repeated before each item counts as automatic.
test.each([
  ['14. Januar\n4. Februar', ['14. Januar', '4. Februar']],
  ['2) b\n\n5) e\n\n7) - g', ['2) b', '5) e', '7) g', 'g']],
  ['1. a\n\n   3. c\n2. b', ['a 3. c', '3. c', 'b']],
  ['1. a\n1. b', ['a', 'b']],
  ['01. a\n02. b', ['a', 'b']],
])('the items of %j have a number in their text unless they count from 1', (source, items) => {
  expect(texts(render(source), 'li').map((text) => text.trim().replaceAll(/\s+/g, ' '))).toEqual(items);
});

// By the standard, asterisks after a punctuation mark can't close when a letter follows directly,
// which is the usual case in Chinese. Relaxing that makes it harder to leave multiplication,
// masked digits, wildcards and blanks to fill in alone, so a change to the emphasis rules has to
// satisfy both kinds of case.
test.each([
  ['**注意：**请先备份', ['注意：']],
  ['增长了**100%**的收入，运行**`npm i`**来安装', ['100%', 'npm i']],
  ['这是**“引用”**吗？~~旧价：~~新价', ['“引用”', '旧价：']],
  ['**版本：**Python**（推荐）**，**甲**：**b**', ['版本：', '（推荐）', '甲', 'b']],
  ['**首先，**我们，**其次；**然后', ['首先，', '其次；']],
  ['这是*重点*。发表在*Nature*和*Science*上，（*p*值）', ['重点', 'Nature', 'Science', 'p']],
  ['甲*（见注）和乙*（见注），snake__（a）__中', []],
  ['**售价=成本*(1+20%)**，**总价=单价*数量*(1-折扣)**', ['售价=成本*(1+20%)', '总价=单价*数量*(1-折扣)']],
  ['体积重=长*宽*高/6000，毛利=收入*毛利率，净利=收入*净利率；*E*=*mc*²', ['E', 'mc']],
  ['280*3,5*1,19，=B2*C2*D2，30元/㎡*面积，即 30*80，里程/100*油耗*油价，(a-b)*比例*系数', []],
  ['总评 = 平时*30% + 期中*30% + 期末*40%，总价=（单价*数量）*（1+税率）', []],
  ['王*明、李*华、张*，尺寸（长*宽*高）', []],
  ['20cm*30cm*40cm，π*r*r，price*count + fee*count，2**3 und 4**5，Top**10**，e**X**tensible', ['10', 'X']],
  ['带*的为选填，乘号用“*”表示，带"*"的必填，COUNT(*)和SUM(*)', []],
  ['支持 *.jpg、*.png 和 *.gif，忽略 *.log、*.tmp 等，src/*.ts 和 lib/*.ts，(*.xls;*.xlsx)，192.168.*.*', []],
  ['系数为0.123***，说明显著；另一系数为-0.045**，说明较弱。一等奖：张**、李**；二等奖：王**、赵**', []],
  ['电话138***5678、139***1234，尾号****1234的卡，手机号 **138****5678** 已绑定', ['138****5678']],
  ['姓名：____，性别：____，Date: ___/___/___ （____）和（____），__粗__', ['粗']],
  ['*node*.value has a __name__, snake_case_name', ['node', 'name']],
  ['*C++*, *(see below)*.', ['C++', '(see below)']],
])('the marked words of %j, which has no spaces around them', (source, words) => {
  expect(texts(render(source), 'strong, em, s')).toEqual(words);
});

// Both checks matter: a sign taken for a quotation would vanish from the text and add a
// blockquote. The last case has four real ones, two at the top level and one in each list item.
test.each([
  ['- >28：肥胖\n- 24–28：超重', '>28：肥胖 24–28：超重', 0],
  ['标准：\n>=90：优秀\n>80 良好\n60：及格 -> 补考', '标准： >=90：优秀 >80 良好 60：及格 -> 补考', 0],
  ['- > 90%：优秀\n- >¥100：包邮\n1. > $500', '> 90%：优秀 >¥100：包邮 > $500', 0],
  ['> 28 Leute\n\n>1. Erstens\n\n- > Zitat\n- > 1. Erstens', '28 Leute Erstens Zitat Erstens', 4],
])('a sign for a comparison begins no quotation in %j', (source, text, quotations) => {
  const root = render(source);
  expect(root.textContent.trim().replaceAll(/\s+/g, ' ')).toBe(text);
  expect(root.querySelectorAll('blockquote')).toHaveLength(quotations);
});

// Each paragraph, heading, item or cell is judged alone, so one list or table can have both kinds.
// "j" is missing from the result because it has no quote or dash that would need the class.
test('only texts without Chinese have English punctuation', () => {
  const source = ['# “a”', 'b – c', '“中” d', '- e…\n- f…中', '| “g” | “中” |\n|-|-|', '> h — i', 'j'].join('\n\n');
  expect(texts(render(source), '.markdown-english')).toEqual(['“a”', 'b – c', 'e…', '“g”', 'h — i']);
});

test('only addresses with a scheme become links, and file addresses stay as written', () => {
  const root = render('a.com me@a.com https://a.com/中 file:///tmp/中%.md');
  // The text of a link is decoded for reading, except for the blank, at which a copied address
  // would end.
  expect(render('https://a.com/%E4%B8%AD%20b').textContent.trim()).toBe('https://a.com/中%20b');
  const addresses = Array.from(root.querySelectorAll('a'), (link) => link.getAttribute('href'));
  expect(addresses).toEqual(['https://a.com/%E4%B8%AD', 'file:///tmp/中%.md']);
});

test.each([
  ['打开 https://www.a.com即可', 'https://www.a.com'],
  ['访问http://127.0.0.1:8080查看', 'http://127.0.0.1:8080'],
  ['http://a.com/p1.html即可看到', 'http://a.com/p1.html'],
  ['https://a.com/**/b', 'https://a.com/**/b'],
  ['https://a.com/wiki/访问控制', 'https://a.com/wiki/访问控制'],
  ['https://a.com/item/IBM中国', 'https://a.com/item/IBM中国'],
  ['https://a.com/s?wd=Python下载', 'https://a.com/s?wd=Python下载'],
  ['https://a.com/wiki/C语言', 'https://a.com/wiki/C语言'],
  ['https://a.com/2024年度报告.pdf', 'https://a.com/2024年度报告.pdf'],
  ['访问**http://a.com/p1.html**查看', 'http://a.com/p1.html'],
  ['https://a.com/wiki/中国v1.0版', 'https://a.com/wiki/中国v1.0版'],
  ['https://中文.com/a', 'https://xn--fiq228c.com/a'],
])('the address in %j ends before the sentence goes on', (source, address) => {
  expect(decodeURI(render(source).querySelector('a')?.getAttribute('href') ?? '')).toBe(address);
});

// A definition leaves no text behind, hence the empty strings. "10:30" is shown because a scheme
// must begin with a letter, and "版本v1.0" because an extension must.
test.each([
  ['https://a.com', ''],
  ['文档/安装', ''],
  ['a.md#top', ''],
  ['LICENSE', ''],
  ['你好！', '[a]: 你好！'],
  ['版本v1.0', '[a]: 版本v1.0'],
  ['10:30', '[a]: 10:30'],
  ['Ready', '[a]: Ready'],
])('the line "[a]: %s" defines a link, or is shown', (address, text) => {
  expect(render(`[a]: ${address}`).textContent.trim()).toBe(text);
});

test('a list of sources is shown unless its numbers are those of links', () => {
  // The code has the shape of a link to a number, "["a"][0]", and must not count as one. Otherwise
  // the sources would be taken for definitions and vanish.
  const list = '见[1][2]\n`data["a"][0]`\n\n[1]: https://a.com\n[2]: https://b.com "B"';
  expect(render(list, { citesPages: false }).textContent.trim()).toBe(list.replace('\n\n', '\n').replaceAll('`', ''));
  expect(texts(render(`35${list}\n\n[A][1]`, { citesPages: false }), 'a')).toEqual(['[1]', '[2]', 'A']);
  expect(texts(render('35[^1]\n\n[^1]: https://a.com', { citesPages: false }), 'p')).toEqual([
    '35[^1]',
    '[^1]: https://a.com',
  ]);
  expect(texts(render('[^1]: A note\n    that goes on'), 'p')).toEqual(['[^1]: A note\nthat goes on']);
});

// The " (b.md)" added behind each link shows that a name with spaces ends at its own closing
// parenthesis. "see section 3.1" has no extension that begins with a letter, so the standard
// parser gets it and refuses the blanks. "OH" is refused as part of a chemical formula.
test.each([
  ['a b.md', 'a b.md'],
  ['/my work/report (final 2).pdf', '/my work/report (final 2).pdf'],
  ["Bob's plan.md#L10", "Bob's plan.md#L10"],
  ['new folder/', 'new folder/'],
  ['file:///my work/a.md', 'file:///my work/a.md'],
  ['a.md "title b.md"', 'a.md'],
  ['see section 3.1', undefined],
  ['x, y/2', undefined],
  ['以下简称"甲方"', undefined],
  ['不超过5.5元', undefined],
  ['OH', undefined],
  ['LICENSE', 'LICENSE'],
  ['合同.docx', '合同.docx'],
])('the link [text](%s) opens %s', (destination, path) => {
  const root = render(`[text](${destination}) (b.md)`);
  expect(decodeURI(root.querySelector('a[href]')?.getAttribute('href') ?? '')).toBe(path ?? '');
  expect(root.textContent.trim()).toBe(`${path ? 'text' : `[text](${destination})`} (b.md)`);
});

test.each([
  ['//cdn.a.com/x', 'https://cdn.a.com/x', null],
  ['www.a.com/x', 'https://www.a.com/x', null],
  ['tel:+49123', null, 'tel:+49123'],
  ['vscode:extension/a', null, 'vscode:extension/a'],
  ['docs/a.md', 'docs/a.md', null],
])('a link to %s has the address %s and the title %s', (address, href, title) => {
  const link = render(`[text](${address})`).querySelector(href ? 'a' : 'span');
  expect([link?.getAttribute('href'), link?.getAttribute('title'), link?.textContent]).toEqual([href, title, 'text']);
});

test('angle brackets stay where they hold no address that opens', () => {
  const root = render('std::vector<std::string>, <HH:mm>, <https://a.com>');
  expect(root.textContent.trim()).toBe('std::vector<std::string>, <HH:mm>, https://a.com');
});

test.each([
  ['> **Warning**: hot', 'warning', 'hot'],
  ['> **Tip**：\n> save *now*', 'tip', 'save now'],
  ['> **Note:** no marker', undefined, undefined],
  ['> outer\n> > **Danger** inner', 'danger', 'inner'],
])('the admonition of %j', (source, kind, body) => {
  const root = render(source);
  expect(root.querySelector('.admonition')?.classList[1]).toBe(kind && `admonition-${kind}`);
  expect(root.querySelector('.admonition-body')?.textContent.trim()).toBe(body);
});

// "#" and "%" must be encoded in a local path, or the first would start a fragment and the second
// an escape. Addresses of the web stay as written.
test.each([
  ['<./a#1 100%.png>', 'file:///work%20dir/a%231%20100%25.png'],
  ['/tmp/图.png', 'file:///tmp/%E5%9B%BE.png'],
  ['C:/a.png', 'file:///C:/a.png'],
  ['//a.com/b.png', '//a.com/b.png'],
  ['https://a.com/b.png', 'https://a.com/b.png'],
])('the picture %s', (address, expected) => {
  expect(render(`![a](${address})`).querySelector('img')?.getAttribute('src')).toBe(expected);
});

// "./src\a.weird" becomes "src/a.weird", and its slash makes up for the unknown extension.
// "user.name" has neither a slash nor a known extension, so it names no file.
test.each([
  ['/a/b.weird', '/a/b.weird'],
  ['C:\\a\\b.txt', 'C:\\a\\b.txt'],
  ['file:///a/b%20c.md', '/a/b c.md'],
  ['./src\\a.weird', '/w/src/a.weird'],
  ['Report.PDF', '/w/Report.PDF'],
  ['流程.vboard', '/w/流程.vboard'],
  ...['user.name', 'src/main', '../a.md', 'cat -n a.md', '*.md', '~/a.md', 'file:///a%zz.md', 'https://a.com/b.md'].map(
    (code) => [code, null] as [string, null],
  ),
])('the file that the code %s may name', (code, expected) => {
  expect(localFileCandidate(code, '/w/')).toBe(expected);
});

// Marks that are still open get closed, and what can't be shown yet, such as half a link, is held
// back. That has a limit: "[0, 1)" is hidden at first but shown once 300 more letters have
// followed. A lone "-" below a text is held back too, since it would turn the text into a heading
// for a moment.
test.each([
  ['a **bold', '<p>a <strong>bold</strong></p>'],
  ['a **bold *both ', '<p>a <strong>bold <em>both</em></strong></p>'],
  ['a **bold*', '<p>a <strong>bold</strong></p>'],
  ['a **', '<p>a</p>'],
  ['**run `a_b *', '<p><strong>run <code>a_b</code></strong></p>'],
  ['**see [text](https://a.c', '<p><strong>see </strong></p>'],
  ['see [text]', '<p>see </p>'],
  ['see [text](/a_(b', '<p>see </p>'],
  ['see <https://a.c', '<p>see </p>'],
  ['see [![a_b](/a.png)](https://a.c', '<p>see </p>'],
  ['see [a long\ntext](https://a.c', '<p>see </p>'],
  ['a [0, 1) b', '<p>a </p>'],
  [`a [0, 1) ${'b'.repeat(300)}`, `<p>a [0, 1) ${'b'.repeat(300)}</p>`],
  ['COUNT(*) FROM "*" a', '<p>COUNT(*) FROM "*" a</p>'],
  ['*注：长*宽', '<p><em>注：长*宽</em></p>'],
  ['a **b** *c **d', '<p>a <strong>b</strong> <em>c <strong>d</strong></em></p>'],
  ['a\\\n', '<p>a</p>'],
  ['[a](/_b) and https://a.c/_b c', '<p><a href="/_b">a</a> and <a href="https://a.c/_b">https://a.c/_b</a> c</p>'],
  ['* snake_case 2 * 3', '<ul><li>snake_case 2 * 3</li></ul>'],
  ['a *\n\nb', '<p>a *</p><p>b</p>'],
  ['a 2*3 = 2**10', '<p>a 2*3 = 2**10</p>'],
  ['注：*、**、', '<p>注：*、**、</p>'],
  ['text\n```', '<p>text</p>'],
  ['a ~~old', '<p>a <s>old</s></p>'],
  ['要点如下：\n-', '<p>要点如下：</p>'],
  ['要点如下：\n--', '<p>要点如下：</p>'],
  ['要点如下：\n=', '<p>要点如下：</p>'],
  ['要点如下：\n1.', '<p>要点如下：</p>'],
  ['- a\n  - ', '<ul><li>a</li></ul>'],
  ['> a\n> -', '<blockquote><p>a</p></blockquote>'],
  ['Title\n-\n', '<h2>Title</h2>'],
  ['a\n\n***', '<p>a</p>'],
  ['a\n\n$$\n\\frac{a_1}{b}\n$', '<p>a</p><div class="math-block math-pending">…</div>'],
  ['\\[ a_1', '<div class="math-block math-pending">…</div>'],
  ['$$\na\n\nAn _end_', '<p>$$<br>a</p><p>An <em>end</em></p>'],
  ['a $x_1 +', '<p>a </p>'],
  ['a \\(x_1', '<p>a </p>'],
  [`a $ \\frac{1}{${'2'.repeat(99)}`, '<p>a </p>'],
  [`a $HOME ${'b'.repeat(60)}`, `<p>a $HOME ${'b'.repeat(60)}</p>`],
  ['for $5 now', '<p>for $5 now</p>'],
])('a stream that has reached %j', (source, html) => {
  expect(render(source, { streaming: true }).innerHTML.replaceAll('\n', '')).toBe(html);
});

test('an open fence is a code block without any closer added, and a final text is not repaired', () => {
  expect(texts(render('a_b **c\n```js\nx = `y * 2\n-', { streaming: true }), 'pre')).toEqual(['x = `y * 2']);
  expect(render('a **b [c').textContent).toBe('a **b [c\n');
});

describe('fences', () => {
  test.each([
    ['Python  extra', 'a | b\nc | d', '.hljs.language-python'],
    ['python', 'a | b\nc | d\ne | f', 'pre.ascii-art'],
    ['powershell', 'echo "a"', '.hljs-string'],
    ['rust', 'fn a() {}', '.code-block-wrapper code:not(.hljs)'],
    ['MERMAID', 'nonsense', '[data-mermaid]'],
    ['', '- A\n- B', '[data-mermaid]'],
    ['diagram', '+---+    +---+\n| A | -> | B |\n+---+    +---+', '.code-block-wrapper'],
    ['flow', '│ A │ → │ B │', 'pre.ascii-art'],
    ['mermaid', 'xychart-beta\ny-axis "─" 4000 --> 11000', '[data-mermaid^="xychart"]'],
    ['', 'def f(x) -> int:\n    return x', '.code-block-wrapper'],
    ['text', 'Name\n----\na', '.code-block-wrapper'],
    ['flow', 'Start\nA -> B', '[data-mermaid*="N0"]'],
    ['text', 'graph TD\nA --> B', '.code-block-wrapper'],
    ['svg', '<svg viewBox="0 0 1 1"/>', '.velmor-svg-wrapper svg'],
    ['svg', '<svg/>', '.code-block-wrapper'],
    ['widget', '<svg viewBox="0 0 1 1"/>', '.visual-widget-svg svg'],
    ['visual-widget', '{"content": ', 'details.visual-widget-error'],
  ])('%s with %j', (info, text, selector) => {
    expect(render(`\`\`\`${info}\n${text}\n\`\`\``).querySelector(selector)).not.toBeNull();
  });

  test('the source of a document may have code blocks of its own', () => {
    const source = '# A\n```bash\nnpm i\n```\n```js\nx\n```\nEnd';
    expect(texts(render(`\`\`\`markdown\n${source}\n\`\`\`\nB`), 'pre, p')).toEqual([`${source}\n`, 'B']);
    expect(texts(render(`\`\`\`md\n${source}`, { streaming: true }), 'pre, p')).toEqual([source]);
    const tree = '# A\n\n```\nsrc/\n```\nEnd';
    expect(texts(render(`\`\`\`md\n${tree}\n\`\`\`\n\nB`), 'pre, p')).toEqual([`${tree}\n`, 'B']);
    expect(texts(render('```md\nA\n```\nB\n```\nx\n```'), 'pre, p')).toEqual(['A\n', 'B', 'x\n']);
    // As the standard has it
    expect(texts(render('```md\n```js\n```\nB\n```js\nx\n```'), 'pre, p')).toEqual(['```js\n', 'B', 'x\n']);
  });

  test('the indented paragraphs of a letter are no code', () => {
    const source = '您好：\n\n    **感谢**您的来信。\n\n    npm i # 安装，再运行\n\n    名称    数量：2';
    expect(texts(render(source), 'p')).toEqual(['您好：', '感谢您的来信。']);
  });

  // The source is the same in both renders and only the streaming flag differs.
  test('a list becomes a diagram only when it is complete', () => {
    const source = '```\n- A\n- B';
    expect(render(source, { streaming: true }).querySelector('[data-mermaid]')).toBeNull();
    expect(render(source).querySelector('[data-mermaid]')).not.toBeNull();
  });

  test('a widget that is still on its way shows no failure', () => {
    expect(render('```widget\n{"content": ', { streaming: true }).textContent.trim()).toBe('正在渲染图表…');
  });
});

// A head counts before its delimiter has arrived, but a blank line after it rules the delimiter
// out, so the last case has none.
test('the head of a table is one from its first cell on', () => {
  const rows = (source: string) => texts(render(source, { streaming: true }), 'th');
  expect(['| a', '| a | b |\n', '| a | b |\n|:-', '| a | b |\n\n'].map(rows)).toEqual([
    ['a'],
    ['a', 'b'],
    ['a', 'b'],
    [],
  ]);
});

test.each(['\n', '\r\n'])(
  'a streaming text looks the same whether its start is parsed again or not (%j)',
  (lineEnd) => {
    // The sample has blocks that change late: "10. c" stops the list from counting from 1 and so
    // alters its earlier items, and the formula stands as several paragraphs until its closer
    // joins them.
    const text = [
      '# Title\n\nOne\ntwo\n===\n\n1. a\n\n2. b\n\n   more\n\n10. c\n\n| a | b |\n|---|---|\n| 1 | 2 |\n',
      '$$\na\n\nb\n\nc\n\nd\n$$\n\n> **Note** one\n\n> two\n\n```python\nx\n\ny\n```\n\n```md\na\n\n```js\nb\n```\n\nc\n```\n\n---\n\n    code\n\n    more\n\nThe **end',
    ]
      .join('\n')
      .replaceAll('\n', lineEnd);
    const settings = settingsWith({ streaming: true });
    const settled = { source: '', blocks: [] };
    for (let length = 1; length <= text.length; length++) {
      const start = text.slice(0, length);
      expect(renderBlocks(start, settings, settled)).toEqual(renderBlocks(start, settings));
    }
    // Without this check the test would also pass if nothing were ever settled, because both
    // renders would then do the same work.
    expect(settled.source).toContain('python');
  },
);
