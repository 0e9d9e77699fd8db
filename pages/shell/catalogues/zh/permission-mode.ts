/**
 * Chinese names and explanations of two permission modes; `{{mode}}` takes the chosen name.
 */
export const permissionMode = {
  allow: '完全访问',
  allowDesc: '可不受限制地访问互联网和您电脑上的文件',
  smart: '默认权限',
  smartDesc: '编辑外部文件和使用互联网时始终询问',
  taskRunning: '任务执行中，暂不能切换权限',
  switched: '权限模式已切换为「{{mode}}」',
  switchFailed: '权限模式切换失败',
} as const;
