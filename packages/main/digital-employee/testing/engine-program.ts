import { createInterface } from 'node:readline';
import { type EngineGround, startTestEngine } from './test-engine.ts';

// A host process that has nothing but the engine. It prints "ready" and carries out the commands of its standard input,
// one JSON text a line, several at a time. A refused command is nothing special; any other fault ends the process.

export interface Command {
  do: 'create' | 'start' | 'continue' | 'reopen' | 'retry' | 'tick' | 'follow-up';
  workspaceId: string;
  /** The item; for a new one its key. */
  id: string;
  regressionCommand?: string;
  /** For a follow-up. */
  sessionId?: string;
  /** What happens to a prepared follow-up: the page sends it, reports a failure, or is gone. */
  fate?: 'sent' | 'failed' | 'lost';
}

/** Ticks leave a running item alone for a minute, in which its prompt may still be on the way. */
const LATER_MS = 120_000;

const ground: EngineGround = JSON.parse(process.argv[2] ?? '');
let promptsUnderWay = 0;
const realTime = Date.now;
Date.now = () => realTime() + (promptsUnderWay > 0 ? 0 : LATER_MS);
const { ask, sessions, tick } = startTestEngine(ground);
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

/** As the page does it. */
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
