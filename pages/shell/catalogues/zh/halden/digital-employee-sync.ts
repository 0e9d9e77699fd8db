/**
 * Chinese texts for importing feedback in steps. In `result`, `{{more}}` follows the last count
 * without a separator.
 */
export const digitalEmployeeSync = {
  title: '后台反馈同步',
  description: '从后台增量导入待处理的Velmor反馈',
  syncNow: '立即同步',
  continue: '继续同步',
  syncing: '同步中…',
  cursor: '已同步到反馈 #{{id}}',
  notSynced: '尚未同步',
  more: '还有更多反馈',
  result: '本次同步 {{fetched}} 条，新增 {{created}} 条{{more}}',
  failed: '同步失败，请检查后台服务后重试',
} as const;
