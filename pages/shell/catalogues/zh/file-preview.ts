/**
 * Chinese message for a preview that lacks its `url` parameter.
 */
export const filePreview = {
  missingUrl: '缺少 url 参数',
} as const;
