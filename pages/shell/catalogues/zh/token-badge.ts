/**
 * Chinese names for reasoning, cache reads, cache writes and cost.
 */
export const tokenBadge = {
  reasoning: '推理',
  cacheRead: '缓存读',
  cacheWrite: '缓存写',
  cost: '成本',
} as const;
