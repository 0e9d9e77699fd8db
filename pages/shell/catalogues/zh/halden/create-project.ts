/**
 * Chinese texts for creating a project. Without a source folder a new local directory is made, as
 * `emptySource` says; the last texts explain refused names and folders.
 */
export const createProject = {
  title: '创建项目',
  namePlaceholder: '项目名称',
  sourceFolders: '源文件夹',
  emptySource: '不添加文件夹时，将在本机创建新目录',
  addFolder: '添加本机文件夹',
  create: '创建项目',
  alreadyExists: '同名项目目录已存在，请更换名称或添加已有文件夹',
  invalidName: '项目名称包含不可用于文件夹的字符',
  folderMissing: '文件夹不存在，请重新选择',
  agentFolderIsFile: '该文件夹中有名为 .zarn 的文件，无法保存项目配置。请重命名该文件或选择其他文件夹',
  folderNotWritable: '无法写入该文件夹，请检查权限或选择其他文件夹',
} as const;
