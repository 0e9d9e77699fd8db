import { useEffect, useRef, useState } from 'react';
import { isComposing } from '../../base/composition.ts';

interface InlineRenameProps {
  label: string;
  initialText: string;
  /** Called by Enter and by leaving the field. The owner removes the field when it is done with it. */
  onCommit(text: string): Promise<void>;
  onCancel(): void;
}

/** A text field in the place of a list row's title. Closed by a key, it leaves the focus on its row. */
export function InlineRename({ label, initialText, onCommit, onCancel }: InlineRenameProps) {
  const [text, setText] = useState(initialText);
  const field = useRef<HTMLInputElement>(null);
  // Removing the field makes it lose the focus, which must not commit once more, or at all after Escape.
  const settled = useRef(false);

  useEffect(() => {
    const row = field.current?.parentElement;
    field.current?.focus();
    field.current?.select();
    return () => {
      if (document.activeElement === document.body) row?.querySelector<HTMLElement>('button, a')?.focus();
    };
  }, []);

  const commit = () => {
    if (settled.current) return;
    settled.current = true;
    void onCommit(text).finally(() => (settled.current = false));
  };

  return (
    <input
      ref={field}
      aria-label={label}
      value={text}
      className="h-6.5 min-w-0 flex-1 rounded-4 border border-accent bg-surface px-1.25 text-ink-1 outline-2 outline-accent-ring outline-offset-0"
      onChange={({ target }) => setText(target.value)}
      onBlur={commit}
      onKeyDown={(event) => {
        if (isComposing(event) || (event.key !== 'Enter' && event.key !== 'Escape')) return;
        event.preventDefault();
        if (event.key === 'Enter') return commit();
        settled.current = true;
        onCancel();
      }}
    />
  );
}
