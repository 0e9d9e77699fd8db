import type { SVGProps } from 'react';

const FIRST_BLADE = 'M12.5 16.5h9.1L32.6 39.5h-9.2z';
const SECOND_BLADE = 'M34.4 16.5h9.1L32.6 39.5h-9.2z';

/** The program's icon. */
export function BrandMark(props: SVGProps<SVGSVGElement>) {
  return (
    <svg role="img" aria-label="VELMOR" width="56" height="56" viewBox="0 0 56 56" {...props}>
      <linearGradient id="brand-tile" x2="0" y2="1">
        <stop stopColor="#4a8df8" />
        <stop offset="1" stopColor="#2259dc" />
      </linearGradient>
      <rect width="56" height="56" rx="14" fill="url(#brand-tile)" />
      <path d={FIRST_BLADE} fill="#fff" />
      <path d={SECOND_BLADE} fill="#fff" opacity="0.58" />
    </svg>
  );
}

/** The mark beside answers: pale, so that a long session is no column of logos. */
export function QuietBrandMark(props: SVGProps<SVGSVGElement>) {
  return (
    <svg aria-hidden="true" width="28" height="28" viewBox="0 0 56 56" {...props}>
      <rect width="56" height="56" rx="14" className="fill-accent-soft" />
      <path d={FIRST_BLADE} className="fill-accent-ink" />
      <path d={SECOND_BLADE} className="fill-accent-ink" opacity="0.45" />
    </svg>
  );
}

/** The mark and the name in the colour of the text around them. */
export function BrandWordmark(props: SVGProps<SVGSVGElement>) {
  return (
    <svg role="img" aria-label="Velmor" width="134" height="26" viewBox="0 0 134 26" fill="currentColor" {...props}>
      <g transform="translate(-5 -15.5)">
        <path d={FIRST_BLADE} />
        <path d={SECOND_BLADE} opacity="0.5" />
      </g>
      <text x="45.5" y="21.5" fontSize="24" fontWeight="600" letterSpacing="-0.2">
        Velmor
      </text>
    </svg>
  );
}
