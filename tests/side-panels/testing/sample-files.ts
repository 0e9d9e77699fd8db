import { readFileSync } from 'node:fs';
import { zipOf } from './zip-writer.ts';

/** "区域", "华东" and "华南" in GBK. */
const GBK = { region: 'c7f8d3f2', east: 'bbaab6ab', south: 'bbaac4cf' };

export function fixture(name: string): Buffer {
  return readFileSync(new URL(`./fixtures/${name}`, import.meta.url));
}

/** ASCII text in which "{region}" and similar marks are replaced by the words of `GBK`. */
export function inGbk(text: string): Buffer {
  const word = (_: string, name: keyof typeof GBK) => Buffer.from(GBK[name], 'hex').toString('latin1');
  return Buffer.from(text.replace(/\{(\w+)\}/g, word), 'latin1');
}

/** With one inline picture, "cid:chart", and one attachment. */
export function mailOf(html: string): string {
  return `From: =?gb2312?B?u6q2qw==?= <east@example.com>
To: team@example.com
Subject: 季度报告
Date: Tue, 30 Sep 2025 10:00:00 +0800
Content-Type: multipart/mixed; boundary=part

--part
Content-Type: text/html; charset=utf-8

${html}
--part
Content-Type: image/png
Content-ID: <chart>
Content-Transfer-Encoding: base64

${fixture('chart.png').toString('base64')}
--part
Content-Type: text/csv
Content-Disposition: attachment; filename="margin.csv"

a,b
--part--
`;
}

/** Two chapters, the first of which has this body, and the picture "../chart.png". */
export function bookOf(body: string): Buffer {
  const page = (content: string) =>
    `<html xmlns="http://www.w3.org/1999/xhtml"><head><title/></head><body>${content}</body></html>`;
  return zipOf([
    ['META-INF/container.xml', '<container><rootfiles><rootfile full-path="book/main.opf"/></rootfiles></container>'],
    [
      'book/main.opf',
      `<package xmlns="http://www.idpf.org/2007/opf"><manifest><item id="nav" href="nav.xhtml" properties="nav"/>
        <item id="a" href="text/one.xhtml"/><item id="b" href="text/two%202.xhtml"/></manifest>
        <spine><itemref idref="a"/><itemref idref="b"/></spine></package>`,
    ],
    [
      'book/nav.xhtml',
      page('<nav><a href="text/one.xhtml">第一章</a><a href="text/two%202.xhtml#top">第二章</a></nav>'),
    ],
    ['book/text/one.xhtml', page(body)],
    ['book/text/two 2.xhtml', page('<p>故事的结尾</p>')],
    ['book/chart.png', fixture('chart.png')],
  ]);
}

/** A tenth of a second of silence. */
export function sound(): Buffer {
  const header = '52494646 44030000 57415645 666d7420 10000000 0100 0100 401f0000 401f0000 0100 0800 64617461 20030000';
  return Buffer.concat([Buffer.from(header.replaceAll(' ', ''), 'hex'), Buffer.alloc(800, 128)]);
}

export const PYRAMID_OBJ = 'v 0 0 0\nv 1 0 0\nv 0 0 1\nv 0 1 0\nf 1 2 3\nf 1 2 4\nf 1 3 4\nf 2 3 4\n';

/** A circle and a text in GBK. */
export const PLATE_DXF = inGbk(
  '0 SECTION 2 ENTITIES 0 CIRCLE 10 0 20 0 40 50 0 TEXT 10 -20 20 0 40 10 1 {east} 0 ENDSEC 0 EOF'.replaceAll(
    ' ',
    '\n',
  ),
);
