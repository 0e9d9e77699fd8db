import { i18n } from '../../shell/base/translation.ts';
import { callHost } from '../../shell/host/page-bridge.ts';

interface FeedbackResult {
  success: boolean;
  fileKey?: string;
  error?: string;
}

/** Lets the host send its logs, with the user's text if there is one. */
export async function submitFeedback(content?: string): Promise<FeedbackResult> {
  const { code, data, msg } = await callHost('feedback:submit', { content });
  if (code !== 0) return { success: false, error: msg || i18n.t('common.requestFailed') };
  return data ?? { success: false, error: i18n.t('common.responseEmpty') };
}
