import { fieldsOf } from '@velmor/shared/is-record';
import { useCallback, useEffect, useState } from 'react';
import { readUnsentText, writeUnsentText } from '../../shell/host/unsent-texts.ts';
import { hasStoredDraft } from '../editor/kept-drafts.ts';

/**
 * What the user has picked for each session, by session id. It lasts as long as the page. A session with a draft still has
 * it after a reload or a restart, because the draft was written for it.
 */
export function useSessionChoices<Choice>(name: 'agents' | 'models') {
  const storedName = `draft-${name}`;
  const [choices, setChoices] = useState(() => {
    const stored = Object.entries(fieldsOf(readUnsentText(storedName)) as Record<string, Choice>);
    return Object.fromEntries(stored.filter(([sessionId]) => hasStoredDraft(sessionId)));
  });
  useEffect(() => {
    writeUnsentText(storedName, Object.keys(choices).length > 0 ? choices : null);
  }, [storedName, choices]);
  const choose = useCallback(
    (sessionId: string, choice: Choice) => setChoices((earlier) => ({ ...earlier, [sessionId]: choice })),
    [],
  );
  return [choices, choose] as const;
}
