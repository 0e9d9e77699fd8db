import { Button } from './button.tsx';

interface ToastWithButtonProps {
  text: string;
  label: string;
  onPress(): void;
}

/** The content of a toast that offers to do something about what it says. */
export function ToastWithButton({ text, label, onPress }: ToastWithButtonProps) {
  return (
    <span className="inline-flex max-w-160 items-center gap-3 text-start">
      {text}
      <Button size="small" onClick={onPress}>
        {label}
      </Button>
    </span>
  );
}
