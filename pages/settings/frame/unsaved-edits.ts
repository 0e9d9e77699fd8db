import { createContext, useContext, useEffect, useState } from 'react';
import { useDiscardQuestion } from '../../shell/kit/typed-input.ts';

/** Whether the shown page has edits that would be lost with it. */
export const UnsavedEdits = createContext({ current: false });

/** For the page: tells the dialog around it whether it has such edits. */
export function useUnsavedEdits(unsaved: boolean): void {
  const edits = useContext(UnsavedEdits);
  useEffect(() => {
    edits.current = unsaved;
    return () => {
      edits.current = false;
    };
  }, [edits, unsaved]);
}

/** For the dialog: `leave` replaces or closes the page at once, or after a question if it has such edits. */
export function useLeavingPage() {
  const [edits] = useState({ current: false });
  const ask = useDiscardQuestion();
  const leave = (close: () => void) => (edits.current ? ask(close) : close());
  return { edits, leave };
}
