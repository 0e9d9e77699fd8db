import { useState } from 'react';

/** Whether the condition has been true since the view was mounted, now or earlier. */
export function useEverTrue(condition: boolean): boolean {
  const [ever, setEver] = useState(condition);
  if (condition && !ever) setEver(true);
  return ever;
}
