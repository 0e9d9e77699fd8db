/**
 * Chinese sidebar texts. The type of this object decides which keys a translation must supply.
 */
export const sidebar = {
  skills: '技能',
  automations: '计划',
  projects: '任务区',
  projectGroup: '项目',
  conversation: '任务',
  selectWorkspace: '选择任务区',
  explore: '探索',
  openScience: '开放科学',
  openScienceSubtitle: 'AI科研研究任务',
  design: '设计',
  running: '运行中',
  unread: '未读',
} as const;
