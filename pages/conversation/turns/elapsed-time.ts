import type { SessionMessage } from '../../session/model/runtime/message-model.ts';
import { i18n } from '../../shell/base/translation.ts';

/** A longer span is more likely a turn that was continued later than the time that it took. */
const MAX_PLAUSIBLE_SPAN_MS = 3_600_000;

/** The duration of a turn according to its messages' times; 0 if they are missing. */
export function spanOfMessages(messages: readonly SessionMessage[]): number {
  let [start, end] = [Number.POSITIVE_INFINITY, 0];
  for (const { info } of messages) {
    start = Math.min(start, normalizeEpochMs(info.time?.created) || start);
    end = Math.max(end, normalizeEpochMs(info.time?.updated));
  }
  const span = end - start;
  return span > 0 && span <= MAX_PLAUSIBLE_SPAN_MS ? span : 0;
}

/** Times come in milliseconds or in seconds. */
function normalizeEpochMs(value = 0): number {
  if (value > 1e11) return value;
  return value > 1e9 ? value * 1000 : 0;
}

export function formatElapsed(ms = 0): string {
  if (!(ms > 0)) return '';
  const seconds = Math.floor(ms / 1000);
  const [m, s] = [Math.floor(seconds / 60), seconds % 60];
  if (m === 0) return i18n.t('assistantThinking.seconds', { s });
  return s === 0 ? i18n.t('assistantThinking.minutes', { m }) : i18n.t('assistantThinking.minSec', { m, s });
}
