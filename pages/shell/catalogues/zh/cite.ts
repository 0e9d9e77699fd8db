/**
 * Chinese texts for an unknown reference and for missing citation data.
 */
export const cite = {
  unknownRef: '未知引用',
  noCiteData: '暂无引用数据',
} as const;
