import { cn } from '../../shell/base/class-names.ts';
import { Spinner } from '../../shell/kit/spinner.tsx';

/** A placeholder for a list that is loading. `className` sets its height. */
export function LoadingLine({ text, className }: { text: string; className: string }) {
  return (
    <p role="status" className={cn('flex items-center justify-center gap-2 text-ink-3 text-row', className)}>
      <Spinner />
      {text}
    </p>
  );
}
