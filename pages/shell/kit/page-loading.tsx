import { Spinner } from './spinner.tsx';

/** A window that does not know yet what to show. It can already be moved. */
export function PageLoading() {
  return (
    <div className="drag grid h-full place-items-center bg-surface">
      <Spinner size={32} />
    </div>
  );
}
