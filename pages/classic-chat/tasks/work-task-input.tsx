/*
 * Draws a prompt field whose text belongs to the parent: edits go out through onChange, and the
 * wish to send through onSubmit. The button and the keyboard shortcut depend on the same canSubmit
 * test, so neither sends blank text or sends while the field is locked. Nothing is cleared here
 * after sending; the parent has to change value itself.
 */
import { ArrowUp } from 'lucide-react';
import { type KeyboardEvent, useRef } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { isComposing } from '../../shell/base/composition.ts';
import { withShortcutKey } from '../../shell/base/platform.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { useFieldFocus } from './field-focus.ts';
import { ROUND_BUTTON } from './round-button.ts';

interface WorkTaskInputProps {
  value: string;
  onChange(value: string): void;
  onSubmit(): void;
  placeholder: string;
  isLoading?: boolean;
  disabled?: boolean;
  large?: boolean;
  autoFocus?: boolean;
}

/** The input field for a task's prompt. It grows with its text. Enter alone starts a new line. */
export function WorkTaskInput(props: WorkTaskInputProps) {
  const {
    value,
    onChange,
    onSubmit,
    placeholder,
    isLoading = false,
    disabled = false,
    large,
    autoFocus = false,
  } = props;
  const { t } = useTranslation();
  const field = useRef<HTMLTextAreaElement>(null);
  const locked = disabled || isLoading;
  // A text of spaces and line breaks trims to nothing and can't be sent. The trimming serves this
  // test only; the parent's text keeps its outer spaces.
  const canSubmit = value.trim() !== '' && !locked;

  // Focus is asked for only once the lock is gone, because a disabled textarea can't take it.
  useFieldFocus(field, autoFocus && !locked);

  const submitByKey = (event: KeyboardEvent) => {
    // Enter pressed during text composition belongs to the input method, so it must not send.
    if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey) || isComposing(event)) return;
    // The default is stopped even when nothing can be sent, so the shortcut never edits the text.
    event.preventDefault();
    if (canSubmit) onSubmit();
  };

  return (
    <div className="flex items-end gap-2 rounded-16 border border-line-2 bg-surface p-3 shadow-composer transition focus-within:border-accent focus-within:ring-3 focus-within:ring-accent-ring dark:bg-surface-2">
      <textarea
        ref={field}
        rows={1}
        value={value}
        disabled={locked}
        placeholder={placeholder}
        aria-label={placeholder}
        className={cn(
          'field-sizing-content max-h-50 min-w-0 flex-1 resize-none overflow-y-auto px-1 py-1 outline-none',
          large ? 'text-[15px]/6' : 'text-ui',
        )}
        onChange={({ target }) => onChange(target.value)}
        onKeyDown={submitByKey}
      />
      <button
        type="button"
        title={withShortcutKey(t('chat.sendWithShortcut'))}
        aria-label={withShortcutKey(t('chat.sendWithShortcut'))}
        disabled={!canSubmit}
        className={ROUND_BUTTON}
        onClick={onSubmit}
      >
        {isLoading ? <Spinner /> : <ArrowUp size={18} />}
      </button>
    </div>
  );
}
