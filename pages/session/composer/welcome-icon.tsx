/*
 * Shows a decorative picture above the composer, either the given emblem or two drawn sheets of
 * paper, and lets it sway while `swaying` is true. The effect animates the frame element directly,
 * so the movement causes no renders, and its cleanup cancels the animation when the flag changes
 * or the component goes.
 */
import { useEffect, useRef } from 'react';

const SWAY_MS = 2800;
/**
 * Without offsets of their own, the five keyframes lie at 0, 25, 50, 75 and 100 percent of a
 * round. The first and last are the same, so the endless repetition has no jump.
 */
const SWAY = ['none', 'translateX(-3px) rotate(-1deg)', 'none', 'translateX(3px) rotate(1deg)', 'none'];

/** The picture that shows above the right end of the composer in an empty session. */
export function WelcomeIcon({ emblem, swaying }: { emblem?: string; swaying: boolean }) {
  const frame = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // With reduced motion the picture stays still, and there is nothing to cancel later.
    if (!swaying || matchMedia('(prefers-reduced-motion: reduce)').matches) return;
    const timing = { duration: SWAY_MS, iterations: Number.POSITIVE_INFINITY, easing: 'ease-in-out' };
    const animation = frame.current?.animate({ transform: SWAY }, timing);
    return () => animation?.cancel();
  }, [swaying]);

  return (
    // The lower edge of the picture lies behind the box. In a narrow column it would cover the greeting.
    <div
      ref={frame}
      aria-hidden="true"
      className="pointer-events-none absolute right-8 bottom-full -mb-3 @max-xl:hidden"
    >
      {emblem ? <img src={emblem} alt="" className="h-20" /> : <Papers />}
    </div>
  );
}

function Papers() {
  return (
    <svg aria-hidden="true" width="84" height="60" viewBox="0 0 84 60" strokeLinecap="round">
      <g transform="rotate(-7 26 36)" className="stroke-accent-line">
        <rect x="5.5" y="11.5" width="42" height="48" rx="6" className="fill-accent-soft" />
        <path d="M14 22h22M14 29h18M14 36h20" strokeWidth="2.5" />
      </g>
      <g transform="rotate(6 57 30)">
        <rect x="37.5" y="3.5" width="40" height="54" rx="6" className="fill-raised stroke-accent-line" />
        <g transform="translate(41.5 3) scale(.58)" className="fill-accent">
          <path d="M12.5 16.5h9.1L32.6 39.5h-9.2z" />
          <path d="M34.4 16.5h9.1L32.6 39.5h-9.2z" opacity="0.5" />
        </g>
        <path d="M46 35h23M46 42h15" strokeWidth="2.5" className="stroke-line-2" />
      </g>
    </svg>
  );
}
