import type { ComponentProps, ReactNode } from 'react';
import { QuietBrandMark } from '../../shell/kit/brand.tsx';

/** The avatar and the name, and below them what the agent did and said. */
export function AgentFrame({ children, ...props }: ComponentProps<'article'>) {
  return (
    <article {...props} className="flex scroll-mt-11 gap-3 pr-(--end-inset)">
      <QuietBrandMark className="shrink-0" />
      <div className="min-w-0 flex-1">
        <p className="font-semibold text-cap/7 text-ink-3 tracking-wider">VELMOR</p>
        <div className="flex flex-col gap-3">{children}</div>
      </div>
    </article>
  );
}

/** The buttons and figures under an answer. The first icon lines up with the text above. */
export function ActionRow({ children }: { children: ReactNode }) {
  return <div className="-mt-1.5 -ml-1.25 flex items-center gap-0.5 empty:hidden">{children}</div>;
}
