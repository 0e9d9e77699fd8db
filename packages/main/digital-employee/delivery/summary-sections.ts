import type { SessionMessage } from '@velmor/shared/agent-server/session';
import type { WorkItemDetail } from '@velmor/shared/digital-employee/work-item';
import { fieldsOf } from '@velmor/shared/is-record';

/** Every heading that ends a section, besides the English ones. */
const LABELS = [
  '问题定位/根因',
  '问题定位 / 根因',
  '问题定位',
  '问题',
  '根本原因',
  '根因',
  '原因',
  '分析',
  '解决方案',
  '修复方案',
  '处理方案',
  '验证结果',
  '测试结果',
  '提交 SHA',
  '提交',
  'MR URL',
  'Pull Request',
  'MR',
  '可复用能力',
  '能力沉淀',
];

/** English headings, and the label that each of them stands for. */
const ENGLISH_LABELS: [string, string][] = [
  ['(?:[a-z ]+/ ?)?root[ -]cause(?: analysis)?|cause', '根因'],
  ['(?:problem )?(?:diagnosis|analysis|location)', '问题定位'],
  ['problem(?: description)?|issue', '问题'],
  ['solution|fix', '解决方案'],
  ['(?:verification|validation|test)(?: results?)?|tests|testing', '验证结果'],
  ['commit(?: sha)?', '提交'],
  ['merge request', 'MR'],
  ['reusable (?:capability|capabilities|experience)', '可复用能力'],
];
/** These also begin sentences such as "Fix: …", so with text after them they need the form of a heading. */
const AMBIGUOUS = /^(?:cause|analysis|issue|fix|tests?|testing)$/i;

const HEADING = headingPattern();
/** Models write the colon before the closing stars as often as after them. */
const BOLD_COLON = /^((?:[ \t]*\*[ \t])?[^*:：]*\*\*[^*:：]+)([:：])[ \t]*\*\*/;
const NOTHING = /^(无|没有|暂无|不适用|none|nothing|n\/a)[。.]?$/i;
const TAG = /^\s*(?:\[(技能|工作流|工具|skill|workflow|tool)\]|【(技能|工作流|工具)】)\s*/i;
const KINDS: Record<string, string> = { 工作流: 'workflow', 工具: 'tool', workflow: 'workflow', tool: 'tool' };
const COMMIT = /(?:提交 SHA|commit sha|commit|提交)\s*[:：]?\s*`?([0-9a-f]{7,40})/i;
const ADDRESS = /(?:MR URL|MR|Pull Request)\s*[:：]?\s*(https?:\/\/\S+)/i;

/** What the agent's last words say about the result. Only what was found is set. */
export interface ParsedSummary {
  raw?: string;
  problem?: string;
  rootCause?: string;
  solution?: string;
  testResult?: string;
  /** Null when the section says that there is none. */
  reusableCapability?: string | null;
  reusableCapabilityKind?: string | null;
  commitSha?: string;
  mrUrl?: string;
}

/** The text of the last answer that has any; answers of mere tool calls are passed over. */
export function summaryTextOf(messages: SessionMessage[]): string | undefined {
  return messages
    .filter(({ info }) => (fieldsOf(info).role ?? 'assistant') === 'assistant')
    .map(({ parts }) => textOf(parts))
    .findLast((text) => text !== '');
}

export function parseSummary(raw: string | undefined): ParsedSummary {
  if (!raw) return {};
  const section = (...labels: string[]) => parseResultSection(raw, labels);
  return {
    raw,
    problem: section('问题', '问题定位'),
    rootCause: section('问题定位/根因', '问题定位 / 根因', '根因', '根本原因', '原因', '分析') ?? section('问题定位'),
    solution: section('解决方案', '修复方案', '处理方案'),
    testResult: section('验证结果', '测试结果'),
    ...reusableCapabilityOf(section('可复用能力', '能力沉淀')),
    commitSha: COMMIT.exec(raw)?.[1],
    mrUrl: ADDRESS.exec(raw)?.[1]?.replace(/[)\]，。]+$/, ''),
  };
}

/** The first section under one of the labels. */
function parseResultSection(text: string, labels: string[]): string | undefined {
  const wanted = labels.map((label) => label.toLowerCase());
  let section: string[] | undefined;
  for (const line of text.split(/\r?\n/)) {
    const heading = headingOf(line);
    if (section && heading) break;
    if (section) section.push(line);
    else if (heading && wanted.includes(heading.label.toLowerCase())) section = heading.rest ? [heading.rest] : [];
  }
  return section?.join('\n').trim() || undefined;
}

function headingOf(line: string): { label: string; rest: string } | null {
  const {
    hashes,
    mark,
    stars,
    innerMark,
    label = '',
    rest = '',
  } = HEADING.exec(line.replace(BOLD_COLON, '$1**$2'))?.groups ?? {};
  // Without the form of a heading, "1. 原因：…" is an entry of a list, which may stand in any section.
  const isSentence = rest !== '' && !hashes && !stars && (mark || innerMark || AMBIGUOUS.test(label));
  if (!label || isSentence) return null;
  const english = ENGLISH_LABELS.find(([pattern]) => new RegExp(`^(?:${pattern})$`, 'i').test(label));
  return { label: english?.[1] ?? label, rest };
}

/** What of a summary goes into the item's detail. Sections that it leaves out stay there as they are. */
export function summaryDetail(summary: ParsedSummary): WorkItemDetail {
  const found = {
    assistantSummary: summary.raw,
    problem: summary.problem,
    rootCause: summary.rootCause,
    solution: summary.solution,
    testResult: summary.testResult,
    reportedCommitSha: summary.commitSha,
    reportedMrUrl: summary.mrUrl,
    reusableCapability: summary.reusableCapability,
    reusableCapabilityKind: summary.reusableCapabilityKind,
  };
  return Object.fromEntries(Object.entries(found).filter(([, text]) => text !== undefined));
}

/** The summary that an earlier settlement has stored. */
export function storedSummary(detail: WorkItemDetail): ParsedSummary {
  const { assistantSummary, problem, rootCause, solution, testResult } = detail;
  return {
    raw: assistantSummary ?? undefined,
    problem: problem ?? undefined,
    rootCause: rootCause ?? undefined,
    solution: solution ?? undefined,
    testResult: testResult ?? undefined,
  };
}

/** Whether a report has headings and the later text has none, as the answer to a question about the report. */
export function isCommentOn(report: string | null | undefined, later: string | undefined): boolean {
  const hasHeading = (text = '') => text.split(/\r?\n/).some((line) => /^#{1,6}[ \t]/.test(line) || headingOf(line));
  return hasHeading(report ?? '') && !hasHeading(later);
}

function headingPattern(): RegExp {
  const chinese = [...LABELS].sort((a, b) => b.length - a.length);
  const labels = [...chinese, ...ENGLISH_LABELS.map(([pattern]) => pattern)].join('|');
  const blanks = '[ \\t]*';
  const number = '(?:\\d{1,2}|[一二三四五六七八九十]{1,3})';
  const listMark = `(?:[-*+•][ \\t]|${number}[.、)）]|[(（]${number}[)）]|\\d\\uFE0F?\\u20E3)${blanks}`;
  const emoji = `(?:[\\p{Extended_Pictographic}\\p{Emoji_Modifier}\\uFE0F\\u200D]+${blanks})?`;
  return new RegExp(
    `^${blanks}(?<hashes>#{1,6}[ \\t]+)?(?<mark>${listMark})?${emoji}(?<stars>\\*\\*)?(?<innerMark>${listMark})?${emoji}` +
      `(?<label>${labels})(?:\\*\\*)?(?:${blanks}[:：]${blanks}(?<rest>.*)|${blanks})$`,
    'iu',
  );
}

function textOf(parts: unknown): string {
  if (!Array.isArray(parts)) return '';
  const texts = parts.map(fieldsOf).filter(({ type }) => type === undefined || type === 'text');
  return texts
    .map(({ text }) => text)
    .filter((text) => typeof text === 'string' && text !== '')
    .join('\n')
    .trim();
}

function reusableCapabilityOf(section: string | undefined) {
  if (!section) return undefined;
  const tag = TAG.exec(section);
  const reusableCapability = section.slice(tag?.[0].length ?? 0).trim();
  if (!reusableCapability || NOTHING.test(reusableCapability)) {
    return { reusableCapability: null, reusableCapabilityKind: null };
  }
  return { reusableCapability, reusableCapabilityKind: KINDS[(tag?.[1] ?? tag?.[2] ?? '').toLowerCase()] ?? 'skill' };
}
