/* Reads from a tool call which files it presented, wrote or announced. */
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { isAbsolutePath } from '../../../shell/base/local-paths.ts';
import { type ToolPart, toolPartState } from '../runtime/message-model.ts';
import { pathCompareKey } from './artifact-paths.ts';

export interface PresentFilesResult {
  type: 'present_files_result';
  version: 1;
  /** Absolute paths, without duplicates. */
  files: string[];
  /**
   * Equals the first of `files`.
   */
  primary: string;
  cwd?: string;
  explanation?: string;
}

const MAX_PRESENTED_FILES = 20;
const PATH_KEYS = ['filePath', 'file_path', 'filepath'];
const DENIAL = /not generated|not saved|failed to (?:generate|save)|未生成|生成失败|保存失败/i;
const ANNOUNCEMENT =
  /(?:generated|saved|exported|written\s+to|已生成|重新生成|生成成功|已保存|保存成功|已导出|已写入|输出文件)\s*[:：](.+)/i;

/**
 * An object passes as it is. Text is parsed only if it starts with a brace, so a parsed result is
 * an object, never an array or a number.
 */
function parseJsonObject(value: unknown): Record<string, unknown> | null {
  if (isRecord(value)) return value;
  if (typeof value !== 'string' || !value.trimStart().startsWith('{')) return null;
  try {
    return JSON.parse(value.trim());
  } catch {
    return null;
  }
}

/** One bad entry makes the whole result unusable. */
export function parsePresentFilesResult(part: ToolPart): PresentFilesResult | null {
  if (part.tool !== 'velmor-artifacts_present_files' || toolPartState(part) !== 'done') return null;
  const { type, version, files: listed, primary, cwd, explanation } = unwrap(parseJsonObject(part.state?.output)) ?? {};
  if (type !== 'present_files_result' || version !== 1 || !Array.isArray(listed)) return null;
  const paths = listed.map(trimmed);
  // The limit counts entries before duplicates go, so 21 spellings of one file are refused.
  if (paths.length > MAX_PRESENTED_FILES || !paths.every(isAbsolutePath)) return null;
  const keys = paths.map(pathCompareKey);
  const files = paths.filter((path, place) => keys.indexOf(pathCompareKey(path)) === place);
  // An empty list fails here too, as undefined equals no string.
  if (files[0] !== trimmed(primary)) return null;
  const notes = { cwd: trimmed(cwd) || undefined, explanation: trimmed(explanation) || undefined };
  return { type, version, files, primary: files[0], ...notes };
}

export function writeToolFilePath({ tool, state }: ToolPart): string | null {
  if (tool !== 'write' && tool !== 'edit') return null;
  // The input goes before the metadata, and within each the keys go in their listed order; the
  // first value that is not blank wins.
  const candidates = [state?.input, state?.metadata].flatMap((fields) => PATH_KEYS.map((key) => fieldsOf(fields)[key]));
  return candidates.map(trimmed).find(Boolean) ?? null;
}

/** The absolute paths in lines of a command's output such as "Saved: /tmp/a.md". */
export function extractAnnouncedPaths({ tool, state }: ToolPart): string[] {
  if (tool !== 'bash' && tool !== 'shell') return [];
  // An empty string counts as output, so the metadata is read only if the state itself has no
  // string.
  const output = [state?.output, state?.metadata?.output].find((each) => typeof each === 'string') ?? '';
  return output.split('\n').flatMap((line) => {
    const candidate = ANNOUNCEMENT.exec(line)?.[1]?.trim();
    // The whole line is tested, since "Not saved: /tmp/a.md" also matches the announcement.
    if (!candidate || DENIAL.test(line)) return [];
    const path = unquoted(candidate) ?? withoutRemark(candidate);
    return isAbsolutePath(path) ? path : [];
  });
}

/** An MCP server's result holds the JSON as its one text entry. */
function unwrap(result: Record<string, unknown> | null): Record<string, unknown> | null {
  if (!Array.isArray(result?.content)) return result;
  const texts = result.content.map(fieldsOf).filter(({ type, text }) => type === 'text' && typeof text === 'string');
  // No text entry, or more than one, gives null.
  return texts.length === 1 ? parseJsonObject(texts[0]?.text) : null;
}

/**
 * Takes what is between the marks, so "/tmp/a b.md" (2 KB) gives /tmp/a b.md; without a closing
 * mark, it takes the rest of the text. Null means that no mark opens it.
 */
function unquoted(text: string): string | null {
  const mark = text.charAt(0);
  if (!'`"\''.includes(mark)) return null;
  const end = text.indexOf(mark, 1);
  return text.slice(1, end > 1 ? end : undefined);
}

/**
 * Removes a closing remark only after white space: /tmp/a.md (2 KB) gives /tmp/a.md, but /tmp/a(1)
 * stays whole.
 */
function withoutRemark(text: string): string {
  return text
    .replace(/\s[(（][^()（）]*[)）]$/, '')
    .replace(/[。；;，,]\s*$/, '')
    .trim();
}

function trimmed(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}
