/*
 * Shows the input and output tokens of a message with its cost, and puts reasoning and cache
 * counts in a tooltip. The two formatters are exported for use elsewhere.
 */
import type { TokenUsage } from '@velmor/shared/agent-server/message';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';

interface TokenBadgeProps {
  tokens?: Partial<TokenUsage>;
  /** US dollars. */
  cost?: number;
  className?: string;
}

export function TokenBadge({ tokens = {}, cost, className }: TokenBadgeProps) {
  const { t } = useTranslation();
  const { input = 0, output = 0, reasoning = 0, cache } = tokens;
  // Reasoning, cache or cost alone do not bring up the badge.
  if (input === 0 && output === 0) return null;

  const costText = formatCost(cost);
  const counts = [
    [t('tokenBadge.reasoning'), reasoning],
    [t('tokenBadge.cacheRead'), cache?.read ?? 0],
    [t('tokenBadge.cacheWrite'), cache?.write ?? 0],
  ] as const;
  const lines = counts.filter(([, count]) => count > 0).map(([name, count]) => `${name}: ${formatTokenCount(count)}`);
  // The cost is visible in the badge already, so it joins the tooltip only beside other lines.
  if (lines.length > 0 && costText) lines.push(`${t('tokenBadge.cost')}: ${costText}`);
  return (
    <span
      title={lines.join('\n') || undefined}
      className={cn('whitespace-nowrap text-cap text-ink-3 tabular-nums', className)}
    >
      ↑{formatTokenCount(input)} ↓{formatTokenCount(output)}
      {costText && ` · ${costText}`}
    </span>
  );
}

/**
 * Examples: 999 stays "999", 1000 becomes "1k", 1500 "1.5k" and 2,000,000 "2M".
 */
export function formatTokenCount(count: number): string {
  if (!Number.isFinite(count) || count < 1000) return String(count);
  const [divisor, unit] = count < 1_000_000 ? [1000, 'k'] : [1_000_000, 'M'];
  return (count / divisor).toFixed(1).replace(/\.0$/, '') + unit;
}

/**
 * An empty result means there is no cost to show, which covers zero, negative and non-finite
 * amounts. Small sums get a fourth decimal: 0.0042 gives "$0.0042", 0.25 gives "$0.250".
 */
export function formatCost(cost: number | undefined): string {
  if (cost === undefined || !Number.isFinite(cost) || cost <= 0) return '';
  return `$${cost.toFixed(cost < 0.01 ? 4 : 3)}`;
}
