import type { SessionMessage } from '../../session/model/runtime/message-model.ts';
import { i18n } from '../../shell/base/translation.ts';

/** A longer span is more likely a turn that was continued later than the time that it took. */
const MAX_PLAUSIBLE_SPAN_MS = 3_600_000;

/**
 * The duration of a turn according to its messages' times; 0 if they are missing. When the prompt between two answers was
 * deleted, they form one turn, and the time between them does not count.
 */
export function spanOfMessages(messages: readonly SessionMessage[]): number {
  const spans = new Map<string | undefined, { start: number; end: number }>();
  for (const { info } of messages) {
    const { start, end } = spans.get(info.parentID) ?? { start: Number.POSITIVE_INFINITY, end: 0 };
    spans.set(info.parentID, {
      start: Math.min(start, normalizeEpochMs(info.time?.created) || start),
      end: Math.max(end, normalizeEpochMs(info.time?.updated)),
    });
  }
  return [...spans.values()].reduce((sum, { start, end }) => sum + plausibleSpan(end - start), 0);
}

function plausibleSpan(span: number): number {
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
