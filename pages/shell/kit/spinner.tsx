/*
 * Draws a faint full circle under a stronger quarter arc and spins both.
 */
import { cn } from '../base/class-names.ts';

/** The ring that means "working". Its text must be added beside it. */
export function Spinner({ size = 16, className }: { size?: number; className?: string }) {
  // Half of the 2-wide stroke lies outside the radius, hence the `- 1`: at size 16 the radius is 7
  // and the ring just touches the edge.
  return (
    <svg
      aria-hidden="true"
      className={cn('shrink-0 animate-spin text-accent-ink', className)}
      width={size}
      height={size}
      viewBox={`0 0 ${size} ${size}`}
      fill="none"
      stroke="currentColor"
      strokeWidth="2"
      strokeLinecap="round"
    >
      <circle cx={size / 2} cy={size / 2} r={size / 2 - 1} opacity="0.25" />
      <path d={`M${size / 2} 1a${size / 2 - 1} ${size / 2 - 1} 0 0 1 ${size / 2 - 1} ${size / 2 - 1}`} />
    </svg>
  );
}
