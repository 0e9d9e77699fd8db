/**
 * Chinese texts of the task editor. `{{limit}}` counts characters in `textTooLong` but megabytes
 * in `fileTooLarge`, so the values are not interchangeable.
 */
export const editor = {
  label: '任务描述',
  commands: '命令',
  textTooLong: '内容过长（最多 {{limit}} 个字符），未添加。请保存为文件后作为附件添加。',
  fileTooLarge: '「{{name}}」超过 {{limit}} MB，未添加。请先保存到项目文件夹，再用 @ 引用。',
  files: '文件',
  recentFiles: '最近文件',
  noFilesFound: '当前项目暂无可引用文件',
  noMatchingFiles: '没有匹配的文件',
  searchingFiles: '正在查找项目文件…',
  addFilesToWorkspace: '在项目文件夹中添加文件后，即可在这里引用',
  tryAnotherFileName: '试试输入其他文件名',
} as const;
