import { cn } from '../../shell/base/class-names.ts';
import { ExternalLink } from '../../shell/kit/external-link.tsx';
import type { SessionWorkItem } from '../model/runtime/runtime-state.ts';

/**
 * The branch and merge request of the digital employee's work item that the session belongs to. In a narrow header, only
 * the request is left, and then nothing, because the session's title comes first.
 */
export function WorkItemBadge({ item: { sourceKey, branchName, mrId, mrUrl } }: { item: SessionWorkItem }) {
  return (
    <span
      title={`数字员工任务 ${sourceKey} · ${branchName || '未绑定分支'} · MR 由Velmor管理`}
      className={cn(
        'no-drag hidden h-5.5 shrink-0 items-center gap-1 whitespace-nowrap rounded-full bg-surface-3 px-2 text-cap text-ink-2',
        mrUrl ? 'md:@sm:flex' : 'md:@2xl:flex',
      )}
    >
      <span className="hidden items-center gap-1 @2xl:flex">
        <span>数字员工任务</span>·<span className="max-w-40 truncate">{branchName || sourceKey}</span>·
      </span>
      {mrUrl ? (
        <ExternalLink to={mrUrl}>{`MR #${mrId ?? ''} 由Velmor管理`}</ExternalLink>
      ) : (
        <span>MR 由Velmor管理</span>
      )}
    </span>
  );
}
