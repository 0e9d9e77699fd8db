/**
 * Chinese texts about experience gained in a project. `as const` keeps `{{count}}` in the types of
 * `approvedCount` and `useCount`, which lets a translation add `_one` forms.
 */
export const digitalEmployeeLearning = {
  title: '项目经验',
  description: '交付经过验证或验收后自动积累，在同项目的相关任务中提供参考；可查看来源、纠正和停用。',
  approvedCount: '已启用 {{count}} 条',
  useCount: '上下文引用 {{count}} 次',
  empty: '完成并验收任务后，有效经验会自动出现在这里。',
  failed: '能力沉淀处理失败',
  kind: {
    skill: '方法',
    workflow: '流程',
    tool: '工具',
  },
  events: {
    proposed: '形成能力候选',
    approved: '能力已保留',
    rejected: '能力已忽略',
    auto_approved: '项目经验已自动积累',
    revised: '项目经验已纠正',
  },
} as const;
