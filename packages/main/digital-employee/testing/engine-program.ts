import { createInterface } from 'node:readline';
import { type EngineOptions, startTestEngine } from './test-engine.ts';

// A host process that contains only the engine. It prints "ready" and runs the commands from its standard input, one
// JSON text a line, several at a time. Commands may be refused; any other error ends the process.

export interface Command {
  do: 'create' | 'start' | 'continue' | 'reopen' | 'retry' | 'tick' | 'follow-up';
  workspaceId: string;
  /** The id of the item. For a new item, its key. */
  id: string;
  regressionCommand?: string;
  /** For a follow-up. */
  sessionId?: string;
  /** What the page does with a prepared follow-up: it sends the prompt, reports a failure, or has been closed. */
  fate?: 'sent' | 'failed' | 'lost';
}

/** The clock runs ahead by this time, because a tick ignores a running item for its first minute. */
const LATER_MS = 120_000;

const engineOptions: EngineOptions = JSON.parse(process.argv[2] ?? '');
let promptsUnderWay = 0;
const realTime = Date.now;
Date.now = () => realTime() + (promptsUnderWay > 0 ? 0 : LATER_MS);
const { ask, sessions, tick } = startTestEngine(engineOptions);
process.stdout.write('ready\n');

createInterface(process.stdin).on('line', (line) => void carryOut(JSON.parse(line)));

async function carryOut(command: Command): Promise<unknown> {
  const { do: what, id, workspaceId, regressionCommand, sessionId = '', fate } = command;
  switch (what) {
    case 'create': {
      const detail = regressionCommand ? { regressionCommand } : undefined;
      const input = { workspaceId, type: 'bug', sourceKey: id, title: `Task ${id}`, detail };
      return ask('digitalEmployee:createWorkItem', { input });
    }
    case 'start':
      return ask('digitalEmployee:startWorkItem', { workspaceId, id });
    case 'continue':
      return ask('digitalEmployee:continueWorkItem', { workspaceId, id });
    case 'reopen': {
      const branches = { sourceBranch: 'main', targetBranch: 'main' };
      return ask('digitalEmployee:reopenWorkItem', { workspaceId, id, reason: 'Again', ...branches });
    }
    case 'retry':
      return ask('digitalEmployee:retryMergeRequest', { workspaceId, id });
    case 'tick':
      return tick();
    case 'follow-up':
      promptsUnderWay += 1;
      return followUp(workspaceId, sessionId, fate).finally(() => {
        promptsUnderWay -= 1;
      });
  }
}

/** Does what a page does for a follow-up prompt. */
async function followUp(workspaceId: string, sessionId: string, fate: Command['fate']): Promise<void> {
  const { data } = await ask('digitalEmployee:prepareSessionFollowUp', { workspaceId, sessionId });
  if (!data?.item || fate === 'lost') return;
  const { item, agent } = data;
  try {
    if (fate === 'failed') throw new Error('The page has lost its connection');
    const directory = item.worktreePath ?? undefined;
    await sessions.sendPrompt(workspaceId, sessionId, 'One more change, please', { directory, agent });
  } catch (error) {
    await ask('digitalEmployee:failSessionFollowUp', { id: item.id, sessionId, message: String(error) });
  }
}
