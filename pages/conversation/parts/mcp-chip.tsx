/*
 * Draws a labelled chip with the server's name and, if the caller can remove it, a small button
 * for that.
 */
import { X } from 'lucide-react';
import { cn } from '../../shell/base/class-names.ts';
import { CHIP } from './chip-look.ts';

interface McpChipProps {
  name: string;
  /**
   * The accessible label of the remove button. If it is missing or empty, an English text with the
   * name is used.
   */
  removeLabel?: string;
  disabled?: boolean;
  /**
   * Without it the chip has no button, and `disabled` has no effect.
   */
  onRemove?: () => void;
  className?: string;
}

/** The MCP server that the user chose for a prompt. */
export function McpChip({ name, removeLabel, disabled, onRemove, className }: McpChipProps) {
  return (
    <span data-capability-kind="mcp" title={name} className={cn(CHIP, 'gap-1.5', className)}>
      <span className="shrink-0 font-semibold text-[11px] text-ink-3">MCP</span>
      <span className="truncate">{name}</span>
      {onRemove && (
        <button
          type="button"
          aria-label={removeLabel || `Remove MCP ${name}`}
          disabled={disabled}
          onClick={onRemove}
          className="-mr-1 grid size-4 shrink-0 place-items-center rounded-4 text-ink-3 enabled:hover:bg-hover enabled:hover:text-ink-1 disabled:text-off"
        >
          <X size={12} />
        </button>
      )}
    </span>
  );
}
