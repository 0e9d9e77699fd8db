import type { SearchResult } from '@velmor/shared/search-result';
import { cn } from '../../shell/base/class-names.ts';
import type { WorkspaceSkill } from '../model/workspace-skill.ts';

interface MarkdownViewProps {
  source?: string;
  /** The text is still growing. */
  streaming?: boolean;
  className?: string;
  /** Inline markup only: no paragraphs, lists, tables or fences. */
  inline?: boolean;
  /** Where the text belongs, for the active search hit. */
  messageId?: string;
  partId?: string;
  /** The pages that citation badges refer to. */
  refererList?: readonly SearchResult[];
  /** Turns inline code that names an existing file into a link. */
  enableLocalFileLinks?: boolean;
  /** Inline code of "/" and the name of one of these becomes a chip. */
  skills?: readonly WorkspaceSkill[];
}

export function MarkdownView({ source, className }: MarkdownViewProps) {
  return <div className={cn('whitespace-pre-wrap text-reading', className)}>{source}</div>;
}
