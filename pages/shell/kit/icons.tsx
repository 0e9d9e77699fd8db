import { Copy, type LucideProps, Plus } from 'lucide-react';

/** @public */
export function PlusIcon(props: LucideProps) {
  return <Plus size={16} {...props} />;
}

/** @public */
export function CopyIcon(props: LucideProps) {
  return <Copy size={16} {...props} />;
}
