/*
 * Icons drawn at 16 pixels unless the caller's props give another size.
 */
import { Copy, type LucideProps, Plus } from 'lucide-react';

export function PlusIcon(props: LucideProps) {
  return <Plus size={16} {...props} />;
}

export function CopyIcon(props: LucideProps) {
  return <Copy size={16} {...props} />;
}
