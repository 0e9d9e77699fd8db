import { ArrowUp, Square } from 'lucide-react';
import { type ReactNode, useRef } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { useNoticeTime } from '../requests/notice-time.ts';

interface SendButtonProps {
  busy: boolean;
  warming: boolean;
  /** Files are being stored, and the prompt would go without them. */
  attaching: boolean;
  canSend: boolean;
  onSend(): void;
  onAbort?(): void;
}

/** Sends; during a run it stops; while a run that cannot be stopped is prepared it only shows that. */
export function SendButton({ busy, warming, attaching, canSend, onSend, onAbort }: SendButtonProps) {
  const { t } = useTranslation();
  const stops = busy || warming;
  const element = useRef<HTMLButtonElement>(null);
  useNoticeTime(element, stops);
  const round = (label: string, onClick: (() => void) | undefined, icon: ReactNode) => (
    <button
      ref={element}
      type="button"
      title={label}
      aria-label={label}
      disabled={!onClick}
      // The second click of a double click on "send" would land on "stop".
      onClick={({ detail }) => detail < 2 && onClick?.()}
      className="grid size-8 shrink-0 place-items-center rounded-full bg-accent-solid text-white transition-colors enabled:hover:bg-accent-solid-hover disabled:bg-surface-3 disabled:text-off"
    >
      {icon}
    </button>
  );

  if (warming && !onAbort) return round(t('composer.warming'), undefined, <Spinner />);
  if (stops) return round(t('composer.stop'), onAbort, <Square size={12} className="fill-current" />);
  if (attaching) return round(t('composer.send'), undefined, <Spinner />);
  return round(t('composer.send'), canSend ? onSend : undefined, <ArrowUp size={18} />);
}
