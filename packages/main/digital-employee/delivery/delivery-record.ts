/*
 * Turns what an agent's session and final answer contain into the record that a user reviews.
 * Session messages are searched for successful calls of the presentation tool; the last one
 * supplies the artifacts, which are checked on disk and classified by path. The record builder is
 * separate and synchronous: it takes finished artifacts, fills the sections from the answer and
 * the work item, and compares them with the template's required ones. Output that can't be
 * understood counts as no presentation and raises no error.
 */
import { stat } from 'node:fs/promises';
import { extname, resolve } from 'node:path';
import type { SessionMessage } from '@velmor/shared/agent-server/session';
import type {
  DeliveryArtifact,
  DeliveryRecord,
  DeliveryReference,
  DeliverySection,
  DeliveryStatus,
} from '@velmor/shared/digital-employee/delivery';
import type { WorkItem, WorkItemDetail } from '@velmor/shared/digital-employee/work-item';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { jsonOf, textsOf } from '../../core/base/json-texts.ts';
import { pathInside } from '../../core/base/path-inside.ts';
import { deliveryTemplateFor } from '../project/delivery-templates.ts';

/**
 * Compared exactly, so calls of any other tool are ignored.
 */
const PRESENT_FILES = 'velmor-artifacts_present_files';

/**
 * Extensions are separated by single spaces and compared whole and in lower case, so `.ts` does
 * not match `.tsx`. Add new ones with their dot.
 */
const KINDS_BY_EXTENSION: [DeliveryArtifact['kind'], string][] = [
  ['document', '.md .txt .pdf .doc .docx'],
  ['image', '.png .jpg .jpeg .gif .svg .webp'],
  ['data', '.json .csv .xls .xlsx'],
  ['media', '.mp4 .mov .webm .mp3'],
  ['website', '.html .htm'],
  ['code', '.js .jsx .ts .tsx .py .go .java .sh'],
];

/** The first that matches the lower-case path counts. */
const ROLES: [DeliveryArtifact['role'], RegExp][] = [
  ['test-report', /test|coverage|junit|report/],
  ['log', /log|trace|console/],
  ['package', /(dmg|pkg|exe|msi|appimage|deb|rpm|zip|tar\.gz)$/],
  ['evidence', /(png|jpg|jpeg|gif|svg|webp)$/],
];

/** What the agent's final answer says, by its headings. */
type DeliveryResult = Partial<Record<DeliverySection | 'raw', string | null>>;

/**
 * The links may be null, undefined or empty; each of these means that the run has no such link.
 */
interface DeliveryInput {
  item: WorkItem;
  result: DeliveryResult;
  status: DeliveryStatus;
  artifacts?: DeliveryArtifact[];
  commit?: string | null;
  mrUrl?: string | null;
  branchName?: string | null;
  sessionId?: string | null;
  /** ISO-8601. */
  now?: string;
}

/**
 * `files` has at least one entry and none is blank, because `presentationOf` yields undefined
 * otherwise.
 */
interface Presentation {
  files: string[];
  id: string | undefined;
}

/** The files that the agent presented last, in its order. */
export async function collectDeliveryArtifacts(
  messages: SessionMessage[],
  directory: string,
): Promise<DeliveryArtifact[]> {
  // Failed or unreadable calls are already gone here, so a failure after a good presentation
  // leaves the good one in force.
  const presentation = presentationsIn(messages).at(-1);
  if (!presentation) return [];
  // `Promise.all` keeps the presented order, and a missing file does not reject it, since
  // `artifactOf` catches the error of `stat`.
  return Promise.all(presentation.files.map((file, index) => artifactOf(file, index, presentation.id, directory)));
}

/** All files that the user has been presented, those of earlier runs included. */
export function collectPresentedFiles(detail: WorkItemDetail, messages: SessionMessage[], directory: string): string[] {
  const files = presentationsIn(messages).flatMap((each) => each.files);
  // Saved paths come first. New ones are brought into the same relative form before the set
  // removes duplicates; otherwise a file saved as `docs/a.md` would appear again under its
  // absolute path.
  return [...new Set([...presentedFiles(detail), ...files.map((file) => pathInRun(file, directory))])];
}

/** Items that were delivered by an earlier version of the program know only their last presentation. */
export function presentedFiles({ presentedFiles = [], delivery }: WorkItemDetail): string[] {
  return [...new Set([...presentedFiles, ...(delivery?.artifacts ?? []).map(({ path }) => path)])];
}

/** What a run delivered, as the user reviews it. */
export function buildDeliveryRecord(input: DeliveryInput): DeliveryRecord {
  const { item, result, status, artifacts = [], commit, mrUrl, branchName, sessionId } = input;
  const template = deliveryTemplateFor(item.type, item.deliveryMode);
  // The first nonblank text wins: the answer's own problem, then the description, then the title.
  // Blank sections are left out entirely, which the check for missing sections relies on.
  const sections = nonBlank({
    problem: [result.problem, item.description, item.title].find((text) => text?.trim()),
    rootCause: result.rootCause,
    solution: result.solution,
    testResult: result.testResult,
  });
  const missingSections = template.requiredSections.filter((section) => sections[section] === undefined);
  // Read once, so that both timestamps of a new record are equal.
  const now = input.now ?? new Date().toISOString();
  return {
    version: 1,
    template: template.key,
    templateLabel: template.label,
    taskType: item.type,
    mode: item.deliveryMode,
    status,
    summary: result.solution || result.raw || null,
    sections,
    artifacts,
    references: references({ commit, mr: mrUrl, branch: branchName, session: sessionId }),
    acceptance: {
      status: status === 'BLOCKED' ? 'blocked' : missingSections.length > 0 ? 'manual_review' : 'passed',
      requiredSections: template.requiredSections,
      missingSections,
      checks: [
        `${template.label}模板已应用`,
        `${artifacts.length} 个文件产物已登记`,
        commit ? '已关联提交' : '未产生代码提交',
        mrUrl ? '已关联 MR' : '未关联 MR',
      ],
    },
    createdAt: now,
    updatedAt: now,
  };
}

/**
 * Trimming only decides what is kept; the text itself stays as it was written.
 */
function nonBlank(texts: Record<DeliverySection, string | null | undefined>): DeliveryRecord['sections'] {
  return Object.fromEntries(Object.entries(texts).filter(([, text]) => text?.trim()));
}

/**
 * The list follows the key order of the object passed in, so the caller's literal decides that a
 * commit comes before a merge request.
 */
function references(values: Record<DeliveryReference['kind'], string | null | undefined>): DeliveryReference[] {
  return Object.entries(values).flatMap(([kind, value]) =>
    value ? { kind: kind as DeliveryReference['kind'], value } : [],
  );
}

/**
 * Flattening keeps the order of messages and of the parts in them, so the last entry is the latest
 * presentation.
 */
function presentationsIn(messages: SessionMessage[]): Presentation[] {
  return messages.flatMap(({ parts }) => parts.map(presentationOf)).filter((each) => each !== undefined);
}

/** Undefined unless the part is a successful call that presented files. */
function presentationOf(part: unknown): Presentation | undefined {
  const { type, tool, state, callID, id } = fieldsOf(part);
  const { error, output } = fieldsOf(state);
  if (type !== 'tool' || tool !== PRESENT_FILES || error) return undefined;
  const result = unwrapped(objectOf(output));
  if (result.type !== 'present_files_result' || result.version !== 1) return undefined;
  // Blank names go before positions are counted: with `[' ', 'a.md']`, `a.md` gets index 0 and
  // becomes the primary file.
  const files = textsOf(result.files).filter((file) => file.trim());
  if (files.length === 0) return undefined;
  return { files, id: [callID, id].find((each) => typeof each === 'string') };
}

/** An MCP server's result holds the JSON as its one text entry. */
function unwrapped(result: Record<string, unknown>): Record<string, unknown> {
  // Without a `content` array the result is taken to be the payload itself. With one, no text
  // entry or several give an empty object, which then fails the type check in `presentationOf`.
  if (!Array.isArray(result.content)) return result;
  const texts = result.content.map(fieldsOf).filter(({ type, text }) => type === 'text' && typeof text === 'string');
  return texts.length === 1 ? objectOf(texts[0]?.text) : {};
}

function objectOf(value: unknown): Record<string, unknown> {
  if (isRecord(value)) return value;
  return typeof value === 'string' ? fieldsOf(jsonOf(value)) : {};
}

async function artifactOf(
  file: string,
  index: number,
  presentationId: string | undefined,
  directory: string,
): Promise<DeliveryArtifact> {
  // A relative file is looked up in the run's folder, an absolute one where it says. Any error of
  // `stat` counts as not found.
  const found = await stat(resolve(directory, file)).catch(() => undefined);
  // A folder exists but is not a file, so it too is listed as unavailable with size 0.
  const available = found?.isFile() ?? false;
  const path = pathInRun(file, directory);
  return {
    path,
    kind: artifactKind(path),
    // Without the run's folder, whose name says nothing about the file: a project may be called "blog".
    role: artifactRole(path, index),
    primary: index === 0,
    source: 'present-files',
    ...(presentationId && { presentationId }),
    presentationIndex: index,
    size: available && found ? found.size : 0,
    available,
  };
}

/** Relative to the run's folder, unless the file lies elsewhere. */
function pathInRun(file: string, directory: string): string {
  // `||` also catches an empty result, so the path is never blank. Backslashes become slashes so
  // that stored paths look alike on every platform.
  return (pathInside(directory, file) || file).replaceAll('\\', '/');
}

/**
 * Only the last extension counts: `a.tar.gz` is looked up as `.gz`, which no row lists, and
 * becomes `other`.
 */
function artifactKind(path: string): DeliveryArtifact['kind'] {
  const extension = extname(path).toLowerCase();
  return KINDS_BY_EXTENSION.find(([, extensions]) => extensions.split(' ').includes(extension))?.[0] ?? 'other';
}

/**
 * Position outranks the name, so a first file called `test.log` is still the delivery report. In
 * second place it would be a test report, because that pattern comes before the one for logs.
 */
function artifactRole(path: string, index: number): DeliveryArtifact['role'] {
  if (index === 0) return 'delivery-report';
  return ROLES.find(([, pattern]) => pattern.test(path.toLowerCase()))?.[0] ?? 'other';
}
