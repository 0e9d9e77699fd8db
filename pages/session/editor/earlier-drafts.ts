/*
 * Gathers the scattered records in a map keyed by place, then writes one record per place.
 * Contents go in first, since the replaced and sent texts are merged into those entries. The
 * choices of agent, model and workspace join last, as each draft is written back.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import { readUnsentText, readUnsentTexts, writeUnsentText } from '../../shell/host/unsent-texts.ts';
import type { DraftChoices, StoredDraft } from './drafts.ts';

/** Reads what versions up to December 2026 have stored, which kept each draft in several records. */
export function convertEarlierDrafts(): void {
  const listOf = (value: unknown) => (Array.isArray(value) ? value : undefined);
  const take = (name: string) => {
    const value = readUnsentText(name);
    writeUnsentText(name, null);
    return value;
  };
  const drafts = new Map<string, StoredDraft>();
  for (const [place, content] of readUnsentTexts('draft.')) {
    // The loop at the end stores objects, not arrays, so a converted draft is passed over here.
    if (Array.isArray(content)) drafts.set(place, { content });
  }
  for (const place of readUnsentTexts('replaced-draft.').keys()) {
    drafts.set(place, { ...drafts.get(place), replaced: listOf(take(`replaced-draft.${place}`)) });
  }
  for (const [time, value] of readUnsentTexts('sent-draft.')) {
    const sent = listOf(value) ?? listOf(fieldsOf(value).content) ?? [];
    const { sending, ...draft } = drafts.get('new') ?? {};
    // Several sent texts end up in one list under 'new', parted by line breaks: ['a'] and then
    // ['b'] give ['a', '\n', 'b'].
    drafts.set('new', { ...draft, sending: sending ? [...sending, '\n', ...sent] : sent });
    writeUnsentText(`sent-draft.${time}`, null);
  }
  const [agents, models] = [fieldsOf(take('draft-agents')), fieldsOf(take('draft-models'))];
  const stored = take('new-task-workspace');
  const task = typeof stored === 'string' ? { workspaceId: stored } : fieldsOf(stored);
  // The task's own fields hold the choices for 'new'; its agent is a record, of which only the
  // name is kept.
  const ofTask = { ...task, workspaceId: task.workspaceId || undefined, agent: fieldsOf(task.agent).name };
  writeUnsentText('replaced-new-task-workspace', null);
  for (const [place, draft] of drafts) {
    const { workspaceId, agent, model } = (
      place === 'new' ? ofTask : { agent: agents[place], model: models[place] }
    ) as DraftChoices;
    writeUnsentText(`draft.${place}`, { ...draft, choices: { workspaceId, agent, model } });
  }
}
