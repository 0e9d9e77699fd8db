import { type ReactNode, useId } from 'react';
import { cn } from '../../shell/base/class-names.ts';

interface SectionProps {
  title: string;
  /** Shown at the right end of the title's line. */
  aside?: ReactNode;
  children: ReactNode;
}

/** A titled part of the details. */
export function Section({ title, aside, children }: SectionProps) {
  const id = useId();
  return (
    <section aria-labelledby={id} className="min-w-0">
      <div className="mb-2 flex items-baseline justify-between gap-4">
        <h3 id={id} className="font-semibold text-ui">
          {title}
        </h3>
        {aside && <span className="text-cap text-ink-3">{aside}</span>}
      </div>
      {children}
    </section>
  );
}

/** A grid for the `Fact`s of a section. */
export function Facts({ children }: { children: ReactNode }) {
  return (
    <dl className="grid select-text grid-cols-[repeat(auto-fill,minmax(min(100%,11rem),1fr))] gap-x-6 gap-y-3 text-row">
      {children}
    </dl>
  );
}

interface FactProps {
  label: string;
  /** Whether the fact fills a whole line. */
  wide?: boolean;
  bad?: boolean;
  children: ReactNode;
}

export function Fact({ label, wide = false, bad = false, children }: FactProps) {
  return (
    <div className={cn('min-w-0', wide && 'col-span-full')}>
      <dt className="text-cap text-ink-3">{label}</dt>
      <dd className={cn('wrap-anywhere whitespace-pre-line', bad && 'text-bad')}>{children}</dd>
    </div>
  );
}
