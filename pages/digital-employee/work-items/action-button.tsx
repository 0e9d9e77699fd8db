import { type ComponentProps, useState } from 'react';
import { Button } from '../../shell/kit/button.tsx';

/**
 * A button that is disabled while any action runs. The button that started the action shows its progress instead and
 * keeps the keyboard focus.
 */
export function ActionButton({ busy = false, onClick, ...props }: ComponentProps<typeof Button>) {
  const [pressed, setPressed] = useState(false);
  if (pressed && !busy) setPressed(false);
  return (
    <Button
      size="small"
      {...props}
      busy={busy && pressed}
      disabled={props.disabled || (busy && !pressed)}
      onClick={(event) => {
        onClick?.(event);
        setPressed(true);
      }}
    />
  );
}
