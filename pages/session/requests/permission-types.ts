/*
 * Turns the raw properties of a permission request into the icon and texts of the card that asks
 * the user. `describePermission` looks the type up in a table and then takes two more things from
 * the properties: the detail, meaning the command, path or pattern concerned, and the reach of an
 * answer "always". The properties come from the agent server untyped, so each step has a fallback
 * for a value that is missing or not a string.
 */
import { isFolderPattern } from '@velmor/shared/agent-server/permission';
import { fieldsOf } from '@velmor/shared/is-record';
import {
  Download,
  FilePen,
  FileText,
  FolderOpen,
  Globe,
  List,
  type LucideIcon,
  ScanSearch,
  Search,
  ShieldAlert,
  Terminal,
  Trash2,
  Wrench,
} from 'lucide-react';
import { textList, textOrNone, withVisibleMarks } from '../../shell/base/text-values.ts';
import type { MessageKey, Translate } from '../../shell/base/translation.ts';

/**
 * Narrowed to the keys of this card, so that a mistyped key in the table does not compile.
 */
type PermissionKey = Extract<MessageKey, `permissionModal.${string}`>;
/** `always` says what an answer "always" covers when that is the request's own subject. */
type PermissionType = [icon: LucideIcon, label: PermissionKey, question: PermissionKey, always?: PermissionKey];

/**
 * A Map finds only its own entries, whereas a plain object would also answer to inherited names
 * such as `constructor`. Rows without a fourth entry use the general text for "always".
 */
const permissionTypeTable = new Map<string, PermissionType>([
  ['bash', [Terminal, 'permissionModal.typeTerminal', 'permissionModal.qBash', 'permissionModal.alwaysCommand']],
  [
    'external_directory',
    [FolderOpen, 'permissionModal.typeExternalDir', 'permissionModal.qExternalDir', 'permissionModal.alwaysPath'],
  ],
  ['edit', [FilePen, 'permissionModal.typeFileEdit', 'permissionModal.qFileEdit', 'permissionModal.alwaysFile']],
  ['write', [FilePen, 'permissionModal.typeFileWrite', 'permissionModal.qFileWrite', 'permissionModal.alwaysFile']],
  [
    'file_write',
    [FilePen, 'permissionModal.typeFileWrite', 'permissionModal.qFileWrite', 'permissionModal.alwaysFile'],
  ],
  [
    'file_delete',
    [Trash2, 'permissionModal.typeFileDelete', 'permissionModal.qFileDelete', 'permissionModal.alwaysDeletion'],
  ],
  ['read', [FileText, 'permissionModal.typeFileRead', 'permissionModal.qFileRead', 'permissionModal.alwaysFile']],
  ['glob', [Search, 'permissionModal.typeFileSearch', 'permissionModal.qFileSearch', 'permissionModal.alwaysSearch']],
  ['grep', [Search, 'permissionModal.typeFileSearch', 'permissionModal.qFileSearch', 'permissionModal.alwaysSearch']],
  ['list', [List, 'permissionModal.typeFileList', 'permissionModal.qFileList', 'permissionModal.alwaysPath']],
  ['webfetch', [Globe, 'permissionModal.typeWebFetch', 'permissionModal.qWebFetch', 'permissionModal.alwaysAddress']],
  ['websearch', [ScanSearch, 'permissionModal.typeWebSearch', 'permissionModal.qWebSearch']],
  ['codesearch', [Search, 'permissionModal.typeCodeSearch', 'permissionModal.qCodeSearch']],
  ['task', [Wrench, 'permissionModal.typeTask', 'permissionModal.qTask']],
  ['skill', [Wrench, 'permissionModal.typeSkill', 'permissionModal.qSkill']],
  ['setup_office', [Download, 'permissionModal.typeOffice', 'permissionModal.qOffice']],
  ['todowrite', [List, 'permissionModal.typeTodo', 'permissionModal.qTodo']],
]);

/**
 * The order is the priority: for `{ command: 'ls', cwd: '/a' }` the card shows `ls`.
 */
const DETAIL_FIELDS = ['command', 'path', 'filepath', 'url', 'query', 'pattern', 'cwd', 'directory', 'parentDir'];

export interface PermissionFacts {
  title?: string | null;
  description?: string | null;
  /** The request's properties as the agent server sent them. */
  metadata?: Record<string, unknown> | null;
}

/** What the permission card shows. A request without any usable field still gets a label and a question. */
export function describePermission({ title, description, metadata }: PermissionFacts, t: Translate) {
  const type = textOrNone(metadata?.permission) ?? '';
  // An unknown type such as `deploy` gets the shield, its own name as the label, and the fallback
  // question with ` (deploy)` added.
  const [icon = ShieldAlert, labelKey, questionKey, alwaysKey] = permissionTypeTable.get(type) ?? [];
  const fallback = t('permissionModal.actionFallback') + (type && ` (${type})`);
  const detail = permissionDetailText(metadata ?? {}, labelKey !== undefined);
  // `||` also skips empty strings, so the question is the first non-empty one of description,
  // title and the table's text. For `always`, the wider reach comes before the table's text, which
  // would otherwise promise less than the answer grants.
  return {
    icon,
    label: labelKey ? t(labelKey) : type || t('permissionModal.title'),
    question: withVisibleMarks(description || title || (questionKey ? t(questionKey) : fallback)),
    detail: detail && withVisibleMarks(detail),
    always: t(reachKey(metadata ?? {}) ?? alwaysKey ?? 'permissionModal.alwaysRequest'),
  };
}

/** What an answer "always" covers, where that is more than what the card shows. */
function reachKey({ permission, patterns, checkoutPattern, metadata }: Record<string, unknown>) {
  // Without any pattern the widest reach is assumed. A `bash` request with the pattern `git
  // status` passes all the checks below and returns undefined, so the table's text for a command
  // is used.
  const [pattern = '*'] = textList(patterns);
  if (pattern === '*') return 'permissionModal.alwaysTool';
  if (permission === 'external_directory' && isFolderPattern(pattern)) return 'permissionModal.alwaysFolder';
  const isForTasks = textOrNone(checkoutPattern) !== undefined;
  // For one file, the pattern is its path.
  if ((permission === 'edit' || permission === 'write') && pattern !== fieldsOf(metadata).path) {
    return isForTasks ? 'permissionModal.alwaysFilesOfTasks' : 'permissionModal.alwaysFiles';
  }
  return isForTasks ? 'permissionModal.alwaysInTasks' : undefined;
}

/** The command, path or patterns that the agent wants to use. */
function permissionDetailText(request: Record<string, unknown>, usesFolder: boolean): string | undefined {
  // `directory` is taken out here because DETAIL_FIELDS contains it and would find it too early.
  const { directory, ...properties } = request;
  const subject = fieldsOf(properties.metadata);
  const records = [properties, subject];
  return [
    // A search: where, and for what.
    subject.path && subject.pattern && textList([subject.path, subject.pattern]).join('\n'),
    ...records.flatMap((record) => DETAIL_FIELDS.map((field) => record[field])),
    ...records.flatMap(({ patterns, paths }) => [linesOf(patterns), linesOf(paths)]),
    linesOf(properties.always),
    // Every event names the workspace's folder here. Shown first, it would hide the command that the user allows.
    usesFolder && directory,
  ].find((value): value is string => typeof value === 'string' && value !== '');
}

function linesOf(list: unknown): string {
  // A bare `*` tells the user nothing. A list of only that becomes an empty string, which the
  // caller skips.
  return textList(list)
    .filter((entry) => entry !== '*')
    .join('\n');
}
