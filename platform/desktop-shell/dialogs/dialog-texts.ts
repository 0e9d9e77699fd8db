/*
 * Holds the wording of the shell's dialogs, one table per language, and offers the tables under
 * the language code. The keys of `titles` and `confirm` are the chooser modes and those of
 * `problems` are the values of a refusal, so a mode or a refusal can serve directly as an index.
 */
import type { Language } from './dialog-calls.ts';

/**
 * The inferred type of this table is the shape for the others. Its values widen to plain strings,
 * so another language is free in its wording but not in its keys.
 */
const zh = {
  ok: '确定',
  cancel: '取消',
  titles: { file: '选择文件', files: '选择文件', folder: '选择文件夹', save: '保存文件' },
  confirm: { file: '打开', files: '打开', folder: '选择', save: '保存' },
  places: { home: '主文件夹', desktop: '桌面', documents: '文档', downloads: '下载', computer: '计算机' },
  problems: {
    missing: '找不到这个位置，请检查路径',
    denied: '没有权限访问这个位置',
    notFolder: '这不是文件夹',
    notFile: '请选择文件',
    exists: '这个名称已经存在',
    badName: '请输入不含“/”的名称',
  },
  replaceQuestion: '已有同名文件，要替换它吗？',
  replace: '替换',
  up: '上一级',
  path: '路径',
  content: '文件夹内容',
  fileName: '文件名',
  fileType: '文件类型',
  newFolder: '新建文件夹',
  newFolderName: '输入文件夹名称，按回车创建',
  showHidden: '显示隐藏项',
  empty: '这里没有可选的内容',
};

/**
 * Typed by the Chinese table, so a forgotten or misspelt key fails the type check here.
 */
const en: typeof zh = {
  ok: 'OK',
  cancel: 'Cancel',
  titles: { file: 'Choose a file', files: 'Choose files', folder: 'Choose a folder', save: 'Save file' },
  confirm: { file: 'Open', files: 'Open', folder: 'Choose', save: 'Save' },
  places: { home: 'Home', desktop: 'Desktop', documents: 'Documents', downloads: 'Downloads', computer: 'Computer' },
  problems: {
    missing: 'There is no such place. Check the path.',
    denied: 'You have no access to this place.',
    notFolder: 'This is not a folder.',
    notFile: 'Choose a file.',
    exists: 'This name is taken.',
    badName: 'Enter a name without “/”.',
  },
  replaceQuestion: 'A file of this name exists. Replace it?',
  replace: 'Replace',
  up: 'Up one level',
  path: 'Path',
  content: 'Folder content',
  fileName: 'File name',
  fileType: 'File type',
  newFolder: 'New folder',
  newFolderName: 'Type the folder’s name and press Enter',
  showHidden: 'Show hidden items',
  empty: 'Nothing to choose here',
};

/** The shell's own texts. It cannot import the catalogues of the pages. */
export const DIALOG_TEXTS: Record<Language, typeof zh> = { zh, en };
