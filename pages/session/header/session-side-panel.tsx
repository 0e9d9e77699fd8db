import type { Todo } from '@velmor/shared/agent-server/todo';
import { FileText } from 'lucide-react';
import { memo, type ReactNode, useMemo, useRef } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { useEscape } from '../../shell/kit/escape.ts';
import { useClickOutside } from '../../shell/kit/menus/click-outside.ts';
import { TodoProgressList } from './todo-progress-list.tsx';

interface SessionSidePanelProps {
  /** The header's button names it as the element that it controls. */
  id: string;
  open: boolean;
  todos: readonly Todo[];
  /**
   * The paths serve as React keys, so each may occur only once.
   */
  contextFiles: readonly string[];
  onClose(): void;
  onOpenFile(path: string): void;
}

/** Floats under the header's right end and shows the session's progress and its files. */
export const SessionSidePanel = memo(function SessionSidePanel(props: SessionSidePanelProps) {
  const { id, open, todos, contextFiles, onClose, onOpenFile } = props;
  const { t } = useTranslation();
  const panel = useRef<HTMLElement>(null);

  // The trigger toggles the panel itself.
  const trigger = useMemo(() => triggerOf(id), [id]);
  // The trigger is passed along as an exception. If a press on it counted as outside, the panel
  // would close and the button's own click would open it again.
  useClickOutside(panel, trigger, onClose, open);
  // Focus may be inside the panel, which is about to disappear, so a keyboard user is taken back
  // to the button. A press outside keeps the focus where the user put it.
  const closeWithKey = () => {
    onClose();
    trigger.current?.focus();
  };
  useEscape(open, closeWithKey, { coversPage: false });

  // Must stay below the hooks, because React needs the same hooks in the same order whether the
  // panel is open or not.
  if (!open) return null;
  return (
    <aside
      ref={panel}
      id={id}
      aria-label={t('sessionHeader.sessionInfo')}
      className="absolute top-17 right-3 z-30 max-h-[calc(100%-5rem)] w-96 max-w-[calc(100%-1.5rem)] animate-fade-in divide-y divide-line overflow-y-auto rounded-12 bg-raised shadow-floating"
    >
      <Card title={t('sessionHeader.progress')}>
        <TodoProgressList todos={todos} />
      </Card>
      <Card title={t('sessionHeader.context')}>
        {contextFiles.length === 0 && (
          <p className="px-2 py-1 text-ink-3 text-row">{t('sessionHeader.noContextFiles')}</p>
        )}
        {contextFiles.map((path) => (
          <button
            key={path}
            type="button"
            title={path}
            className="flex h-7.5 w-full items-center gap-2 rounded-6 px-2 text-left text-row -outline-offset-2 transition-colors hover:bg-hover"
            onClick={() => onOpenFile(path)}
          >
            <FileText size={14} className="mx-px shrink-0 text-ink-2" />
            <span className="truncate [text-autospace:no-autospace]">{path}</span>
          </button>
        ))}
      </Card>
    </aside>
  );
});

function Card({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="p-2">
      <h2 className="px-2 py-1 font-semibold text-row">{title}</h2>
      <div className="max-h-64 overflow-y-auto">{children}</div>
    </section>
  );
}

/**
 * Looks like a ref, but searches the document on each read, so it finds the button even if that
 * was mounted later or replaced. It gives null while there is none. The quotes in the selector
 * allow ids with colons, such as those of useId.
 */
function triggerOf(panelId: string) {
  return {
    get current() {
      return document.querySelector<HTMLElement>(`[data-session-panel-trigger][aria-controls="${panelId}"]`);
    },
  };
}
