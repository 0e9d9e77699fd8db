/**
 * Chinese diff texts; both `{{count}}` texts allow a `_one` form in translations.
 */
export const sessionDiff = {
  tooLargeStatsOnly: '内容过大，仅显示统计信息',
  linesOmitted: '... 已省略 {{count}} 行',
  changedFiles: '本回合改动 {{count}} 个文件',
} as const;
