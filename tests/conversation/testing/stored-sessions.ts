import { readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { WorkspaceRecord } from '@velmor/shared/actions/workspace';
import type { SessionMessage } from '@velmor/shared/agent-server/session';
import { newId, newMessageId } from '../../../platform/agent-server/identifiers.ts';
import { SessionStore } from '../../../platform/agent-server/store/session-store.ts';
import type { TestHome } from '../../testing/test-home.ts';

export interface Exchange {
  prompt: string;
  answer: string;
  /** The output of the command that the agent ran before its answer. */
  output?: string;
}

/** A prompt and its finished answer, as the agent server would have stored them. */
export function messagesOf(sessionID: string, { prompt, answer, output = 'Done' }: Exchange): SessionMessage[] {
  const [promptID, answerID] = [newMessageId(), newMessageId()];
  const base = { sessionID, agent: 'velmor', time: { created: Date.now() } };
  const partOf = (messageID: string) => ({ id: newId('prt'), messageID, sessionID });
  const model = { providerID: 'scripted', modelID: 'model', cost: 0 };
  const tokens = { input: 1200, output: 300, reasoning: 0, cache: { read: 0, write: 0 } };
  const state = { status: 'completed', title: 'make report', input: {}, output } as const;
  return [
    { info: { ...base, id: promptID, role: 'user' }, parts: [{ ...partOf(promptID), type: 'text', text: prompt }] },
    {
      info: { ...base, ...model, id: answerID, role: 'assistant', parentID: promptID, tokens },
      parts: [
        { ...partOf(answerID), type: 'tool', tool: 'bash', callID: newId('prt'), state },
        { ...partOf(answerID), type: 'text', text: answer },
      ],
    },
  ];
}

/** Writes a session directly into the running server's store, and returns its id. The page shows it after a reload. */
export function storeSession(home: TestHome, workspace: WorkspaceRecord, title: string, exchanges: Exchange[]): string {
  const store = openSessionStore(home);
  try {
    return store.transaction(() => {
      const directory = workspace.path;
      const { id } = store.create({ workspace: { id: workspace.id, directory }, directory, title, permission: [] });
      for (const { info, parts } of exchanges.flatMap((exchange) => messagesOf(id, exchange))) {
        store.putMessage(id, { ...info, time: { created: store.nextMessageTime(id) } });
        for (const part of parts) store.putPart(id, part);
      }
      return id;
    });
  } finally {
    store.close();
  }
}

/** Opens the agent server's store beside the server. Close it. */
export function openSessionStore(home: TestHome): SessionStore {
  const files = readdirSync(home.userData, { recursive: true, encoding: 'utf8' });
  const database = files.find((file) => basename(file) === 'sessions.db');
  if (!database) throw new Error('The agent server has not started yet.');
  return new SessionStore(join(home.userData, database));
}
