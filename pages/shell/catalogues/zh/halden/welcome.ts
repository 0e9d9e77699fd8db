/**
 * Chinese welcome lines at `zh.halden.welcome`, separate from the example tasks in `zh.welcome`.
 */
export const welcome = {
  subtitle: 'Velmor，你的工作搭子',
  scienceBadge: '开放科学·新功能',
  scienceSubtitle: '让每一个发现，都可追溯',
} as const;
