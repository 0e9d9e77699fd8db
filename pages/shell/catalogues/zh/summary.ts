/**
 * Chinese word for citations, grouped under `zh.summary`.
 */
export const summary = {
  cite: '引用',
} as const;
