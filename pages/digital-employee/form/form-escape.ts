import { useState } from 'react';
import { useEscape } from '../../shell/kit/escape.ts';

/**
 * Closes a form on Escape, unless the user has changed something in it. The key never reaches the page below, which would
 * close together with the form.
 */
export function useFormEscape(draft: object, busy: boolean, onClose: () => void): void {
  const current = JSON.stringify(draft);
  const [untouched] = useState(current);
  useEscape(true, () => {
    if (!busy && current === untouched) onClose();
  });
}
