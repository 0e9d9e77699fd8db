/**
 * Chinese texts for the actions on a task. `onlyCopies` lists, from a new line, files that
 * cleaning up the worktree would delete.
 */
export const employeeTaskActions = {
  saveOnly: '保存任务',
  execute: '执行任务',
  continue: '继续执行',
  retry: '重试交付',
  reopen: '重新开启',
  ready: '标记待处理',
  cancelTask: '取消任务',
  management: '任务操作',
  taskExperience: '本任务经验',
  noExperience: '暂无经验记录',
  description: '任务描述（可选）',
  onlyCopies: '以下文件只保存在该 Worktree 中，清理后将被删除：\n{{files}}',
} as const;
