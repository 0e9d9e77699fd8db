/**
 * The link that shows a file of the cloud; null without a key.
 * @param fileApiOrigin The origin of the account service, which is a setting of the host.
 * @public
 */
export function feedbackFileViewUrl(fileKey: unknown, fileApiOrigin: string): string | null {
  const key = typeof fileKey === 'string' ? fileKey.trim() : '';
  return key ? `${fileApiOrigin}/api/v1/file/view/jump/${encodeURIComponent(key)}` : null;
}
